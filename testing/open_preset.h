#pragma once

#include "model/document/pipeline_model.h"
#include "testing/linked_device.h"
#include "testing/preset_difference.h"

// A preset that is open in the editor, and the device that follows its edits.
struct OpenPreset {
    explicit OpenPreset(const PresetContent &preset = PresetContent())
        : document(preset, undo, zentrix.sync)
    {
        follow(true);
    }

    void follow(bool hasListener)
    {
        document.setPipesListener(hasListener ? &zentrix.sync.pipesListener() : nullptr);
        document.setMappingsListener(hasListener ? &zentrix.sync.mappingsListener() : nullptr);
    }
    bool connect() { return zentrix.connect() && upload(); }
    bool upload()
    {
        return zentrix.sync.upload(document.getPipes(), document.getMappings(), error);
    }
    HeapPipes onDevice()
    {
        return zentrix.device.with([](auto &memory) { return memory.live().store; });
    }
    QString difference() { return ::difference(document.content().store, onDevice()); }

    LinkedDevice zentrix;
    int error = 0; // of the last upload
    QUndoStack undo;
    PipelineModel document;
};
