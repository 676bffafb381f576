#pragma once

#include <QByteArrayList>
#include <QJsonArray>
#include <QMap>

#include <condition_variable>
#include <memory>
#include <mutex>

class LoopbackServer;

namespace httplib {
struct Request;
struct Response;
} // namespace httplib

// The sharing service. It lists, filters, sorts and delivers the eight presets of
// testing/fixtures/presetgarden, unless a test makes it answer otherwise or not at all.
class FakePresetgarden
{
public:
    struct Answer {
        int status = 200;
        QByteArray body = {};
        QMap<QByteArray, QByteArray> headers = {};
        bool isEndless = false; // in place of the body, a blank now and then
    };

    enum Security { Plain, Tls };

    explicit FakePresetgarden(Security security = Tls, int port = 0); // 0: any free port
    ~FakePresetgarden();

    static QString snapshotFolder();
    static QByteArray authorityFile(); // to be trusted
    QByteArray origin() const;

    // These hold for requests whose target, a path with its query, contains the text.
    void answer(const QByteArray &text, const Answer &answer);
    void hold(const QByteArray &text); // the answer waits
    void behave();                     // ends both

    QByteArrayList targets(const QByteArray &text = {}) const; // of the requests so far
    QByteArray userAgent() const;                              // of the last request

private:
    void serve(const httplib::Request &request, httplib::Response &response);
    Answer answerTo(const httplib::Request &request) const;
    Answer listPatches(const httplib::Request &request) const;
    QByteArray withOrigin(QByteArray json) const;

    QJsonArray m_patches;
    QMap<QString, QString> m_files; // paths by the names that the URLs end in

    mutable std::mutex m_mutex;
    std::condition_variable m_released;
    QMap<QByteArray, Answer> m_answers;
    QByteArray m_held, m_userAgent;
    QByteArrayList m_targets;

    const std::unique_ptr<LoopbackServer> m_server;
};
