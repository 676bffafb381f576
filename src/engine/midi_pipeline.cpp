#include "engine/midi_pipeline.h"
