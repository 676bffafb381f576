/*
 * Counts or reports API requests without keeping any text of the client. recordRequest() reduces
 * each request to fixed words, then count() decides under the mutex whether it goes out at once or
 * into the counts that flush() later hands over. Both callbacks run after the mutex is released,
 * so each report carries its generation, by which isCurrentGeneration() tells whether the
 * collector was switched in between.
 */
#include "automation/local_api_telemetry_collector.h"

#include "automation/routes.h"

namespace {

using Request = LocalApiTelemetryCollector::Request;

constexpr std::size_t maxKinds = 128;
constexpr char prefix[] = "/api/v1/", otherMethod[] = "OTHER";

Request reduced(const QString &method, const QString &path, int status)
{
    static const QStringList methods{"GET",     "HEAD",    "POST",  "PUT",  "DELETE",
                                     "CONNECT", "OPTIONS", "TRACE", "PATCH"};
    const QString bare = path.section('?', 0, 0).section('#', 0, 0);
    const bool isKnown = std::ranges::any_of(apiRoutes(), [&bare](const Route &route) {
        return bare == route.path && !(route.flags & Route::Unnamed);
    });
    return {methods.contains(method) ? method : otherMethod,
            isKnown ? bare : prefix + QString("_other"), status};
}

bool isSuccess(const Request &request) { return request.status / 100 == 2; }

bool isSuccessOf(Route::Flag flag, const Request &request)
{
    return isSuccess(request) && std::ranges::any_of(apiRoutes(), [&](const Route &route) {
               return route.flags & flag && request.method == route.method &&
                      request.endpoint == route.path;
           });
}

} // namespace

QVariantMap Request::toProperties() const
{
    return {
        {"mt", method  },
        {"ep", endpoint},
        {"sc", status  }
    };
}

LocalApiTelemetryCollector::LocalApiTelemetryCollector(Report report, Summary summary,
                                                       MillisecondClock clock)
    : m_report(std::move(report)), m_summary(std::move(summary)), m_now(std::move(clock))
{}

void LocalApiTelemetryCollector::recordRequest(const QString &method, const QString &path,
                                               int status)
{
    const Request request = reduced(method, path, status);
    // Tests the raw path, as the reduced endpoint of an unknown one has the prefix in any case.
    // Failed polls are still counted.
    if (!path.startsWith(prefix) || isSuccessOf(Route::Poll, request))
        return;
    std::unique_lock lock(m_mutex);
    if (!m_isEnabled || !count(request))
        return;
    const quint64 generation = m_generation;
    lock.unlock();
    m_report(request, generation);
}

bool LocalApiTelemetryCollector::count(const Request &request)
{
    const bool isNew = !m_counts.contains(request);
    // Kinds already in the map go on counting when it is full.
    if (isNew && m_counts.size() >= maxKinds) {
        ++m_overflowCount;
        return false;
    }
    // The first failure is stored with 0, so the next is no longer new: of three equal failures
    // one is reported and the summary says 2. flush() empties the map, after which the first
    // counts as new again.
    const bool isReported = isSuccess(request) ? isSuccessOf(Route::Reported, request) : isNew;
    m_counts[request] += isReported ? 0 : 1;
    return isReported;
}

void LocalApiTelemetryCollector::flush()
{
    std::unique_lock lock(m_mutex);
    const qint64 now = m_now();
    const qint64 elapsed = std::max<qint64>(0, now - std::exchange(m_lastFlushMs, now));
    std::map<Request, quint64> counts = std::exchange(m_counts, {});
    counts[{otherMethod, prefix + QString("_overflow"), 0}] = std::exchange(m_overflowCount, 0);
    lock.unlock();

    QVariantList rows;
    for (const auto &[request, count] : counts) {
        QVariantMap row = request.toProperties();
        row["n"] = count;
        // Drops kinds that were wholly reported, and the overflow row when nothing overflowed.
        if (count != 0)
            rows << row;
    }
    if (!rows.isEmpty())
        m_summary(elapsed, rows);
}

void LocalApiTelemetryCollector::setEnabled(bool isEnabled)
{
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_isEnabled, isEnabled) == isEnabled)
        return;
    // Switching off and on again adds 2, so a report from before stays outdated.
    ++m_generation;
    m_counts.clear();
    m_overflowCount = 0;
    m_lastFlushMs = m_now();
}

bool LocalApiTelemetryCollector::isCurrentGeneration(quint64 generation) const
{
    const std::lock_guard lock(m_mutex);
    return m_isEnabled && generation == m_generation;
}
