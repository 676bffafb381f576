/*
 * Declares the function that makes a randomizer's record with its defaults.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_randomizer_pipe();
