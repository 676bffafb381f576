#include "engine/midi_pipes.h"
