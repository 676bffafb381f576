#include "engine/midi_mappings.h"
