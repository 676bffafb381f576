/*
 * Passes cancellations on to the service without making the caller wait. Operations are registered
 * with enter() while they run; cancel() looks one up and either cancels its token or queues the
 * notification, which the worker thread signs and posts. One mutex guards the map and the queue,
 * and the worker lets go of it before it sends.
 */
#include "augury-proxy/cancel_control.h"

namespace zxaugury {

// With 64 entries waiting, a further notification is dropped, though cancelRequested is still set.
constexpr std::size_t maxQueued = 64;

// m_worker is the last member, so the thread starts when all that it uses exists, and is joined
// before any of that goes.
CancelControl::CancelControl(const zxaccount::Config &config, const SecretStoreFactory &makeSecrets)
    : m_config(config), m_makeSecrets(makeSecrets), m_worker([this] {
          while (const std::optional<Entry> entry = takeNext())
              send(*entry);
      })
{}

CancelControl::~CancelControl()
{
    // Under the lock, the worker can't miss the wake-up between its check and its sleep. The lock
    // ends with this body, before m_worker is joined; held longer, it would block takeNext() and
    // so the join.
    const std::lock_guard lock(m_mutex);
    m_stopping->cancel();
    m_changed.notify_all();
}

void CancelControl::enter(const SharedCancellation &request, const std::shared_ptr<Active> &active)
{
    const std::lock_guard lock(m_mutex);
    if (request)
        m_active[request] = active;
}

void CancelControl::leave(const SharedCancellation &request)
{
    const std::lock_guard lock(m_mutex);
    m_active.erase(request);
}

void CancelControl::cancel(const std::string &notification, const SharedCancellation &request)
{
    if (!request)
        return;
    const std::lock_guard lock(m_mutex);
    const auto known = m_active.find(request);
    // What isn't registered, or has already left, can only be stopped through its token.
    if (known == m_active.end())
        return request->cancel();

    const std::shared_ptr<Active> &active = known->second;
    active->cancelRequested = true;
    if (active->cancelsByClosing) {
        request->cancel();
    } else if (m_queue.size() < maxQueued) {
        m_queue.push_back({notification, active});
        m_changed.notify_one();
    }
}

std::optional<CancelControl::Entry> CancelControl::takeNext()
{
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_stopping->cancelled() || !m_queue.empty(); });
    if (m_stopping->cancelled())
        return {};
    Entry entry = std::move(m_queue.front());
    m_queue.pop_front();
    return entry;
}

void CancelControl::send(const Entry &entry) const
{
    const Account account(m_config, m_makeSecrets);
    const auto augury = reload(account, entry.active->augury);
    if (!augury)
        return;
    const OperationRecord &record = entry.active->record;
    const QJsonObject claims = makeDpopClaims(
        m_config, *augury, record, QByteArray::fromStdString(entry.notification), Purpose::Cancel);
    const Result<QString> proof = makeAuguryDpopProof(account.client, *augury, claims);
    if (!proof)
        return;

    const mcp_stdio_http::UpstreamOptions service = makeAuguryUpstreamOptions(m_config);
    // The cancellation is m_stopping and not the request's token, so the destructor can break off
    // a post that is under way.
    post({.upstream_url = service.upstream_url, .ca_cert_path = service.ca_cert_path},
         entry.notification,
         {.raw_response = true,
          .response_timeout_ms = shortRequestMs,
          .stream_timeout_ms = shortRequestMs,
          .headers = makeAuguryHeaders(*augury, record, *proof, Purpose::Cancel),
          .cancellation = m_stopping});
}

} // namespace zxaugury
