#pragma once

#include "engine/pipe.h"

pipe_t make_transform_pipe();

// The parameters by number.
namespace transform_param {
enum Param : ParamIndex {
    mode = 1,
    inputType,
    outputType,
    data1Source,
    data2Source,
    arg1,
    arg2,
    prioritizeRealtime,
    inputChannel,
    anyChannel,
    channelArg,
    channelSource,
    data1Low,
    data1High,
    data2Low,
    data2High,
    data1Match,
    data2Match
};
}
