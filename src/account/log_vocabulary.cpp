/*
 * Turns failure codes and log enumerators into the fixed words of the diagnostics log. A failure
 * code goes through reasonForCode() to a LogReason, whose text reasonName() gives; eventName()
 * joins an area and an outcome. The texts come from Qt's meta-object data for the enums, so
 * renaming an enumerator changes what the log says.
 */
#include "account/log_vocabulary.h"

#include <QMetaEnum>

namespace zxaccount {
namespace {

struct CodeRow {
    const char *code;
    LogReason reason;
};

// Many codes may share one reason, so the code can't be had back from it: "issuance_throttled" and
// "registration_throttled" both become throttled.
constexpr CodeRow reasonsOfCodes[] = {
    {"unavailable",              LogReason::service_unavailable },
    {"temporarily_unavailable",  LogReason::service_unavailable },
    {"server_error",             LogReason::service_unavailable },
    {"invalid_client",           LogReason::client_rejected     },
    {"unauthorized_client",      LogReason::client_rejected     },
    {"invalid_request",          LogReason::request_rejected    },
    {"invalid_scope",            LogReason::request_rejected    },
    {"invalid_target",           LogReason::request_rejected    },
    {"invalid_response",         LogReason::invalid_response    },
    {"invalid_discovery",        LogReason::invalid_discovery   },
    {"invalid_token",            LogReason::invalid_token       },
    {"invalid_profile",          LogReason::invalid_profile     },
    {"invalid_proof",            LogReason::invalid_proof       },
    {"invalid_challenge",        LogReason::invalid_challenge   },
    {"login_required",           LogReason::login_required      },
    {"installation_revoked",     LogReason::installation_revoked},
    {"issuance_throttled",       LogReason::throttled           },
    {"registration_throttled",   LogReason::throttled           },
    {"recovery_expired",         LogReason::recovery_expired    },
    {"operation_mismatch",       LogReason::operation_mismatch  },
    {"expired_transaction",      LogReason::expired_transaction },
    {"storage_error",            LogReason::storage_unavailable },
    {"secret_store_unavailable", LogReason::keyring_unavailable },
    {"stale_context",            LogReason::stale_context       },
    {"stale_credentials",        LogReason::stale_credentials   },
    {"account_busy",             LogReason::lock_busy           },
    {"cancelled",                LogReason::cancelled           },
    {"token_expired",            LogReason::credential_expired  },
    {"invalid_grant",            LogReason::authorization_denied},
};

// Compiles only for enums that are registered with Qt, as Q_ENUM_NS does in the header.
// valueToKey() gives null for a number that has no enumerator, and the fallback then stands in.
template <typename Word> const char *nameOf(Word word, const char *fallback)
{
    const char *const name = QMetaEnum::fromType<Word>().valueToKey(int(word));
    return name ? name : fallback;
}

} // namespace

QString eventName(LogArea area, LogOutcome outcome)
{
    return QString(nameOf(area, "unknown")) + '.' + nameOf(outcome, "unknown");
}

const char *reasonName(LogReason reason) { return nameOf(reason, "other_failure"); }

// The code must match a row whole and in the same case. An empty or unlisted code gives
// other_failure and not none, so a failure is still logged as one.
LogReason reasonForCode(const QString &failureCode)
{
    for (const CodeRow &row : reasonsOfCodes) {
        if (failureCode == row.code)
            return row.reason;
    }
    return LogReason::other_failure;
}

} // namespace zxaccount
