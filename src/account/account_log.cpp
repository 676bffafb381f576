#include "account/account_log.h"

#include "account/encoding.h"
#include "account/service_urls.h"

#include <QDateTime>
#include <QRegularExpression>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

namespace zxaccount {
namespace {

constexpr qint64 foldMs = 60'000;

struct Fold {
    qint64 writtenAtMs = -foldMs;
    int suppressed = 0;
};

struct Log {
    std::mutex mutex; // guards the members, and keeps lines whole
    QElapsedTimer clock;
    KnownServices services;
    std::map<std::tuple<LogArea, LogOutcome, LogReason>, Fold> folds;
};

// Never destroyed: an operation may still run on its thread while the program ends.
Log &theLog()
{
    static Log *const log = new Log;
    return *log;
}

template <typename Work> void withLog(const Work &work)
{
    try {
        const std::lock_guard lock(theLog().mutex);
        work(theLog());
    } catch (const std::exception &) { // out of memory: the line is lost, the operation goes on
    }
}

std::atomic<bool> isEnabled;
std::atomic<quint64> operationCount, requestCount;
thread_local OperationContext threadContext;

QJsonObject newLogRecord(const QString &event)
{
    QJsonObject record{
        {"schema",     1                       },
        {"event",      event                   },
        {"elapsed_ms", theLog().clock.elapsed()}
    };
    if (threadContext.operation != 0)
        record["operation"] = qint64(threadContext.operation);
    if (threadContext.parent != 0)
        record["parent_operation"] = qint64(threadContext.parent);
    if (!threadContext.installationId.isEmpty())
        record["installation_id"] = threadContext.installationId;
    return record;
}

bool isBrokenPipePending()
{
    sigset_t pending;
    return sigpending(&pending) == 0 && sigismember(&pending, SIGPIPE) == 1;
}

// A reader of standard error that has gone away must not end the program.
void writeLogLine(const QJsonObject &record)
{
    QJsonObject wrapper;
    wrapper["zx_account"] = record;
    const QByteArray line = compactJson(wrapper) + '\n';
    sigset_t brokenPipe, maskBefore;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, &maskBefore);
    const bool wasPending = isBrokenPipePending();

    std::fwrite(line.constData(), 1, line.size(), stderr);
    std::fflush(stderr);

    const timespec atOnce{};
    if (!wasPending)
        sigtimedwait(&brokenPipe, nullptr, &atOnce);
    pthread_sigmask(SIG_SETMASK, &maskBefore, nullptr);
}

void addDetails(QJsonObject &record, LogReason reason, const LogDetails &details)
{
    const auto add = [&](const char *name, qint64 value, qint64 min = 0, qint64 max = LLONG_MAX) {
        if (value >= min && value <= max)
            record[name] = value;
    };
    if (reason != LogReason::none)
        record["reason"] = reasonName(reason);
    add("count", details.count);
    add("duration_ms", details.durationMs);
    add("retry_in_s", details.retrySeconds);
    add("http_status", details.httpStatus, 100, 599);
    add("client_status", details.clientStatus, 100, 599);
    add("port", details.port, 1, 65535);
    add("sqlite_code", details.sqliteCode);
    if (details.changed >= 0)
        record["changed"] = details.changed != 0;
}

// How many repeats the event's line reports; nothing if the event is only counted.
std::optional<int> passFold(Fold &fold, qint64 elapsedMs)
{
    if (elapsedMs - fold.writtenAtMs < foldMs) {
        ++fold.suppressed;
        return {};
    }
    return std::exchange(fold, Fold{elapsedMs, 0}).suppressed;
}

QJsonObject sessionRecord(const Config &config, const KnownServices &services)
{
    QJsonObject record = newLogRecord("session.started");
    record["started_utc"] = QDateTime::currentDateTimeUtc().toString(Qt::ISODate);
    record["client_id"] = clientId;
    record["auth_issuer"] = services.describeEndpoint(config.authIssuer).value("endpoint");
    record["box_resource"] = services.describeEndpoint(config.serviceResource).value("endpoint");
    if (config.editorVersion.contains(QRegularExpression(R"(\A[0-9]+\.[0-9]+\.[0-9]+\z)")))
        record["editor_version"] = config.editorVersion;
    record["os_family"] = "linux";
    return record;
}

int positiveOrNone(int seconds) { return seconds > 0 ? seconds : -1; }

QJsonObject eventRecord(const QString &name, int repeated, LogReason reason,
                        const LogDetails &details)
{
    QJsonObject record = newLogRecord(name);
    if (repeated > 0)
        record["repeated"] = repeated;
    addDetails(record, reason, details);
    return record;
}

QJsonObject httpRecord(const QJsonObject &endpoint, const QString &method, quint64 request,
                       const HttpEvent &event)
{
    QJsonObject record = newLogRecord(event.isStart ? "http.started" : "http.completed");
    record.insert("service", endpoint["service"]);
    record.insert("endpoint", endpoint["endpoint"]);
    if (QStringList{"GET", "POST", "PATCH", "DELETE"}.contains(method))
        record["method"] = method;
    record["request"] = qint64(request);
    const char *const ending = event.reason == LogReason::none ? "received" : "failed";
    record["outcome"] = event.isStart ? "started" : ending;
    addDetails(record, event.reason,
               {.durationMs = event.durationMs,
                .retrySeconds = positiveOrNone(event.retryAfter),
                .httpStatus = event.status});
    return record;
}

} // namespace

void startAccountLog(const Config &config)
{
    withLog([&](Log &log) {
        if (isEnabled || qgetenv("ZX_ACCOUNT_LOG") != "1")
            return;
        log.clock.start();
        log.services = KnownServices(config);
        writeLogLine(sessionRecord(config, log.services));
        isEnabled = true;
    });
}

bool isAccountLogEnabled() { return isEnabled; }

void logEvent(LogArea area, LogOutcome outcome, LogReason reason, const LogDetails &details,
              Repeats repeats)
{
    if (!isEnabled)
        return;
    withLog([&](Log &log) {
        const std::optional<int> repeated =
            repeats == Repeats::Folded
                ? passFold(log.folds[{area, outcome, reason}], log.clock.elapsed())
                : 0;
        if (repeated)
            writeLogLine(eventRecord(eventName(area, outcome), *repeated, reason, details));
    });
}

void logRejectedResponse(const QString &failureCode, int httpStatus, int retryAfter)
{
    if (!isEnabled)
        return;
    const LogArea area = threadContext.area;
    const bool mayFlood = area == LogArea::local_proof || area == LogArea::session;
    logEvent(area, LogOutcome::rejected,
             httpStatus == 429 ? LogReason::throttled : reasonForCode(failureCode),
             {.retrySeconds = positiveOrNone(retryAfter), .clientStatus = httpStatus},
             mayFlood ? Repeats::Folded : Repeats::Written);
}

quint64 nextRequestId() { return isEnabled ? ++requestCount : 0; }

void logHttp(const QString &url, const QString &method, quint64 request, const HttpEvent &event)
{
    if (!isEnabled)
        return;
    withLog([&](const Log &log) {
        writeLogLine(httpRecord(log.services.describeEndpoint(url), method, request, event));
    });
}

quint64 currentOperation() { return threadContext.operation; }

OperationScope::OperationScope(LogArea area, Volume volume, quint64 parent)
    : m_volume(volume), m_isActive(isEnabled)
{
    if (!m_isActive)
        return;
    m_outer = threadContext;
    threadContext.parent = parent != 0 ? parent : m_outer.operation;
    threadContext.operation = ++operationCount;
    threadContext.area = area;
    m_clock.start();
    if (volume == Loud)
        logEvent(area, LogOutcome::started);
}

OperationScope::~OperationScope()
{
    if (!m_isActive)
        return;
    const LogDetails details{.durationMs = m_clock.elapsed()};
    if (!m_isSkipped && !m_hasSucceeded)
        logEvent(threadContext.area, LogOutcome::failed, reasonForCode(m_failureCode), details,
                 m_volume == Quiet ? Repeats::Folded : Repeats::Written);
    else if (!m_isSkipped && m_volume == Loud)
        logEvent(threadContext.area, LogOutcome::succeeded, LogReason::none, details);
    threadContext = m_outer;
}

Outcome<> OperationScope::skip(LogReason reason, qint64 retrySeconds)
{
    m_isSkipped = true;
    if (m_isActive)
        logEvent(threadContext.area, LogOutcome::skipped, reason, {.retrySeconds = retrySeconds},
                 Repeats::Folded);
    return {};
}

void OperationScope::attachInstallationId(const QString &id)
{
    if (m_isActive && matchesIdentifier(id, "zxi_"))
        threadContext.installationId = id;
}

} // namespace zxaccount
