/*
 * Declares the maker of a pipe that retunes notes to a scale.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_micro_scale_pipe(std::uint8_t scale, std::uint8_t pitchBendDepth,
                             std::uint16_t channels);
