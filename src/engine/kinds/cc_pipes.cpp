/*
 * Limits a controller, or a pair of MSB and LSB, on its way through, and builds the records of CC,
 * CC RPN and CC NRPN pipes. An active CCPipe takes a matching event out of the stream, merges it
 * into the 14-bit value of its channel, clamps that and sends the result instead. Parameters reach
 * the same sendValue through CCSharedData.
 */
#include "engine/kinds/cc_pipes.h"

#include "engine/kinds/cc_shared_data.h"
#include "engine/kinds/kinds.h"

using Settings = cc_value_settings_t;

namespace midilib::kinds {
namespace {

// Sends its value as one controller, or as two.
class CCPipe final : public CCSharedData
{
public:
    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        const auto part = partIn(event, pipe);
        if (!part || !pipe.isActive())
            return context.send(event);

        auto &[wanted, sent] = valueOf(context, event.channel());
        // The event carries one half, so the other comes from the sent value: 643 with data 7 for
        // the upper half gives 899.
        const int value = withPart(sent.number, *part, event.data2());
        if (!takesChannel(pipe, event)) {
            // The event still changes what the receiver holds, and later comparisons need that.
            sent.set(value);
            return context.send(event);
        }
        wanted.set(Limits(pipe).clamp(value));
        // Set before sendValue, which falls back on it if no bits change.
        context.stateAs<CCValueState>().wasUpperPart = *part == Upper;
        sendValue(context, event.channel());
        context.recordChanged();
    }

private:
    static std::optional<Part> partIn(const midi_event_t &event, const pipe_t &pipe)
    {
        const Limits limits(pipe);
        if (event.codeIndex() != code_index::controlChange)
            return {};
        // Tested first, so it wins if both numbers are equal. A half that the resolution leaves
        // out passes like a foreign controller.
        if (event.data1() == paramMSB.read(pipe) && limits.include(Upper))
            return Upper;
        if (event.data1() == paramLSB.read(pipe) && limits.include(Lower))
            return Lower;
        return {};
    }

    void sendValue(const PipeContext &context, int channel) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (!pipe.isActive())
            return;
        const Limits limits(pipe);
        auto &[wanted, sent] = valueOf(context, channel);
        const int value = limits.toSend(wanted);
        // The clamp can change the other half too: after 643, a value of 899 limited to 800 sends
        // 6 and 32.
        int changed = sent.changedBits(value) & bitsOf[limits.resolution];
        if (changed == 0) { // it answers all the same
            const bool wasUpperPart = context.stateAs<CCValueState>().wasUpperPart;
            // Without this, a repeated value would vanish, since process has not passed on the
            // event itself.
            changed = limits.resolution == Whole ? bitsOf[wasUpperPart ? Upper : Lower]
                                                 : bitsOf[limits.resolution];
        }
        if (changed & bitsOf[Upper])
            context.send(midi_event_t::controlChange(channel, paramMSB.read(pipe), value >> 7));
        if (changed & bitsOf[Lower])
            context.send(midi_event_t::controlChange(channel, paramLSB.read(pipe), value & 0x7F));
        sent.set(value);
    }
};

} // namespace

const IPipe &cc() { return instance<CCPipe>; }

} // namespace midilib::kinds

std::uint16_t cc_get_catalog_id(const pipe_t &pipe)
{
    // The number lies in spare bits: 220 in byte 9, 1 at the top of byte 0 and 2 at the top of
    // byte 7 make 220 + 256 + 1024 = 1500.
    return static_cast<std::uint16_t>(pipe[9] | pipe[0] >> 7 << 8 | pipe[7] >> 6 << 9);
}

void cc_set_catalog_id(pipe_t &pipe, std::uint16_t product)
{
    constexpr Field bits0To7{9, 0, 8}, bit8{0, 7, 1}, bits9And10{7, 6, 2};
    // There is room for 11 bits; a larger number leaves the record as it was.
    if (product > 2047)
        return;
    bits0To7.write(pipe, product);
    bit8.write(pipe, product >> 8);
    bits9And10.write(pipe, product >> 9);
}

pipe_t make_cc_pipe(bool modifier)
{
    pipe_t pipe{
        {1, 0, 0, 33, 0, 0, 0, 0, 0, 0, kind::cc}
    };
    // 16256 is 127 steps of 128, the highest value that the 7 upper bits reach.
    cc_set_value_settings(pipe, {0, 16256, Settings::SevenBitMSB, Settings::MSBAndLSB});
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}

pipe_t make_cc_nrpn_pipe(bool nrpn, bool modifier)
{
    const std::uint8_t kind = nrpn ? kind::ccNrpn : kind::ccRpn;
    // Controllers 3 and 35 change the two halves; the top bit of each byte turns on the use of
    // their data.
    pipe_t pipe{
        {0, 0x83, 0xA3, 0, 0, 0, 0, 0, 0, 0, kind}
    };
    cc_set_value_settings(pipe, {0, 16383, Settings::FourteenBit, Settings::MSBAndLSB});
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}
