/*
 * Functions that build filters; bit n of a set stands for type or channel n.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_filter_type_pipe(std::uint32_t droppedTypes);
pipe_t make_filter_channel_pipe(std::uint16_t droppedChannels);
pipe_t make_filter_range_notes_pipe();
pipe_t make_filter_range_cc_pipe();
pipe_t make_filter_range_channels_pipe(std::uint16_t channels);
