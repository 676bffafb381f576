#pragma once

#include "testing/services/jose.h"
#include "testing/services/loopback_server.h"

#include <QMap>
#include <QStringList>

#include <deque>
#include <functional>
#include <mutex>

// The maker's sign-in service and account service on one loopback origin, for one user. It checks
// code verifiers, redirect URIs, tokens, nonces and proofs, and repeats its answer to a repeated
// request. A route goes by the last segment of its path:
//   openid-configuration, jwks, token, userinfo, authorizations, browser, result, challenge,
//   complete, cancel, activity, login-completion, name, augury-credentials, logout
class AccountService
{
public:
    struct Reply {
        int status = 200; // 0: the connection breaks
        QJsonObject body = {};
        int retryAfter = 0;
        QString location = {};
    };

    // One sign-in, and the installation that it makes.
    struct Installation {
        QJsonObject request; // that asked for the authorization
        QString handle = jose::randomId(), code = jose::randomId(), flowId = jose::randomId();
        QString logoutCredential = jose::randomId();
        QString id = "zxi_" + jose::randomId();
        QString keyThumbprint = {}, name = {};
        int nameRevision = 1;
        QString refreshToken = {}; // the one that is good; empty until the code is used
        QString chainToken = jose::randomId(), auguryToken = {};
        int credentialRevision = 0;
        bool isBound = false, isRevoked = false;
    };

    std::atomic<int> accessTokenSeconds = 3600;
    std::atomic<int> auguryTokenSeconds = 3600;
    std::atomic<bool> userDeclines = false; // on the page in the browser
    std::atomic<bool> isOnline = true;      // else every connection breaks

    explicit AccountService(int port = 0,
                            LoopbackServer::Security security = LoopbackServer::Plain);

    QString origin() const { return m_server.origin(); } // the issuer too
    QString serviceUrl() const { return origin() + "/zentrix/box/"; }
    void setUserName(const QString &name); // at first "Ada Example"

    // From now on the route does nothing and gives this answer.
    void refuse(const QString &route, int status, const QString &code = {}, int retryAfter = 0);
    // From now on the route does its work, and then `edit` may change or hold up the answer.
    void intercept(const QString &route, const std::function<void(Reply &)> &edit);
    void restore(const QString &route);
    // A token of this service with other claims; null takes a claim out.
    QString forged(const QString &token, const QJsonObject &changes) const;

    // The requests so far, oldest first.
    QStringList routes() const;
    QList<QJsonObject> requests(const QString &route) const; // their JSON or form
    void forgetRequests();

    Installation installation() const; // the latest
    int liveInstallations() const;     // bound and not revoked
    // What the user can do on the account's web page, to the latest installation.
    void revokeInstallation();
    void renameInstallation(const QString &name);

private:
    struct Request {
        QString route, target, method, url, bearerToken, proof; // target: the id in the path
        QByteArray bytes;
        QJsonObject body;
    };

    void serve(const httplib::Request &http, httplib::Response &response);
    Reply answer(const Request &request);
    Installation *find(QString Installation::*member, const QJsonValue &value);

    // account_service_sign_in.cpp
    Reply discovery(const Request &);
    Reply keySet(const Request &);
    Reply createAuthorization(const Request &);
    Reply browserPage(const Request &);
    Reply token(const Request &);
    Reply userinfo(const Request &);
    Reply logout(const Request &);
    Installation *grantee(const QJsonObject &form);
    Installation *bearerOf(const Request &);
    QString sign(const QJsonObject &claims) const;

    // account_service_installations.cpp
    Reply answerInstallation(const Request &);
    bool isProven(const Request &, const Installation &);
    Reply auguryCredential(Installation &, const QString &operationId);

    static Reply refusal(int status, const QString &code) { return {status, {{"error", code}}}; }

    const jose::Signer m_signer;
    mutable std::mutex m_mutex; // guards the members down to the server
    QString m_userName = "Ada Example";
    std::deque<Installation> m_installations;
    QMap<QString, QString> m_nonces;     // unused ones, and their targets
    QMap<QString, Reply> m_givenAnswers; // by the id of the request
    QMap<QString, Reply> m_refusals;
    QMap<QString, std::function<void(Reply &)>> m_edits;
    QList<Request> m_requests;
    LoopbackServer m_server;
};
