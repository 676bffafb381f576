/*
 * Makes the pipes that transpose notes and change event values.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_transpose_pipe(int semitones);
pipe_t make_velocity_amp_pipe(std::uint16_t amplification);
pipe_t make_rescale_pipe();
pipe_t make_limiter_pipe();
