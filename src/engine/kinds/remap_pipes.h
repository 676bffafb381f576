/*
 * Declares the functions that make records for mapping an input range of notes, channels or
 * controller numbers to an output range.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_note_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                            std::uint8_t outHigh);
pipe_t make_channel_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                               std::uint8_t outHigh);
pipe_t make_cc_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                          std::uint8_t outHigh);
