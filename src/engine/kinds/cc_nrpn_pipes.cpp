/*
 * Turns a 14-bit value kept for each channel into the controllers that select an RPN or NRPN and
 * then carry its data. There are two ways in through process: two chosen controllers change the
 * wanted value and may trigger sending, while passing data controllers are folded into the value
 * if the pipe's own parameter is selected. The latter depends on the current selection, which is
 * read from the state of the output port and corrected by selectors that have passed here but not
 * arrived yet. Changes from parameters and controls enter through the sendValue override that
 * CCSharedData calls.
 */
#include "engine/kinds/cc_shared_data.h"
#include "engine/kinds/kinds.h"
#include "engine/virtual_routing.h"

namespace midilib::kinds {
namespace {

enum DataController { DataMSB = 6, DataLSB = 38, Increment = 96, Decrement = 97 };

// Sends its value as that of an RPN or NRPN, which it selects first.
class CCNRPNPipe final : public CCSharedData
{
public:
    constexpr explicit CCNRPNPipe(bool isRpn) : m_isRpn(isRpn) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const int controller = event.data1();
        if (event.codeIndex() != code_index::controlChange)
            return context.send(event);
        if (controller == DataMSB || controller == DataLSB || controller == Increment ||
            controller == Decrement)
            return followData(context, event);
        // Noted before the event goes on, while the output still holds the selection that it
        // replaces. There is no return, as a selector may also be one of the two chosen
        // controllers.
        if (ParamSelection::isSelector(controller))
            followSelection(context, event);
        context.send(event);

        const pipe_t &pipe = *context.pipe;
        // If both numbers are equal, the controller counts as the upper one.
        if (controller == static_cast<int>(upperCC.read(pipe)))
            changeValue(context, event, Upper, takesUpperCC.read(pipe));
        else if (controller == static_cast<int>(lowerCC.read(pipe)))
            changeValue(context, event, Lower, takesLowerCC.read(pipe));
    }

private:
    // A controller whose data is not taken still triggers sending of the stored value. With Update
    // On at LSB and a value of 0, data 5 for the upper half just stores 640; data 3 for the lower
    // half then makes it 643 and sends it.
    void changeValue(const PipeContext &context, const midi_event_t &event, Part part,
                     bool takesData) const
    {
        const pipe_t &pipe = *context.pipe;
        Value &wanted = valueOf(context, event.channel()).wanted;
        if (takesData)
            wanted.set(Limits(pipe).clamp(withPart(wanted.number, part, event.data2())));
        if (!takesChannel(pipe, event) || !updatesOn(pipe, part))
            return;
        sendValue(context, event.channel(), hasLikeBehind(context));
        context.recordChanged();
    }

    // Somebody else may change the same RPN or NRPN.
    void followData(const PipeContext &context, const midi_event_t &event) const
    {
        const pipe_t &pipe = *context.pipe;
        if (!isSelected(pipe, selectionFor(context, event.channel())))
            return context.send(event);

        const Limits limits(pipe);
        auto &[wanted, sent] = valueOf(context, event.channel());
        const int step = limits.resolution == Upper ? 128 : 1;
        // Counts from what was last sent, as that is what the receiver holds, not from a wanted
        // value that still waits.
        int value = sent.number;
        midi_event_t limited = event;
        switch (event.data1()) {
        case DataMSB:
            // With a maximum of 8191 and a value of 0, data 100 gives 12800, which is clamped to
            // 8191 and goes on as 63.
            value = limits.clamp(withPart(value, Upper, event.data2()));
            limited = event.withData2(readPart(value, Upper));
            break;
        case DataLSB:
            value = limits.clamp(withPart(value, Lower, event.data2()));
            limited = event.withData2(readPart(value, Lower));
            break;
        case Increment:
            value = limits.clamp(value + step);
            break;
        case Decrement:
            // Stays put rather than fall below 0: in steps of 128, a value of 100 is still 100
            // before the clamp.
            value = limits.clamp(value < step ? value : value - step);
            break;
        }
        // Both are set, so that a later change builds on the foreign value and is compared with
        // it.
        wanted.set(value);
        sent.set(value);
        context.send(pipe.isActive() && takesChannel(pipe, event) ? limited : event);
    }

    static ParamSelection selectionAtOutput(const PipeContext &context, int channel)
    {
        const pipe_id_t output = outputOfChain(*context.pipes, context.id);
        // Without an output the selection is empty, and isSelected refuses an empty one.
        if (output == 0)
            return {};
        return context.host->outputPortState(pipe_get_port(context.pipes->pipe(output)), channel);
    }

    // Events that come together all pass this pipe before the first of them gets to the output.
    static ParamSelection selectionFor(const PipeContext &context, int channel)
    {
        const auto &state = context.stateAs<CCValueState>();
        const ParamSelection atOutput = selectionAtOutput(context, channel);
        // The selectors for MSB and LSB usually come as a pair. When the second is handled, the
        // output still equals replaced, so it adds to selected and not to the old selection. Once
        // the output changes, its own state counts again. One channel is tracked at a time.
        const bool isOnItsWay = channel == state.selectedChannel && atOutput == state.replaced;
        return isOnItsWay ? state.selected : atOutput;
    }
    static void followSelection(const PipeContext &context, const midi_event_t &event)
    {
        auto &state = context.stateAs<CCValueState>();
        // Has to come before replaced and selectedChannel are overwritten, as selectionFor reads
        // both.
        state.selected = selectionFor(context, event.channel());
        state.selected.select(event.data1(), event.data2());
        state.replaced = selectionAtOutput(context, event.channel());
        state.selectedChannel = event.channel();
    }

    const ParamSelection::Number &numberIn(const ParamSelection &selection) const
    {
        return m_isRpn ? selection.rpn : selection.nrpn;
    }
    bool isSelected(const pipe_t &pipe, const ParamSelection &selection) const
    {
        const ParamSelection::Number &number = numberIn(selection);
        // A default Number is refused, whatever numbers the record holds.
        return selection.isRpn == m_isRpn && number != ParamSelection::Number() &&
               number.msb == paramMSB.read(pipe) && number.lsb == paramLSB.read(pipe);
    }

    // A CC RPN or CC NRPN pipe further on may answer the same event, and select its own parameter
    // before the data of this pipe arrives.
    static bool hasLikeBehind(const PipeContext &context)
    {
        // Starts at the next pipe, so this one does not count itself.
        for (const pipe_id_t id : context.pipes->chain(context.pipe->next())) {
            const int kind = context.pipes->pipe(id).kind();
            if (kind == kind::ccRpn || kind == kind::ccNrpn)
                return true;
        }
        return false;
    }

    void sendValue(const PipeContext &context, int channel) const override
    {
        sendValue(context, channel, false);
    }

    // The order matters: selectors, upper data, lower data, then the end if it is wanted. Data
    // controllers carry no parameter number, so a receiver applies them to what was selected last.
    void sendValue(const PipeContext &context, int channel, bool mustSelect) const
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<CCValueState>();
        if (!pipe.isActive() || state.isHeldBack)
            return;
        const auto send = [&](int controller, int data) {
            context.send(midi_event_t::controlChange(channel, controller, data));
        };
        const int selectMSB = m_isRpn ? 101 : 99, selectLSB = m_isRpn ? 100 : 98;
        const ParamSelection selection = selectionAtOutput(context, channel);
        const ParamSelection::Number &number = numberIn(selection);
        // If the output holds the same type with 1 and 8 and the pipe wants 1 and 10, the LSB
        // selector is enough. A change between RPN and NRPN needs both.
        const bool selectsBoth =
            mustSelect || alwaysSelects.read(pipe) || selection.isRpn != m_isRpn;
        if (selectsBoth || number.msb != paramMSB.read(pipe))
            send(selectMSB, paramMSB.read(pipe));
        if (selectsBoth || number.lsb != paramLSB.read(pipe))
            send(selectLSB, paramLSB.read(pipe));
        // With both equal, selectionFor answers with what the output holds, so a selection noted
        // from earlier events no longer counts.
        state.selected = state.replaced;

        auto &[wanted, sent] = state.channels[channel];
        const int value = Limits(pipe).toSend(wanted);
        // An unknown sent value counts as changed in all bits. From 643 to 645 the differing bits
        // are 6, all in the lower half, so one data controller with 5 is enough; an equal value
        // needs none.
        const int changed = alwaysSendsBoth.read(pipe) ? bitsOf[Whole] : sent.changedBits(value);
        if (changed & bitsOf[Upper])
            send(DataMSB, readPart(value, Upper));
        if (changed & bitsOf[Lower])
            send(DataLSB, readPart(value, Lower));
        sent.set(value);

        // 127 in both selectors is the null parameter of MIDI, which keeps later data controllers
        // from changing this one.
        if (alwaysEnds.read(pipe)) {
            send(selectMSB, 127);
            send(selectLSB, 127);
        }
    }

    const bool m_isRpn;
};

} // namespace

const IPipe &ccRpn()
{
    // One object serves all pipes of the kind: it holds no more than m_isRpn, while settings come
    // from the record and values from the context.
    static constexpr CCNRPNPipe pipe(true);
    return pipe;
}

const IPipe &ccNrpn()
{
    static constexpr CCNRPNPipe pipe(false);
    return pipe;
}

} // namespace midilib::kinds
