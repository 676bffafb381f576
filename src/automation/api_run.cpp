#include "automation/api_run.h"

#include "base/usage.h"

#include <QCoreApplication>
#include <QUuid>

namespace {

QString newUuid() { return QUuid::createUuid().toString(QUuid::WithoutBraces); }

void recordSummary(qint64 elapsedMs, const QVariantList &rows)
{
    recordUsage("la_req_sum", {
                                  {"ms",   elapsedMs},
                                  {"rows", rows     }
    });
}

} // namespace

ApiRun::ApiRun(ApiEditor &editor, QObject &receiver, const ApiAccount &account, quint64 latestSeq)
    : ownerId(newUuid()), authToken(newUuid()), account(account), sessions(latestSeq),
      statistics(std::bind_front(&ApiRun::report, this), recordSummary), m_editor(editor),
      m_receiver(&receiver)
{}

ApiReply ApiRun::inEditor(const std::function<ApiReply(ApiEditor &)> &handler)
{
    const auto reply = std::make_shared<std::optional<ApiReply>>();
    post([this, handler, reply] {
        if (isStopped())
            return;
        ApiReply answer = handler(m_editor);
        const std::lock_guard lock(m_mutex);
        *reply = std::move(answer);
        m_answered.notify_all();
    });
    std::unique_lock lock(m_mutex);
    m_answered.wait(lock, [&] { return reply->has_value() || !m_receiver; });
    return reply->value_or(stoppedReply());
}

bool ApiRun::isStopped() const
{
    const std::lock_guard lock(m_mutex);
    return !m_receiver;
}

ApiReply ApiRun::stoppedReply() { return unavailable("The local API has stopped."); }

void ApiRun::stop()
{
    std::unique_lock lock(m_mutex);
    QObject *const receiver = std::exchange(m_receiver, nullptr);
    m_answered.notify_all();
    lock.unlock();
    sessions.close();
    // Reports that are on their way come before the last summary.
    QCoreApplication::sendPostedEvents(receiver, QEvent::MetaCall);
    statistics.flush();
    statistics.setEnabled(false);
}

void ApiRun::post(const std::function<void()> &call)
{
    const std::lock_guard lock(m_mutex);
    if (m_receiver)
        QMetaObject::invokeMethod(
            m_receiver, [alive = shared_from_this(), call] { call(); }, Qt::QueuedConnection);
}

void ApiRun::report(const LocalApiTelemetryCollector::Request &request, quint64 generation)
{
    post([this, request, generation] {
        if (statistics.isCurrentGeneration(generation))
            recordUsage("la_req", request.toProperties());
    });
}
