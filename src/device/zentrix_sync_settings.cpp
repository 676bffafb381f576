#include "device/zentrix_sync.h"

quint32 ZentrixSync::fetchPipeParam(pipe_id_t, ParamIndex) { return 0xFFFFFFFF; }
