#include "engine/pipe_graph.h"
