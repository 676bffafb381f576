#pragma once

#include "core/result.h"
#include "engine/midi_mappings.h"

#include <QJsonObject>

class IPipeContext;

// Reads a mapping that a client wants for the pipe; the caller fills in the pipe's number. No
// schema has seen the object, so every member is checked.
Result<MidiMappings::param_info_t> apiParseMapping(const QJsonObject &json, const pipe_t &pipe,
                                                   const IPipeContext &context);
