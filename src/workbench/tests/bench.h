#pragma once

#include "testing/open_preset.h"
#include "testing/preset_rows.h"

inline constexpr int brightness = 74, modulation = 1;
inline constexpr pipe_id_t transpose = 2;

// A device that was filled before the editor came, and plays its second preset.
struct Bench : OpenPreset {
    Bench()
    {
        addRows(document, {"Input > Transpose > Output"});
        HeapPipes preset = document.content().store;
        bench.installDocument(PresetContent(), {});
        // Not in the order of their controllers, and with a gap in their numbers
        const auto gone = preset.insertMapping(transpose, 7, {.parameter = 1});
        preset.insertMapping(transpose, brightness, {.parameter = 1});
        preset.insertMapping(transpose, modulation, {.parameter = 0});
        preset.removeMapping(7, gone);
        zentrix.device.with([&preset](SimulatedMemory &memory) {
            for (int id = 1; id < MidiPipes::maxSlots; ++id)
                memory.stored(1).store.setPipe(id, preset.pipe(id));
            for (int list = 0; list < MidiPipes::listCount; ++list)
                memory.stored(1).store.setPortHead(list, preset.getPortHead(list));
            memory.stored(1).store.fillFrom(preset);
            memory.stored(1).name = "Lead";
            memory.load(1);
        });
    }
};
