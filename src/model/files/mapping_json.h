#pragma once

#include "core/result.h"
#include "engine/midi_mappings.h"
#include "model/i_pipe_name_provider.h"

#include <QJsonObject>

#include <optional>

// Reads a mapping of the parameter `index`, which "parameter" names; the caller fills in the pipe.
// Ports go by their built-in names, or as the user calls them.
Result<MidiMappings::param_info_t> importMappingJson(const QJsonObject &json, ParamIndex index,
                                                     const IPipeNameProvider &names);

std::optional<ParamMapping::Mode> mappingModeNamed(const QString &token);
std::optional<ParamMapping::Source> mappingSourceNamed(const QString &token);
