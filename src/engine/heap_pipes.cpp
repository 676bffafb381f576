#include "engine/heap_pipes.h"
