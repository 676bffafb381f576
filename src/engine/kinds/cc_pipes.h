#pragma once

#include "engine/kinds/cc_value_settings.h"

// A CC, CC RPN or CC NRPN pipe
constexpr bool pipe_is_cc(const pipe_t &pipe)
{
    return pipe.kind() >= kind::cc && pipe.kind() <= kind::ccNrpn;
}

pipe_t make_cc_pipe(bool modifier);
pipe_t make_cc_nrpn_pipe(bool nrpn, bool modifier);

// The synthesizer in the parameter catalog, 0 to 2047; 0 is none.
std::uint16_t cc_get_catalog_id(const pipe_t &pipe);
void cc_set_catalog_id(pipe_t &pipe, std::uint16_t product);
