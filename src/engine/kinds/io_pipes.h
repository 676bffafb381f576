/*
 * Functions that build pipes for the input and output of a port.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_input_pipe(port_t port);
pipe_t make_output_pipe(port_t port);
