#pragma once

#include "engine/pipe.h"

pipe_t make_note_repeater_pipe();
pipe_t make_arpeggiator_pipe();
