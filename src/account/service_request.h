#pragma once

#include "account/config.h"
#include "account/failure.h"

#include <QJsonObject>

#include <chrono>

// Every request to the sign-in service and the account service. It blocks its thread.
namespace zxaccount {

struct ServiceRequest {
    QString url;
    QString method = "GET";
    QByteArray body = {};
    QString bearerToken = {};
    QString proof = {}; // of the installation
    QString contentType = "application/json";
    std::chrono::seconds timeout = std::chrono::seconds(15);
};

struct ServiceResponse {
    int status = 0;     // 0: not sent, or no answer; 502 also for a body that is no JSON object
    int retryAfter = 0; // seconds
    QString error = {}; // for the user, where the service has not spoken for itself
    QJsonObject body = {};

    bool isSuccess() const { return status >= 200 && status <= 299; }
};

// For a route of the account service.
ServiceRequest jsonPost(const Config &config, const QString &path, const QJsonObject &body,
                        const QString &bearerToken = {});

// Sends nothing to a URL that must not get credentials, and follows no redirect.
ServiceResponse serviceRequest(const ServiceRequest &request);

// The body of a success, or the refusal in the service's words.
Outcome<QJsonObject> checkResponse(const ServiceResponse &response);

} // namespace zxaccount
