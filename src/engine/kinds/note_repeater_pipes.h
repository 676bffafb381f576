#pragma once

#include "engine/pipe.h"

pipe_t make_note_repeater_pipe();
pipe_t make_arpeggiator_pipe();
// The bit in the record: read as a parameter, it is always on.
bool arpeggiator_get_retrigger_repetitions(const pipe_t &pipe);
