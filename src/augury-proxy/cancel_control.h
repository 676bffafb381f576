#pragma once

#include "augury-proxy/service_access.h"
#include "augury-proxy/signing.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <thread>

namespace zxaugury {

using SharedCancellation = std::shared_ptr<mcp_stdio_http::Cancellation>;

// A signed operation that is on its way.
struct Active {
    zxaccount::AuguryState augury;
    OperationRecord record;
    bool cancelsByClosing = false;
    std::atomic<bool> cancelRequested = false;
};

// Tells the service, from a thread of its own, which operations the AI client has cancelled. What
// fails, or is still unsent at the end, is dropped. For any thread; no call waits for the network.
class CancelControl
{
public:
    CancelControl(const zxaccount::Config &config, const SecretStoreFactory &makeSecrets);
    ~CancelControl();

    // An operation is known by its request's cancellation; with a null one it can't be cancelled.
    void enter(const SharedCancellation &request, const std::shared_ptr<Active> &active);
    void leave(const SharedCancellation &request);
    void cancel(const std::string &notification, const SharedCancellation &request);

private:
    struct Entry {
        std::string notification;
        std::shared_ptr<Active> active;
    };

    std::optional<Entry> takeNext();
    void send(const Entry &entry) const;

    const zxaccount::Config m_config;
    const SecretStoreFactory m_makeSecrets;
    const SharedCancellation m_stopping = std::make_shared<mcp_stdio_http::Cancellation>();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<SharedCancellation, std::shared_ptr<Active>> m_active;
    std::deque<Entry> m_queue;

    std::jthread m_worker;
};

} // namespace zxaugury
