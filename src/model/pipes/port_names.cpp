#include "model/pipes/port_names.h"
