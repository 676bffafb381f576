#include "model/pipes/option_table.h"
