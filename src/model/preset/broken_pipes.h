#pragma once

#include "engine/midi_pipes.h"

#include <vector>

// In a loop through the virtual ports one Input or Output is broken, and its pipeline silent. The
// graph breaks whichever pipe closes the loop, so pipes that are put back in another order than the
// user made them would silence another pipeline.

std::vector<pipe_id_t> brokenPipes(const MidiPipes &pipes); // in ascending order

// Makes these pipes the broken ones, as far as each still opens a loop. Changes nothing when they
// would leave a loop closed.
void breakLoopsAt(MidiPipes &pipes, const std::vector<pipe_id_t> &broken);
