#pragma once

#include "engine/pipe.h"

// Whether a parameter holds the number of a MIDI controller at present.
bool isControllerNumber(const pipe_t &pipe, ParamIndex param);
