#pragma once

#include "model/document/preset_content.h"
#include "model/pipes/pipe_descriptor.h"

#include <QJsonObject>

class QIODevice;

// A preset as JSON, the form that people and programs edit. `warnings` gets a line for each pipe
// whose synthesizer the catalog does not know; the JSON then says nothing of it.

// Returns what is wrong, or nothing.
QString exportPresetJson(const PresetContent &preset, const IPipeContext &context,
                         QJsonObject &json, QStringList *warnings = nullptr);
bool writePresetJson(QIODevice &device, const PresetContent &preset, const IPipeContext &context,
                     QString *error = nullptr, QStringList *warnings = nullptr);
