#include "model/pipes/value_texts.h"
