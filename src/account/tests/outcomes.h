#pragma once

#include "account/encoding.h"
#include "account/failure.h"

#include <QJsonDocument>

// "ok", or the failure in a form that a test can compare and show.
template <typename Value> QString told(const Result<Value> &result)
{
    return result ? "ok" : result.error();
}

template <typename Value> QString told(const zxaccount::Outcome<Value> &outcome)
{
    return outcome ? "ok" : outcome.error().code + ": " + outcome.error().message;
}

template <typename Value> QString codeOf(const zxaccount::Outcome<Value> &outcome)
{
    return outcome ? "ok" : outcome.error().code;
}

// With single quotes in place of double ones.
inline QJsonObject json(QByteArray text)
{
    QJsonParseError error;
    const QJsonDocument document = QJsonDocument::fromJson(text.replace('\'', '"'), &error);
    if (!document.isObject())
        qFatal("%s: %s", qPrintable(error.errorString()), text.constData());
    return document.object();
}

// The object with other members, at any depth; null takes a member out.
inline QJsonObject patched(QJsonObject object, const QJsonObject &changes)
{
    for (const QString &name : changes.keys()) {
        const QJsonValue change = changes[name];
        if (change.isObject())
            object[name] = patched(object.value(name).toObject(), change.toObject());
        else
            object.insert(name, change.isNull() ? QJsonValue::Undefined : change);
    }
    return object;
}

// Whether a stored time was set that many seconds ahead, on a machine that may be slow.
inline bool liesAhead(const QJsonValue &time, qint64 seconds)
{
    const double left = time.toDouble() - zxaccount::nowSeconds();
    return left <= seconds && left > seconds - 29;
}
