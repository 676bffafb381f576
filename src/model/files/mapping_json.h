#pragma once

#include "engine/midi_mappings.h"
#include "model/i_pipe_name_provider.h"

#include <QJsonObject>

// Reads a mapping of the parameter `index`, which "parameter" names; the pipe stays open. Returns
// what is wrong, or nothing. Ports go by their built-in names, or as the user calls them.
QString importMappingJson(const QJsonObject &json, ParamIndex index, const IPipeNameProvider &names,
                          MidiMappings::param_info_t &mapping);
