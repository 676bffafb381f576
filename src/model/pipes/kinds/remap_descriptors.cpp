#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"

namespace {

constexpr std::array<ParamSpec, 4> bounds(const ParamCodec &codec)
{
    // clang-format off
    return {{
        {1, "In Low",   "inLow",   codec},
        {2, "In High",  "inHigh",  codec},
        {3, "Out Low",  "outLow",  codec},
        {4, "Out High", "outHigh", codec},
    }};
    // clang-format on
}

constexpr auto notes = bounds(codecs::note);
constexpr auto channels = bounds(codecs::channel);
constexpr auto controllers = bounds(codecs::sevenBits);

} // namespace

std::unique_ptr<IModelPipe> descriptors::remap(const pipe_t &pipe, const IPipeContext &context)
{
    switch (pipe.kind()) {
    case kind::noteRemap:
        return std::make_unique<BasePipe>(context, notes);
    case kind::channelRemap:
        return std::make_unique<BasePipe>(context, channels);
    default:
        return std::make_unique<BasePipe>(context, controllers);
    }
}
