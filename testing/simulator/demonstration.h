#pragma once

#include "device/zentrix_dump.h"
#include "engine/midi_event.h"

// What the simulated Zentrix holds, and what is played on its keys, for people who try the editor
// with it.
ZentrixDump demonstrationMemory();

struct PlayedEvent {
    int pause; // before it, in milliseconds
    midi_event_t event;
};
std::vector<PlayedEvent> demonstrationPhrase(); // over and over
