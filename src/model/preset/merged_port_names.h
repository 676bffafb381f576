#pragma once

#include "model/preset/preset_port_names.h"

// What ports are called when the names of another preset come in. An empty name in `added` leaves
// the present one.
PortNames mergedNames(const PortNames &present, const PortNames &added);
