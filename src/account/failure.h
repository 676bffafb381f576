#pragma once

#include "core/result.h"

namespace zxaccount {

// Why an account operation failed.
struct Failure {
    QString code;       // for programs: the library's own or a service's, such as "stale_context"
    QString message;    // for the user; plain text, which may come from a service
    int httpStatus = 0; // 0: none
    int retryAfter = 0; // seconds; 0 or less: none
};

template <typename Value = void> using Outcome = Result<Value, Failure>;

// The failing end of an operation that the library itself refuses; the diagnostics log is told.
tl::unexpected<Failure> refuse(const QString &code, const QString &message, int httpStatus = 0,
                               int retryAfter = 0);

// Sentences that several operations fail with.
namespace sentence {

constexpr char storageUnavailable[] = "Account storage is unavailable or unsafe.";
constexpr char keyringUnavailable[] = "To sync your account information, make sure your computer’s "
                                      "credential store is available and unlocked.";
constexpr char accountChanged[] = "The signed-in account has changed.";
constexpr char augurySetupLost[] =
    "Sign out and sign in again in Zentrix Editor to set up Zentrix Augury.";
constexpr char keyUnusable[] =
    "Zentrix Editor couldn’t verify this computer using its saved sign-in key.";

} // namespace sentence

} // namespace zxaccount
