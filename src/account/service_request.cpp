/*
 * Sends one HTTP request and turns whatever comes back into a ServiceResponse. serviceRequest
 * checks the URL, logs the start, sends through httplib and logs the end under the same request
 * id. A transport failure or an unreadable body becomes an error text and a log reason.
 * checkResponse is a separate step for the caller: it splits a response into the body of a success
 * or a Failure with code, message, status and retry delay.
 */
#include "account/service_request.h"

#include "account/account_log.h"
#include "account/encoding.h"
#include "account/service_urls.h"
#include "account/strict_json.h"
#include "core/http.h"

#include <httplib.h>

namespace zxaccount {
namespace {

// Upper limit for the connect phase, however long the request's own timeout is.
constexpr std::chrono::seconds longestConnect(5);
constexpr char unreachable[] =
    "Could not reach the account service at %1. Check the service and network connection.";
constexpr char unreadable[] =
    "The account service at %1 returned a non-JSON or invalid response (HTTP %2). Check that this "
    "build uses the intended account service environment.";

struct TransportRow {
    httplib::Error error;
    LogReason reason;
};

constexpr TransportRow transportFailures[] = {
    {httplib::Error::Connection,            LogReason::connection_failure       },
    {httplib::Error::ConnectionTimeout,     LogReason::connection_failure       },
    {httplib::Error::Read,                  LogReason::read_failure             },
    {httplib::Error::Write,                 LogReason::write_failure            },
    {httplib::Error::Canceled,              LogReason::cancelled                },
    {httplib::Error::SSLConnection,         LogReason::tls_connection_failure   },
    {httplib::Error::SSLServerVerification, LogReason::tls_verification_failure },
    {httplib::Error::SSLLoadingCerts,       LogReason::tls_trust_loading_failure},
};

// An error without a row in the table is logged as other_failure.
LogReason reasonFor(httplib::Error error)
{
    const auto row = std::ranges::find(transportFailures, error, &TransportRow::error);
    return row != std::end(transportFailures) ? row->reason : LogReason::other_failure;
}

// User info and fragment would stay in the text, but serviceRequest turns away URLs that have them
// before it calls this.
QString originOf(const QUrl &url) { return url.toString(QUrl::RemovePath | QUrl::RemoveQuery); }

httplib::Request httpRequest(const QUrl &url, const ServiceRequest &request)
{
    httplib::Request http;
    http.method = request.method.toStdString();
    // A request line needs a path, so an empty one is sent as "/". Path and query go out
    // percent-encoded.
    http.path = url.path().isEmpty() ? "/" : url.path(QUrl::FullyEncoded).toStdString();
    if (url.hasQuery())
        http.path += '?' + url.query(QUrl::FullyEncoded).toStdString();
    http.body = request.body.toStdString();
    http.set_header("Accept", "application/json");
    if (!request.bearerToken.isEmpty())
        http.set_header("Authorization", "Bearer " + request.bearerToken.toStdString());
    if (!request.proof.isEmpty())
        http.set_header("Zentrix-Installation-Proof", request.proof.toStdString());
    if (!request.body.isEmpty())
        http.set_header("Content-Type", request.contentType.toStdString());
    return http;
}

httplib::Result send(const QUrl &url, const ServiceRequest &request)
{
    // With the default timeout of 15 seconds, connecting gets 5, reading 15 and writing 15, which
    // makes `longest` 35. A timeout of 3 gives 3 for each and 9 in all.
    const HttpClientOptions options{.connectTimeout = std::min(request.timeout, longestConnect),
                                    .readTimeout = request.timeout,
                                    .writeTimeout = request.timeout};
    const auto longest = options.connectTimeout + options.writeTimeout + options.readTimeout;
    return httpSend(originOf(url).toUtf8(), httpRequest(url, request), {1 << 20, longest}, options);
}

std::pair<ServiceResponse, LogReason> readAnswer(const httplib::Result &answer,
                                                 const QString &origin)
{
    ServiceResponse response;
    if (!answer) {
        // The status stays 0, so isSuccess() is false and the caller gets this text as the
        // message.
        response.error = QString(unreachable).arg(origin);
        return {response, reasonFor(answer.error())};
    }
    constexpr int longestWait = 86400;
    const auto retryAfter = QByteArray::fromStdString(answer->get_header_value("Retry-After"));
    // A missing header, an HTTP date or a number too big for an int reads as 0, which means no
    // delay. A readable number is cut to one day: 100000 becomes 86400.
    response.retryAfter = std::min(retryAfter.toInt(), longestWait);
    // An empty body counts as an empty object, so an answer such as 204 can still be a success.
    const auto body = answer->body.empty()
                          ? QJsonObject()
                          : parseJsonObject(QByteArray::fromStdString(answer->body));
    if (!body) {
        // Replaces even a status of 200, so that a body nobody can read is not taken for a
        // success. The status that was received survives only in the message.
        response.status = 502;
        response.body["error"] = "invalid_response";
        response.error = QString(unreadable).arg(origin, QString::number(answer->status));
        return {response, LogReason::invalid_response};
    }
    response.status = answer->status;
    response.body = *body;
    return {response, LogReason::none};
}

// An error text set by readAnswer wins. Next comes the service's own code, unless it or status 503
// says that the service is unavailable.
QString refusalMessage(const ServiceResponse &response, const QString &code)
{
    if (!response.error.isEmpty())
        return response.error;
    if (code != "unavailable" && code != "temporarily_unavailable" && response.status != 503)
        return code;
    const QString unavailable = "The Vornik Account service is temporarily unavailable";
    // The advice to try again is left out when there is a delay, because checkResponse then adds
    // the exact one: "... temporarily unavailable. Retry after 30 seconds."
    return response.retryAfter > 0 ? unavailable : unavailable + ". Please try again in a moment.";
}

} // namespace

ServiceRequest jsonPost(const Config &config, const QString &path, const QJsonObject &body,
                        const QString &bearerToken)
{
    // The proof stays empty, and content type and timeout keep their defaults.
    return {serviceEndpoint(config, path), "POST", compactJson(body), bearerToken};
}

ServiceResponse serviceRequest(const ServiceRequest &request)
{
    QElapsedTimer clock;
    clock.start();
    const quint64 id = nextRequestId();
    const auto log = [&](const HttpEvent &event) {
        logHttp(request.url, request.method, id, event);
    };
    const QUrl url(request.url);
    if (!mayCarryCredentials(url)) {
        // This is logged without a start event, as nothing was sent. The default response has
        // status 0 and no error text, so checkResponse reports it as "unavailable".
        log({.reason = LogReason::invalid_discovery, .durationMs = clock.elapsed()});
        return {};
    }
    log({.isStart = true});
    const auto [response, reason] = readAnswer(send(url, request), originOf(url));
    log({.status = response.status,
         .reason = reason,
         .durationMs = clock.elapsed(),
         .retryAfter = response.retryAfter});
    return response;
}

Outcome<QJsonObject> checkResponse(const ServiceResponse &response)
{
    if (response.isSuccess())
        return response.body;
    // A missing member, or one that is not a string, reads as empty and becomes "unavailable".
    const QString given = response.body["error"].toString();
    const QString code = given.isEmpty() ? "unavailable" : given;
    logRejectedResponse(code, response.status, response.retryAfter);
    QString message = refusalMessage(response, code);
    if (response.retryAfter > 0)
        message += QString(". Retry after %1 seconds.").arg(response.retryAfter);
    return failed(Failure{code, message, response.status, response.retryAfter});
}

} // namespace zxaccount
