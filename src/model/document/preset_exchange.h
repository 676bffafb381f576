#pragma once

#include "engine/heap_pipes.h"

// One preset takes the place of another while the device plays. The device knows pipes and mappings
// by their numbers, and remembers by these what it plays.

// Gives the pipes and mappings of the preset the numbers that `present` has for the same ones.
void keepNumbers(HeapPipes &preset, const HeapPipes &present);

// `preset` is to take the place of `present`, whose pipes mapped controllers have turned meanwhile,
// as `turned` has them. These values stay, unless the presets differ there.
void keepTurnedValues(MidiPipes &preset, const MidiPipes &present, const MidiPipes &turned);

// Makes the store hold the preset, record for record, and writes only what differs. A pipe that
// stays gets its new values as parameters: so the notes that it has changed end, and what a control
// has turned meanwhile stays.
void exchangePreset(HeapPipes &store, const HeapPipes &preset);
