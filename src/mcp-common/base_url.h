#pragma once

#include <QString>

#include <optional>

// "http://host:port" of a discovery record's base URL. None unless it is plain HTTP to this
// machine: the editor's token must go nowhere else.
std::optional<QByteArray> loopbackOrigin(const QString &baseUrl);
