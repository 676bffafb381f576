#pragma once

#include "model/pipes/pipe_descriptor.h"
#include "model/preset/preset_content.h"

#include <QJsonObject>

// A preset as JSON, the form that people and programs edit.
struct ExportedPreset {
    QJsonObject json;
    // A line for each pipe whose synthesizer the catalog does not know; the JSON names none there.
    QStringList warnings;

    QByteArray text() const; // as files hold it: compact, in UTF-8
};

Result<ExportedPreset> exportPresetJson(const PresetContent &preset, const IPipeContext &context);
// "type", "parameters" and "mappings" of one pipe. A preset leaves out those that are empty.
Result<QJsonObject> exportPipeJson(pipe_t pipe,
                                   const std::vector<MidiMappings::param_info_t> &mappings,
                                   bool startsChain, const IPipeContext &context);
