#include "engine/kinds/io_pipes.h"

#include "engine/kinds/kinds.h"

namespace {

pipe_t makePortPipe(int kind, port_t number)
{
    pipe_t pipe = make_pipe(kind, {});
    pipe[0] = number & 0x0F;
    return pipe;
}

} // namespace

namespace midilib::kinds {

namespace {

constexpr Rule fourBits = [](std::uint32_t value) { return value & 0x0F; };

constexpr ParamRow portParams[] = {
    {.param = 1, .field = {0, 0, 8}, .load = fourBits, .highest = 15}
};

} // namespace

const IPipe &input()
{
    static constexpr TablePipe pipe(portParams);
    return pipe;
}

const IPipe &output()
{
    static constexpr TablePipe pipe(portParams);
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_input_pipe(port_t port) { return makePortPipe(kind::input, port); }

pipe_t make_output_pipe(port_t port) { return makePortPipe(kind::output, port); }
