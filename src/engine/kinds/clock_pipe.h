#pragma once

#include "engine/pipe.h"

pipe_t make_bpm_pipe(bool modifier);
