#pragma once

#include "engine/pipe.h"

pipe_t make_cc_pipe(bool modifier);
pipe_t make_cc_nrpn_pipe(bool nrpn, bool modifier);
