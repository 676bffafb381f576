#pragma once

#include "engine/pipe.h"

pipe_t make_transform_pipe();
