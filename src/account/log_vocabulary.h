#pragma once

#include <QObject>

// The words of the diagnostics log. An enumerator's name is its text there.
namespace zxaccount {
Q_NAMESPACE

enum class LogArea {
    session, // outside any operation
    login,
    startup,
    sync,
    refresh,
    exchange, // a grant at the token endpoint
    access_validation,
    identity_validation,
    registration,
    activity,
    profile,
    logout,
    revocation,
    followup, // the check-ins after a visit to the account page
    callback,
    browser,
    publication, // a state is stored or shown
    storage,
    keyring,
    local_proof, // the local API's token, and the installation's proofs
};
Q_ENUM_NS(LogArea)

enum class LogOutcome {
    started,
    succeeded,
    failed,
    skipped,
    deferred,
    rejected,
    accepted,
    changed,
    unchanged,
};
Q_ENUM_NS(LogOutcome)

enum class LogReason {
    none,
    other_failure,
    connection_failure,
    read_failure,
    write_failure,
    cancelled,
    tls_connection_failure,
    tls_verification_failure,
    tls_trust_loading_failure,
    service_unavailable,
    client_rejected,
    request_rejected,
    invalid_response,
    invalid_discovery,
    invalid_token,
    credential_expired,
    invalid_profile,
    invalid_proof,
    invalid_challenge,
    authorization_denied,
    login_required,
    installation_revoked,
    throttled,
    recovery_expired,
    operation_mismatch,
    expired_transaction,
    storage_unavailable,
    unsupported_schema,
    stale_context,
    stale_credentials,
    keyring_unavailable,
    keyring_library_unavailable,
    keyring_api_unavailable,
    keyring_timeout,
    lock_busy,
    invalid_callback,
    callback_timeout,
    browser_unavailable,
    local_transport_rejected, // a request to the local API had the wrong token
    not_due,
    auth_backoff, // the sign-in service asked to wait
    box_backoff,  // the account service asked to wait
    access_current,
    no_account,
    pending_operation,
    default_userinfo_route,
    wayland_launch,
    x11_launch,
    default_launch,
};
Q_ENUM_NS(LogReason)

QString eventName(LogArea area, LogOutcome outcome); // such as "login.started"
const char *reasonName(LogReason reason);
LogReason reasonForCode(const QString &failureCode);

} // namespace zxaccount
