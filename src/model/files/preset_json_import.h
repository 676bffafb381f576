#pragma once

#include "model/files/preset_schema.h"
#include "model/pipes/pipe_descriptor.h"
#include "model/preset/preset_content.h"

// What a document or a device has room for.
struct PresetCapacity {
    int pipes = MidiPipes::maxSlots,
        mappings = MidiMappings::usualCapacity; // with slot 0 and record 0
    int commentBytes = annotationBlockCapacity;
};

struct LoadedPreset {
    PresetContent preset;
    // A line for each text that was too long, and for each pipe whose synthesizer the catalog does
    // not know; it is a pipe for any now.
    QStringList warnings;
    QByteArray bytes{}; // of the file, when it was read from one
};

// Reads a preset that was written as JSON. Refuses anything but a whole, sound one that fits.
Result<LoadedPreset, PresetJsonError> readPresetJson(const QByteArray &text,
                                                     const IPipeContext &context,
                                                     const PresetCapacity &capacity = {});
