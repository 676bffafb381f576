/*
 * Declares the maker of a pipe that gives notes a set length.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_note_length_pipe();
