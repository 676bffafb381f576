#pragma once

#include "model/document/preset_content.h"
#include "model/files/preset_schema.h"
#include "model/pipes/pipe_descriptor.h"

#include <optional>

class QIODevice;

// What a document or a device has room for.
struct PresetCapacity {
    int pipes = MidiPipes::maxSlots, mappings = 512; // with slot 0 and record 0
    int commentBytes = annotationBlockCapacity;
};

// Reads a preset that was written as JSON. Empty for anything but a whole, sound one that fits.
// `warnings` gets a line for each pipe whose synthesizer the catalog does not know: it comes back
// as a pipe for any.
std::optional<PresetContent> readPresetJson(QIODevice &device, const IPipeContext &context,
                                            const PresetCapacity &capacity = {},
                                            PresetJsonError *error = nullptr,
                                            QStringList *warnings = nullptr);
