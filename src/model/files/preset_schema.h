#pragma once

#include "core/result.h"

#include <QJsonObject>

// Why a preset in JSON was refused.
struct PresetJsonError {
    QString text; // for people
    // For programs, where there is a place to point at: "code", "path" (a JSON pointer), "message".
    QJsonObject details;
};

// Checks a document against preset-schema.json: its members, their types and bounds. The first
// call compiles the schema.
Result<void, PresetJsonError> checkPresetSchema(const QJsonObject &preset);
