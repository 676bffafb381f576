/*
 * A thread waits for the destructor's signal and ends the process if the time runs out first.
 */
#include "app/exit_deadline.h"

#include "account/token_request.h"

#include <cstdlib>

namespace {

constexpr std::chrono::seconds patienceForTokens(5);

}

ExitDeadline::ExitDeadline(std::chrono::milliseconds timeLeft, int exitCode)
    : m_thread([=, met = m_met.get_future()] {
          if (met.wait_for(timeLeft) != std::future_status::timeout)
              return;
          // Waits at most five seconds; the process ends with or without the lock.
          const std::unique_lock noTokenRequest(zxaccount::tokenRequests, patienceForTokens);
          std::_Exit(exitCode);
      })
{}

ExitDeadline::~ExitDeadline()
{
    // Must precede join(), which would otherwise wait until the time is up.
    m_met.set_value();
    m_thread.join();
}
