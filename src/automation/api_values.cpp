#include "automation/api_values.h"

#include <QJsonArray>
#include <QVariant>

ApiReply ApiReply::with(const QJsonObject &members) const
{
    ApiReply reply = *this;
    for (auto member = members.begin(); member != members.end(); ++member)
        reply.body[member.key()] = member.value();
    return reply;
}

ApiReply ApiReply::with(const QString &key, const QJsonValue &value) const
{
    ApiReply reply = *this;
    reply.body[key] = value;
    return reply;
}

ApiReply ApiReply::withWarnings(QStringList warnings) const
{
    warnings = body["warnings"].toVariant().toStringList() + warnings;
    warnings.removeDuplicates();
    return warnings.isEmpty() ? *this : with("warnings", QJsonArray::fromStringList(warnings));
}

ApiReply apiOk(const QJsonObject &members)
{
    return ApiReply{HttpStatus::Ok, members}.with("ok", true);
}

ApiReply apiError(HttpStatus status, const QString &text)
{
    return ApiReply{status, {}}.with("ok", false).with("error", text);
}

ApiReply busyWithDevice()
{
    return apiError(HttpStatus::Conflict,
                    "Zentrix Editor is busy with the device, or waits for its user to answer a "
                    "question.")
        .with("errorCode", "busy");
}

std::optional<int> apiReadNonNegativeInt(const QJsonValue &value)
{
    bool isNumber = true;
    const int number = value.isString() ? value.toString().toInt(&isNumber) : value.toInt(-1);
    return isNumber && number >= 0 ? std::optional(number) : std::nullopt;
}

QString notNonNegativeText(const QString &what)
{
    return what + " must be a non-negative integer.";
}
