#pragma once

#include <QHash>
#include <QStringList>
#include <QTemporaryDir>

#include <condition_variable>
#include <memory>
#include <mutex>

class LoopbackServer;

// An editor's local API with canned replies, advertised to the programs that are started after it.
// Routes are named without "/api/v1/", and JSON is written with ' for ".
class FakeEditor
{
public:
    struct Reply {
        QByteArray body;
        int status = 200;
    };

    FakeEditor();
    ~FakeEditor();

    // As after a start: another owner id. An empty base URL is its own.
    void advertise(const QByteArray &token = "secret", const QByteArray &baseUrl = {});
    void withdraw();

    // The replies are given in turn, the last one again and again.
    void answer(const QString &route, const QList<Reply> &replies);
    void answer(const QString &route, const char *body) { answer(route, {Reply{body}}); }
    void
    answerPoll(const QByteArray &body); // until then, or until its session is deleted, it waits

    // Such as "POST connect {'serial':'1'}", oldest first; without the probes of its health.
    QStringList requests(const QString &containing = {}) const;
    bool healthProbeHadToken() const;

private:
    Reply serve(const QString &route, const QString &logEntry, const QByteArray &token);

    const QTemporaryDir m_stateFolder;
    int m_starts = 0;

    mutable std::mutex m_mutex; // guards what follows
    std::condition_variable m_pollAnswered;
    QHash<QString, QList<Reply>> m_replies;
    QList<Reply> m_pollReplies;
    QStringList m_requests;
    bool m_healthProbeHadToken = false, m_sessionOpen = false;

    const std::unique_ptr<LoopbackServer> m_server;
};
