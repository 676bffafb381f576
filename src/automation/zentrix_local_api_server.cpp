/*
 * Runs the local API and tells its clients when something they read has changed. A start creates a
 * run, gives it to a new listener and then publishes the discovery record; a stop withdraws the
 * record first, then ends the listener and the run. Changes of the document or of the sync status
 * raise one counter, which is kept across runs and passed to the sessions of the current one.
 */
#include "automation/zentrix_local_api_server.h"

#include "automation/api_run.h"
#include "mcp-common/discovery_record.h"

#include <QCoreApplication>
#include <QDateTime>

using namespace std::chrono_literals;

namespace {

constexpr auto summaryPeriod = 5min;

EditorDiscoveryRecord discoveryRecord(const ApiRun &run, const ApiListener &listener)
{
    return {run.ownerId, run.authToken, listener.baseUrl(), QDateTime::currentMSecsSinceEpoch(),
            static_cast<int>(QCoreApplication::applicationPid())};
}

} // namespace

ZentrixLocalApiServer::ZentrixLocalApiServer(Workbench &bench,
                                             const std::function<QModelIndex()> &selectedCell)
    : m_editor{bench, selectedCell, [this] { notifyResourcesChanged(); }},
      m_announcedVersion(bench.document().getVersion())
{
    m_summaryTimer.setTimerType(Qt::PreciseTimer);
    m_summaryTimer.setInterval(summaryPeriod);
    // Needs no null check: the timer starts only while there is a run, and stop() halts it before
    // it clears m_run.
    connect(&m_summaryTimer, &QTimer::timeout, this, [this] { m_run->statistics.flush(); });
    connect(&bench.sync(), &ZentrixSync::statusChanged, this,
            &ZentrixLocalApiServer::notifyResourcesChanged);
    connect(&bench.document(), &PipelineModel::versionChanged, this,
            &ZentrixLocalApiServer::onVersionChanged);
}

ZentrixLocalApiServer::~ZentrixLocalApiServer()
{
    stop();
    for (const ApiListener &listener : m_listeners)
        listener.awaitEnd();
}

bool ZentrixLocalApiServer::start(const ApiAccount &account)
{
    if (m_run) {
        advertiseAgain();
        return true;
    }
    const auto run = std::make_shared<ApiRun>(m_editor, *this, account, m_resourceChangeSeq);
    std::optional<ApiListener> listener = ApiListener::start(run);
    if (!listener)
        return false;
    // stop() does not wait, so listeners of earlier runs stay in the list until a later start
    // finds them ended.
    std::erase_if(m_listeners, std::mem_fn(&ApiListener::hasEnded));
    m_listeners.push_back(std::move(*listener));
    m_run = run;
    setTelemetryEnabled(m_isTelemetryEnabled);
    // Without the record no program could learn the port and token, so a failed save ends the run
    // and start() returns false.
    if (!discoveryRecord(*run, m_listeners.back()).save())
        stop();
    return isRunning();
}

void ZentrixLocalApiServer::advertiseAgain()
{
    if (m_run)
        discoveryRecord(*m_run, m_listeners.back()).saveIfNone();
}

void ZentrixLocalApiServer::stop()
{
    if (!m_run)
        return;
    removeDiscoveryRecordIfOwned(m_run->ownerId);
    m_listeners.back().stop();
    m_summaryTimer.stop();
    std::exchange(m_run, nullptr)->stop();
}

void ZentrixLocalApiServer::setTelemetryEnabled(bool isEnabled)
{
    m_isTelemetryEnabled = isEnabled;
    if (!m_run)
        return;
    m_run->statistics.setEnabled(isEnabled);
    if (isEnabled)
        m_summaryTimer.start();
    else
        m_summaryTimer.stop();
}

void ZentrixLocalApiServer::notifyResourcesChanged()
{
    // Counts while stopped too, as the next run begins with this number.
    m_resourceChangeSeq += McpSessions::resourceCount;
    if (m_run)
        m_run->sessions.recordChanges(m_resourceChangeSeq);
}

// An undo step signals its version twice: at its start and at its end.
void ZentrixLocalApiServer::onVersionChanged(std::size_t version)
{
    // With 7 announced, the signals 8 and 8 notify once: the second finds 8 already stored.
    if (std::exchange(m_announcedVersion, version) != version)
        notifyResourcesChanged();
}
