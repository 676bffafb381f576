#pragma once

#include "core/result.h"

#include <QJsonObject>

#include <optional>

// What all routes of the local API have in common: replies, and the numbers in requests.

enum class HttpStatus {
    Ok = 200,
    BadRequest = 400,
    Unauthorized = 401,
    Forbidden = 403,
    NotFound = 404,
    Conflict = 409,
    BadGateway = 502, // the device has failed
    Unavailable = 503
};

struct ApiReply {
    HttpStatus status;
    QJsonObject body;
    int retryAfter = 0; // seconds, for the header of that name

    ApiReply with(const QJsonObject &members) const;
    ApiReply with(const QString &key, const QJsonValue &value) const;
    ApiReply withWarnings(QStringList warnings) const; // appends them; each text stands once
};

ApiReply apiOk(const QJsonObject &members = {});
ApiReply apiError(HttpStatus status, const QString &text);
inline ApiReply badRequest(const QString &text) { return apiError(HttpStatus::BadRequest, text); }
inline ApiReply unavailable(const QString &text) { return apiError(HttpStatus::Unavailable, text); }
ApiReply busyWithDevice();

// From 0 to 2147483647, as a number or as its decimal text.
std::optional<int> apiReadNonNegativeInt(const QJsonValue &value);
QString notNonNegativeText(const QString &what);
