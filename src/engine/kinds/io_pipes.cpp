/*
 * Connects a chain of pipes to the ports. The input pipe lets in the events of its port, and the
 * output pipe marks what reaches it with its own port, keeping the notes that it began as state.
 * Before a change of port or the start of a bypass, setParam ends what sounds, while the pipe
 * still names the old port; the value is stored after that.
 */
#include "engine/kinds/io_pipes.h"

#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

constexpr std::uint32_t lastPort = portCount - 1;

constexpr ParamRow portParams[] = {
    {io_param::port, {0, 0, 8}, same, choiceOf<portCount>, 1, fourBits, 0, lastPort}
};

// Will the pipe no longer serve its port?
bool leavesPort(const pipe_t &pipe, ParamIndex param, std::uint32_t value)
{
    // Compares with the pipe as it still is, so it has to run before the value is stored. A port
    // above the last one does not count as a change.
    if (param == bypassParam)
        return value != 0 && !pipe_is_bypassed(pipe);
    return param == io_param::port && value <= lastPort && value != pipe_get_port(pipe);
}

// Takes the events of its port into the chain.
class InputPipe final : public BasePipe
{
public:
    constexpr InputPipe() : BasePipe(portParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        // After the change the Note Offs from the old port no longer come in.
        if (context.isLive() && leavesPort(*context.pipe, param, value))
            context.releaseAllChannels();
        BasePipe::setParam(context, param, value);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (context.pipe->isActive() && event.cable() == pipe_get_port(*context.pipe))
            context.send(event);
    }
};

// Sends what reaches the end of the chain to its port, and ends the notes that it began there.
class OutputPipe final : public BasePipe
{
public:
    constexpr OutputPipe() : BasePipe(portParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        if (context.isLive() && leavesPort(*context.pipe, param, value))
            endNotes(context, allChannels);
        BasePipe::setParam(context, param, value);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        auto &notes = context.stateAs<HeldNotes>();
        // endNotes needs the notes of the released channels, so they are cleared after it. The
        // event itself goes no further.
        if (const ChannelSet channels = midi_packet_get_released_channels(event)) {
            if (context.pipe->isActive())
                endNotes(context, channels);
            notes.clearChannels(channels);
            return;
        }
        notes.track(event);
        context.send(event.withCable(pipe_get_port(*context.pipe)));
    }

private:
    static void endNotes(const PipeContext &context, ChannelSet channels)
    {
        for (const auto &[note, channel] : context.stateAs<HeldNotes>()) {
            if (channels >> channel & 1)
                context.send(
                    midi_event_t::noteOff(channel, note).withCable(pipe_get_port(*context.pipe)));
        }
    }
};

} // namespace

const IPipe &input() { return instance<InputPipe>; }
const IPipe &output() { return instance<OutputPipe>; }

} // namespace midilib::kinds

// clang-format off
pipe_t make_input_pipe(port_t port) { return make_pipe(kind::input, {{io_param::port, port & 0x0F}}); }
// The mask keeps four bits, so port 16 becomes 0.
pipe_t make_output_pipe(port_t port) { return make_pipe(kind::output, {{io_param::port, port & 0x0F}}); }
// clang-format on
