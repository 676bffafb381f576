#pragma once

#include <QJsonArray>
#include <QJsonObject>
#include <QSet>

namespace zxmetadata {

// Turns the definitions of a kind's parameters into what holds for the given values: only the
// parameters that apply, with their variants put in and their expressions worked out. A parameter
// without a value has its default. Throws std::runtime_error, as evaluate does.
QJsonArray resolveParameters(const QJsonArray &parameters, const QJsonObject &values,
                             const QJsonObject &expressions);

// The keys of the parameters that the expressions in a value name.
QSet<QString> collectParamRefs(const QJsonValue &value);

} // namespace zxmetadata
