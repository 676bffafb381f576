#pragma once

#include "engine/midi_mappings.h"
#include "model/pipes/pipe_descriptor.h"

#include <QHash>
#include <QJsonArray>
#include <QJsonObject>

// A pipe as preset files and the automation API write it: {"bypass": false, "source": "USB B"}, and
// the mappings that drive it.

Result<QJsonObject> exportPipeParametersJson(const pipe_t &pipe, const IPipeContext &context);
// `mappings` are those of the pipe.
Result<QJsonArray> exportPipeMappingsJson(const pipe_t &pipe,
                                          std::vector<MidiMappings::param_info_t> mappings,
                                          const IPipeContext &context);
// The numbers of the parameters that mappings can drive, by their keys: also of those that do not
// apply at present, since their mappings stay.
QHash<QString, ParamIndex> paramKeyIndex(const pipe_t &pipe, const IPipeContext &context);

// The record with the parameters set. A pipe of two forms takes the form for its place: it starts a
// chain, or stands in one.
Result<pipe_t> importPipeParametersJson(pipe_t pipe, const QJsonObject &parameters,
                                        bool startsChain, const IPipeContext &context);

// Stores the change that a value asks for, also in the record that is being read.
using StoreParamUpdate = std::function<Result<>(const QString &key, const ParamUpdate &update)>;
// Reads parameters in the order of their dependencies, and stops at the first bad one. `pipe` is
// the present record.
Result<> readPipeParametersJson(const pipe_t &pipe, QJsonObject parameters,
                                const IPipeContext &context, const StoreParamUpdate &store);
