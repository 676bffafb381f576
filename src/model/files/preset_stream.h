#pragma once

#include "model/preset/preset_content.h"

#include <QDataStream>

#include <optional>

// The binary preset file (.zxp). Old files, from format 256 on, are brought up to date as they are
// read. Pipes come back under new numbers: files keep only their order.

bool writePreset(QIODevice &device, const PresetContent &preset);
// Empty for anything but a whole, sound preset that fits the capacities.
std::optional<PresetContent> readPreset(QIODevice &device, int pipeCapacity = MidiPipes::maxSlots,
                                        int mappingCapacity = 512);

// The pipes and mappings in it, which the file of a whole device holds too.
constexpr int presetFormat = 278;
bool writePresetStore(QDataStream &stream, const HeapPipes &store);
bool readPresetStore(QDataStream &stream, int format, HeapPipes &store); // into an empty store
