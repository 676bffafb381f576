#include "app/exit_deadline.h"

#include <cstdlib>

ExitDeadline::ExitDeadline(std::chrono::milliseconds timeLeft, int exitCode)
    : m_thread([=, met = m_met.get_future()] {
          if (met.wait_for(timeLeft) == std::future_status::timeout)
              std::_Exit(exitCode);
      })
{}

ExitDeadline::~ExitDeadline()
{
    m_met.set_value();
    m_thread.join();
}
