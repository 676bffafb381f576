#pragma once

#include "engine/pipe.h"

pipe_t make_transform_pipe();

// Does it take notes away, or make other notes of them?
bool transform_changes_notes(const pipe_t &pipe);
