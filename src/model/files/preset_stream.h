#pragma once

#include "model/preset/preset_content.h"

#include <QDataStream>

#include <optional>

// The binary preset file (.zxp), in the forms of QDataStream:
//   "VRZP", the format (16 bits), the description, 64 port names, the block of comments;
//   the number of pipelines (32 bits), and for each its port (8), its length (16) and its pipes;
//   the number of mappings (32 bits), and for each its pipe's place in the file (8), its slot (8)
//   and its record.
// Old files, from format 256 on, are brought up to date as they are read. Pipes come back under new
// ids: files keep only their order.

bool writePreset(QIODevice &device, const PresetContent &preset);
// Empty for anything but a whole, sound preset that fits the capacities.
std::optional<PresetContent> readPreset(QIODevice &device, int pipeCapacity = MidiPipes::maxSlots,
                                        int mappingCapacity = MidiMappings::usualCapacity);

// The pipelines and mappings alone, which the file of a whole device holds in the same form.
constexpr int presetFormat = 278;
bool writePresetStore(QDataStream &stream, const HeapPipes &store);
bool readPresetStore(QDataStream &stream, int format, HeapPipes &store); // into an empty store
