#pragma once

#include "engine/heap_pipes.h"

// One preset takes the place of another while the device plays. The device knows pipes and mappings
// by their numbers, and remembers by these what it plays.

// By the number of a pipe in one preset: the number of the same pipe in the other; 0: it has none.
using PipeNumbers = std::array<pipe_id_t, MidiPipes::maxSlots>;

// For presets of which nobody knows more: a pipe is the one of its kind in the same place.
PipeNumbers samePlaces(const MidiPipes &preset, const MidiPipes &present);

// Gives the pipes of the preset their numbers in `present`, and others to those that are new. Where
// two have the same one, the second is a copy. Mappings keep their numbers, too.
void keepNumbers(HeapPipes &preset, const HeapPipes &present, PipeNumbers numbers);

// `preset` is to take the place of `present`, whose pipes mapped controllers have turned meanwhile,
// as `turned` has them. These values stay, unless the presets differ there.
void keepTurnedValues(MidiPipes &preset, const MidiPipes &present, const MidiPipes &turned);

// Makes the store hold the preset, record for record, and writes only what differs. A pipe that
// stays gets its new values as parameters: so the notes that it has changed end, and what a control
// has turned meanwhile stays.
void exchangePreset(HeapPipes &store, const HeapPipes &preset);
