#include "model/pipes/param_codec.h"
