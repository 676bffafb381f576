/*
 * Describes the note, channel and controller remaps, which share four bounds and differ only in
 * the codec that reads and writes them.
 */
#include "engine/kind_params.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

// The tables below are constexpr and their rows refer to the codec, so it has to be a constant
// with static storage.
constexpr std::array<ParamSpec, 4> bounds(const ParamCodec &codec)
{
    // clang-format off
    return {{
        {remap_param::inLow,   "In Low",   "inLow",   codec},
        {remap_param::inHigh,  "In High",  "inHigh",  codec},
        {remap_param::outLow,  "Out Low",  "outLow",  codec},
        {remap_param::outHigh, "Out High", "outHigh", codec},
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
        // Any kind not named above ends up here too.
        return std::make_unique<BasePipe>(context, controllers);
    }
}
