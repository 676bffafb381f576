/*
 * Declares the makers of three pipes that thin or shift clock.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_tempo_divider_pipe(std::uint16_t divideBy);
pipe_t make_tempo_delay_pipe(std::int16_t delayBy);
pipe_t make_sync_shift_pipe();
