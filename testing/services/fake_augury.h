#pragma once

#include "testing/services/loopback_server.h"

#include <QJsonObject>
#include <QMap>
#include <QSet>
#include <QStringList>

#include <condition_variable>
#include <deque>
#include <optional>

// The hosted Augury service for one installation. It checks every proof and keeps the chain.
// Whatever tool is called sends one progress notification and answers with the argument "text";
// the tool "wait" answers only when it is cancelled. For any thread.
class FakeAugury
{
public:
    // Runs on a thread of the server, and may block. What true means, the stage tells.
    using Hook = std::function<bool(httplib::Response &)>;
    enum Stage {
        Challenged, // before a nonce is given; true: the hook has answered
        Received,   // before a signed operation is checked; true: the hook has answered
        Admitted,   // the work is done and the head made; true: the hook has answered
        Streaming,  // after the progress notification; true: the connection breaks
    };

    explicit FakeAugury(LoopbackServer::Security security = LoopbackServer::Tls, int port = 0);
    ~FakeAugury();

    QString url() const { return m_server.origin() + "/mcp"; } // any other path serves as well

    void enrol(const QString &installation, const QString &keyThumbprint,
               const QString &chainToken);
    void acceptOnly(const QString &token);
    void changeNonce();
    void forgetAnswers(); // from now on a repeated operation is told that its outcome is unknown
    void onNext(Stage stage, const Hook &hook); // each hook runs once, in order
    static Hook answering(int status, const std::string &body = {});

    // What each request was taken for: "unsigned", "challenge", "call", "replacement", "replay",
    // "recovery", "cancel", "hangup", or why it was refused.
    QStringList takeLog();
    QStringList executed() const; // the texts of the calls that were worked on, in order

private:
    struct Operation {
        std::string predecessor, digest, successor;
        int position;
        std::optional<QJsonObject> result; // none: only recovered
        bool isCancelled = false;
    };

    void serve(const httplib::Request &request, httplib::Response &response);
    bool runHook(Stage stage, httplib::Response &response);
    void answerUnsigned(const httplib::Request &request, httplib::Response &response);
    void answerChallenge(const httplib::Request &request, httplib::Response &response);
    bool isAuthentic(const httplib::Request &request, httplib::Response &response);
    QJsonObject expectedClaims(const httplib::Request &request) const;
    void cancel(const httplib::Request &request, httplib::Response &response);
    std::optional<Operation> admit(const httplib::Request &request, httplib::Response &response);
    void stream(const httplib::Request &request, const Operation &operation,
                httplib::Response &response);
    bool waitForCancel(const std::string &id, httplib::DataSink &sink);
    bool refuse(httplib::Response &response, int status, const std::string &error);

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    QString m_installation, m_keyThumbprint;
    std::string m_token, m_nonce, m_chain;
    std::map<std::string, Operation> m_operations;
    QSet<QString> m_usedProofs;
    QMap<Stage, std::deque<Hook>> m_hooks;
    QStringList m_log, m_executed;
    bool m_isForgetful = false;
    bool m_isClosing = false;

    LoopbackServer m_server;
};
