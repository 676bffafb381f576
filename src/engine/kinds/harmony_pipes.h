/*
 * Functions that build equalizer and harmonizer pipes; an interval of 0 adds no note.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_equalizer_pipe();
pipe_t make_harmonizer_pipe(const std::array<std::int8_t, 8> &intervals);
