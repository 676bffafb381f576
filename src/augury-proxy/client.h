#pragma once

#include "account/account_store.h"
#include "augury-proxy/cancel_control.h"

namespace zxaugury {

// One message on its way through the service's chain, over however many exchanges that takes.
struct Operation {
    std::string body;
    QString id;
    QString replacementFor = {};
    bool isRecovery = false; // only asks the service to settle the pending operation

    OperationRecord record = {}; // as the last exchange sent it
    bool admitted = false;       // by the last exchange, and the chain's new head is saved
};

// Brings an AI client's messages to the hosted service: discovery as it is, everything else signed
// with the credential that the editor has stored. For several threads at once.
class Client
{
public:
    using RenewalOverride = std::function<bool(zxaccount::AuguryState &, bool force)>;

    // Without a factory the desktop's keyring is used; without an override the editor renews.
    explicit Client(const zxaccount::Config &config, SecretStoreFactory makeSecrets = {},
                    RenewalOverride renewal = {});

    UpstreamResponse forward(const std::string &line, const ForwardOptions &options);
    void cancel(const std::string &notification, const SharedCancellation &request);

    const zxaccount::Config &config() const { return m_config; }
    bool offerNotice() { return !m_noticeOffered.exchange(true); } // true for the first caller

private:
    class Exchange;

    Result<zxaccount::AuguryState, UpstreamResponse> loadCredential(const Account &account,
                                                                    const MessageFacts &request);
    UpstreamResponse forwardSigned(const std::string &line, const MessageFacts &request,
                                   const ForwardOptions &options);
    UpstreamResponse exchangeWithRepeats(Operation &operation, const ForwardOptions &options,
                                         zxaccount::AuguryState &augury);
    // Sends the operation as the next of the chain, after settling one that was left pending.
    // Of the options only `cancellation` and `on_message` count; a recovery needs neither.
    UpstreamResponse exchange(Operation &operation, const ForwardOptions &options,
                              const zxaccount::AuguryState &expected);
    // True if `augury` has been replaced by the stored state. Unless forced, a credential that is
    // good for a while is not renewed.
    bool renewCredential(zxaccount::AuguryState &augury, bool force) const;

    const zxaccount::Config m_config;
    zxaccount::AccountStore m_store;
    const SecretStoreFactory m_makeSecrets;
    const RenewalOverride m_renewal;
    std::atomic<bool> m_noticeOffered = false;
    CancelControl m_cancelControl;
};

} // namespace zxaugury
