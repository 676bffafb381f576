#pragma once

#include <QDeadlineTimer>

#include <functional>

// Milliseconds since some moment. Leases and sessions are timed by it; tests bring their own.
using MillisecondClock = std::function<qint64()>;

inline qint64 steadyMilliseconds() { return QDeadlineTimer::current().deadline(); }
