#pragma once

#include "model/pipes/pipe_descriptor.h"

#include <QJsonValue>

// One value of a parameter in JSON: ports by name, choices by token, lists as arrays of numbers and
// [low, high] pairs. Both functions return what is wrong with the value, or nothing.

QString paramValueToJson(const QVariant &value, const pipe_t &pipe, const IParam &param,
                         QJsonValue &json);
// `value` holds the present edit value and gets the one from `json`.
QString paramValueFromJson(const QJsonValue &json, const pipe_t &pipe, const IParam &param,
                           QVariant &value);
