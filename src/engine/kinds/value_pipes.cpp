#include "engine/kinds/value_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

// Rescale and Limiter change the values of one kind of event: those of a single note, controller
// or channel, or of any.
constexpr Field source{5, 0, 8}, id{4, 0, 7}, anyId{4, 7, 1};
constexpr std::uint32_t channelPressure = 3;

// clang-format off
constexpr ParamRow transposeParams[] = {
    {1, {0, 0, 8, true}}, // semitones
};
constexpr ParamRow velocityAmpParams[] = {
    {1, {0, 0, 16}}, // 256 leaves a velocity as it is
};
constexpr ParamRow rescaleParams[] = {
    {1, source},
    {2, {0, 0, 8}, sevenBits, unmapped, 4}, // lowest and highest in, lowest and highest out
    {6, id},
    {7, anyId, onOff},
};
constexpr ParamRow limiterParams[] = {
    {1, source},
    {2, {0, 0, 8}, sevenBits, unmapped, 2}, // minimum, maximum
    {4, id},
    {5, anyId, onOff},
};
// clang-format on

class ValueSourcePipe final : public BasePipe
{
public:
    constexpr ValueSourcePipe(std::span<const ParamRow> rows, ParamIndex idParam)
        : BasePipe(rows), m_idParam(idParam)
    {}

    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        const std::uint32_t value = BasePipe::getParam(context, param);
        const bool isChannel = param == m_idParam && source.read(*context.pipe) == channelPressure;
        return isChannel ? value & 0x0F : value;
    }

private:
    const ParamIndex m_idParam;
};

} // namespace

const IPipe &transpose()
{
    static constexpr TablePipe pipe(transposeParams);
    return pipe;
}

const IPipe &velocityAmp()
{
    static constexpr TablePipe pipe(velocityAmpParams);
    return pipe;
}

const IPipe &rescale()
{
    static constexpr ValueSourcePipe pipe(rescaleParams, 6);
    return pipe;
}

const IPipe &limiter()
{
    static constexpr ValueSourcePipe pipe(limiterParams, 4);
    return pipe;
}

} // namespace midilib::kinds

// clang-format off
pipe_t make_transpose_pipe(int semitones)
{
    return make_pipe(kind::transpose, {{1, semitones}});
}

pipe_t make_velocity_amp_pipe(std::uint16_t amplification)
{
    return make_pipe(kind::velocityAmp, {{1, amplification}});
}

pipe_t make_rescale_pipe()
{
    return make_pipe(kind::rescale, {{3, 127}, {5, 127}, {7, true}});
}

pipe_t make_limiter_pipe()
{
    return make_pipe(kind::limiter, {{3, 127}, {5, true}});
}
// clang-format on
