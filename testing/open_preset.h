/*
 * Puts a preset into a workbench and joins the workbench's own ports and sync to a simulated
 * device. After that, connect() sends the document to the device, while takeOver() brings the
 * device's preset into the editor. Either way, difference() then tells whether both sides hold the
 * same.
 */
#pragma once

#include "testing/linked_device.h"
#include "testing/preset_difference.h"
#include "workbench/workbench.h"

// A preset that is open in the editor, and the device that follows its edits.
struct OpenPreset {
    explicit OpenPreset(const PresetContent &preset = PresetContent())
    {
        bench.installDocument(preset, {});
    }

    bool connect() { return zentrix.connect() && upload().has_value(); }
    bool takeOver() // what the device plays
    {
        // port() takes the front of the handle list, so the list must be filled before the calls
        // below.
        bench.ports().refresh();
        const auto result = bench.connectToDevice({.label = "On the table",
                                                   .serial = {},
                                                   .input = zentrix.port(),
                                                   .output = zentrix.port(),
                                                   .hardwareVersion = {},
                                                   .firmwareVersion = {}});
        return result.code == ZentrixSync::ConnectResult::Connected &&
               bench.takeDevicePresetAfterConnect();
    }
    ZentrixSync::Upload upload() { return zentrix.sync.sendPreset(document.content()); }
    HeapPipes onDevice()
    {
        // Gives a copy, which later changes on the device don't reach.
        return zentrix.device.with([](auto &memory) { return memory.live().store; });
    }
    QString difference() { return ::difference(document.content().store, onDevice()); }

    // Stands first because the members below are initialized from it, in this order, and are
    // destroyed before it.
    Workbench bench;
    QUndoStack &undo = bench.undoStack();
    PipelineModel &document = bench.document();
    WatchedLink zentrix{bench.ports(), bench.sync()};
};
