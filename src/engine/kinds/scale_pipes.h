#pragma once

#include "engine/pipe.h"

pipe_t make_scale_remap_pipe(int base);
pipe_t make_note_to_degree_pipe();
pipe_t make_degree_to_note_pipe();
