#pragma once

#include <shared_mutex>

namespace zxaccount {

// Locked, shared, from just before a token request until its result is stored. The service takes
// back the old refresh token when it gives a new one: a program that ends in between may sign the
// user out. Before ending it, lock this exclusively and keep the lock; then no request can begin.
inline std::shared_timed_mutex tokenRequests;

} // namespace zxaccount
