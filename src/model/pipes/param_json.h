#pragma once

#include "model/pipes/pipe_descriptor.h"

#include <QJsonValue>

// One value of a parameter in JSON: ports by name, choices by token, lists as arrays of numbers and
// [low, high] pairs.

Result<QJsonValue> paramValueToJson(const QVariant &value, const pipe_t &pipe, const IParam &param);
// The edit value that `json` stands for. `present` gives its type and bounds.
Result<QVariant> paramValueFromJson(const QJsonValue &json, const QVariant &present,
                                    const pipe_t &pipe, const IParam &param);
