/*
 * Declares the function that builds the record of a CC bank pipe.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_cc_bank_pipe(bool modifier);
