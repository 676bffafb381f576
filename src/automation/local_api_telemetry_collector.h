#pragma once

#include "automation/steady_clock.h"

#include <QVariantList>

#include <map>
#include <mutex>

// Counts the requests of the local API for the usage events, by method, endpoint and status, all of
// them from fixed vocabularies. An edit and the first failure of a kind are reported at once, the
// rest in a summary. For any thread; a report is made on the thread that causes it.
class LocalApiTelemetryCollector
{
public:
    struct Request {
        QString method, endpoint;
        int status;

        QVariantMap toProperties() const;
        friend bool operator<(const Request &a, const Request &b)
        {
            return std::tie(a.method, a.endpoint, a.status) <
                   std::tie(b.method, b.endpoint, b.status);
        }
    };
    using Report = std::function<void(const Request &request, quint64 generation)>;
    using Summary = std::function<void(qint64 elapsedMs, const QVariantList &rows)>;

    LocalApiTelemetryCollector(Report report, Summary summary,
                               MillisecondClock clock = steadyMilliseconds);

    void recordRequest(const QString &method, const QString &path, int status);
    void flush();

    // Off at first. A change discards the counts and begins a new generation.
    void setEnabled(bool isEnabled);
    bool isCurrentGeneration(quint64 generation) const; // false while it is off

private:
    bool count(const Request &request); // true: report it at once; the summary leaves it out

    const Report m_report;
    const Summary m_summary;
    const MillisecondClock m_now;

    mutable std::mutex m_mutex; // guards all that follows
    std::map<Request, quint64> m_counts;
    quint64 m_overflowCount = 0; // of requests whose kind found no room
    bool m_isEnabled = false;
    quint64 m_generation = 0;
    qint64 m_lastFlushMs = 0;
};
