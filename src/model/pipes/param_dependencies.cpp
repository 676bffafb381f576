#include "model/pipes/param_dependencies.h"
