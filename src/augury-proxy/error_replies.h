#pragma once

#include "augury-proxy/service_access.h"

// What the AI client is told when a request does not reach the service, or is refused there.
namespace zxaugury {

class Client;

struct Refusal {
    const char *category;
    const char *message;
};

namespace refusal {

// clang-format off
constexpr Refusal
    invalidRequest   {"invalid_request",        "Invalid MCP request."},
    signInNeeded     {"authorization_required", "Open Zentrix Editor and sign in to use Zentrix Augury."},
    expired          {"authorization_required", "Open Zentrix Editor to update your Vornik Account status."},
    signedOut        {"installation_revoked",   "This installation was signed out. Please sign in again in Zentrix Editor."},
    setupLost        {"augury_setup_lost",      zxaccount::sentence::augurySetupLost},
    setupPending     {"augury_unavailable",     "Zentrix Augury setup is pending. Open Zentrix Editor and try again shortly."},
    staleRequest     {"stale_context",          "Account changed; stale Augury request discarded."},
    staleResponse    {"stale_context",          "Account changed; stale Augury response discarded."},
    recoveryExpired  {"recovery_expired",       "Augury recovery expired. Open Zentrix Editor, sign out and sign in again."},
    recoveryMismatch {"invalid_recovery",       "Augury recovery request did not match its pending operation."},
    busy             {"admission_busy",         "Augury request admission is busy. Please retry."},
    notAdmitted      {"admission_unavailable",  "Augury admission could not be completed. Retry to recover the pending request."},
    cancelled        {"cancelled",              "Augury request cancelled."},
    noSigner         {"signer_unavailable",     "Augury installation key is unavailable. Open Zentrix Editor."},
    pendingUnsaved   {"storage_unavailable",    "Augury recovery state could not be saved."},
    challengeUnsaved {"storage_unavailable",    "Augury challenge could not be saved."},
    nonceUnsaved     {"storage_unavailable",    "Augury proof challenge could not be saved."},
    successorUnsaved {"storage_unavailable",    "Augury successor could not be saved. Retry to recover this request."},
    noKeyring        {"storage_unavailable",
        "Zentrix Augury can't access your saved sign-in credentials.\n\n"
        "On Linux, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR and XDG_DATA_HOME must be configured "
        "as passthrough environment variables for zentrix-augury.\n\n"
        "Please check your AI client's MCP configuration for zentrix-augury, or check the "
        "configuration in Zentrix Editor's Help -> Configure AI Tools... menu. Restart your AI "
        "client after changing the configuration and try again."};
// clang-format on

} // namespace refusal

// Without a reply: the proxy loop makes an internal error of it.
UpstreamResponse makeFailure(const Refusal &refusal);
// With a reply that the AI client shows to the user, if the request has an id.
UpstreamResponse makeErrorReply(const MessageFacts &request, const Refusal &refusal);
// Where there is no credential. If a revocation has left a notice, the program's first such reply
// tells it.
UpstreamResponse makeSignInReply(Client &client, const MessageFacts &request);
// For a refusal of the service. Where that has revoked the installation, this signs out.
UpstreamResponse mapUpstreamFailure(Client &client, const Account &account,
                                    const zxaccount::AuguryState &augury,
                                    const MessageFacts &request, UpstreamResponse response);

} // namespace zxaugury
