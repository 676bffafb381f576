/*
 * Lets other code build a dispatcher pipe with its starting settings.
 */
#pragma once

#include "engine/pipe.h"

pipe_t make_dispatcher_pipe();
