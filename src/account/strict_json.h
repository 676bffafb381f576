#pragma once

#include <QJsonObject>

#include <optional>

// The one way by which JSON from a service, a token or a sealed blob comes in.
namespace zxaccount {

// One object by RFC 8259, in which no object has two members of one name: readers disagree on
// which of the two counts.
std::optional<QJsonObject> parseJsonObject(const QByteArray &text, int maxBytes = 1 << 20);

// A whole number from 0 to 2^53 - 1, the range in which every JSON reader counts exactly.
std::optional<qint64> exactCount(const QJsonValue &value);
// A number without its fraction; 0 for any other value.
qint64 wholePart(const QJsonValue &value);

} // namespace zxaccount
