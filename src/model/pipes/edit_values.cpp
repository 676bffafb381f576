#include "model/pipes/edit_values.h"
