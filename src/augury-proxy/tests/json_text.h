#pragma once

#include <QString>

#include <string>

// JSON written with single quotes, which are easier on the eye in C++.
inline std::string json(QString text) { return text.replace('\'', '"').toStdString(); }

// The other way, to compare with a text of single quotes.
inline QString readable(const std::string &json)
{
    return QString::fromStdString(json).replace('"', '\'');
}
