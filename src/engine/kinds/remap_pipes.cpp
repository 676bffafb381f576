#include "engine/kinds/remap_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

constexpr Rule fourBits = [](std::uint32_t value) { return value & 0x0F; };

// Lowest and highest in, lowest and highest out, a byte each.
// clang-format off
constexpr ParamRow noteParams[]    = {{1, {0, 0, 8}, sevenBits, unmapped, 4, sevenBits}};
constexpr ParamRow channelParams[] = {{1, {0, 0, 8}, fourBits, unmapped,  4, fourBits }};
constexpr ParamRow ccParams[]      = {{1, {0, 0, 8}, sevenBits, unmapped, 4           }};
// clang-format on

} // namespace

const IPipe &noteRemap()
{
    static constexpr TablePipe pipe(noteParams);
    return pipe;
}

const IPipe &channelRemap()
{
    static constexpr TablePipe pipe(channelParams);
    return pipe;
}

const IPipe &ccRemap()
{
    static constexpr TablePipe pipe(ccParams);
    return pipe;
}

} // namespace midilib::kinds

// clang-format off
pipe_t make_note_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                            std::uint8_t outHigh)
{
    return make_pipe(kind::noteRemap, {{1, inLow}, {2, inHigh}, {3, outLow}, {4, outHigh}});
}

pipe_t make_channel_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                               std::uint8_t outHigh)
{
    return make_pipe(kind::channelRemap, {{1, inLow}, {2, inHigh}, {3, outLow}, {4, outHigh}});
}

pipe_t make_cc_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                          std::uint8_t outHigh)
{
    return make_pipe(kind::ccRemap, {{1, inLow}, {2, inHigh}, {3, outLow}, {4, outHigh}});
}
// clang-format on
