#pragma once

#include <QJsonObject>

// Whether two presets in JSON mean the same. The value of a parameter that a mapping drives does
// not count, nor do members that a document has no place for.
bool areEquivalentPresets(const QJsonObject &preset, const QJsonObject &other);
