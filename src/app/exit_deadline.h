#pragma once

#include <chrono>
#include <future>
#include <thread>

// Ends the process if this object still lives when its time is up: without destructors and exit
// handlers, like a kill. So save first, and make it afterwards. Only a token request that is under
// way gets some more seconds: cut off, it could sign the user out.
//
// Nothing interrupts a name look-up, and neither objects nor OpenSSL may be cleared away under a
// thread that goes on. So every part simply waits for its threads, and this limits them all.
class ExitDeadline
{
public:
    ExitDeadline(std::chrono::milliseconds timeLeft, int exitCode);
    ~ExitDeadline();

private:
    std::promise<void> m_met;
    std::thread m_thread;
};
