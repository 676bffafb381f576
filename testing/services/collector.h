#pragma once

#include "testing/services/key_pair.h"
#include "testing/services/loopback_server.h"

#include <QJsonObject>
#include <QStringList>

#include <mutex>

// The maker's telemetry collector. It answers 400 to a batch that it cannot read.
class Collector
{
public:
    struct Batch {
        QByteArray userAgent;
        int size = 0;              // of the body
        QByteArray layout;         // a K for each key record, an e for each event
        QList<QJsonObject> events; // decrypted
    };

    explicit Collector(const KeyPair &keys,
                       LoopbackServer::Security security = LoopbackServer::Plain, int port = 0);

    QByteArray origin() const { return m_server.origin(); }
    QByteArray publicKey() const { return m_keys.publicKey(); }
    void answerWith(int status); // with any other than 200 it keeps nothing
    // Requests wait until the lock is given up; no other call may be made meanwhile.
    [[nodiscard]] std::unique_lock<std::mutex> hold() { return std::unique_lock(m_mutex); }
    int requestCount() const { return m_requestCount; } // counts waiting ones too

    QList<Batch> batches();
    QList<QJsonObject> events();
    QStringList eventNames();

private:
    void answer(const httplib::Request &request, httplib::Response &response);

    const KeyPair m_keys;
    std::atomic<int> m_requestCount = 0;
    std::mutex m_mutex; // guards the next two
    int m_status = 200;
    QList<Batch> m_batches;
    LoopbackServer m_server;
};
