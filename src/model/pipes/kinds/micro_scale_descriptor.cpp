/*
 * Describes a pipe that plays in a microtonal scale: its tuning slot, bend depth, base note and
 * frequency, and channel flags. Three codecs translate the stored numbers, and the one for tunings
 * also asks the connected device for descriptions, so MicroScalePipe owns it and returns it from
 * codec() in place of the table's entry. A button without a stored value of its own computes the
 * base frequency from the base note. The channel flags are left to InvertablePipe.
 */
#include "engine/float_pack.h"
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

#include <cmath>

namespace {

// The device's tuning slots by their descriptions. A preset may use all 8 even while a device that
// has fewer is connected.
class TuningCodec final : public ParamCodec
{
public:
    // The device may be null when none is connected. It is not owned, so it has to outlive this
    // codec.
    explicit TuningCodec(const ILiveDeviceInfo *device) : m_device(device) {}

    QVariant editValue(std::uint32_t stored) const override
    {
        // Lists at least 8 slots: a missing device or one with 4 gives 8, one with 128 gives 128.
        const int count = std::max(m_device ? m_device->microtuningCount() : 0, 8);
        QStringList labels, tokens;
        for (int slot = 0; slot < count; ++slot) {
            labels << label(slot);
            // The tokens are made of the slot number alone, so they stay the same when a
            // description changes. Slots are stored from 0 but named from 1, so a stored 2 is
            // "slot3".
            tokens << QStringLiteral("slot%1").arg(slot + 1);
        }
        return QVariant::fromValue(ComboValue(labels, tokens, static_cast<int>(stored)));
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        return label(static_cast<int>(stored));
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<ComboValue> choice = editedAs<ComboValue>(edited);
        // Limits the choice to one byte. A negative index, which Qt's combo boxes use for no
        // selection, is refused.
        if (!choice || choice->value < 0 || choice->value > 255)
            return {};
        return choice->value;
    }

private:
    QString label(int slot) const
    {
        const Microtuning *const tuning = m_device ? m_device->microtuning(slot) : nullptr;
        // Covers a missing device, a slot without a tuning and an empty tuning alike. The
        // description is read only after the pointer has proved not to be null.
        const bool isEmpty = !tuning || tuning->isEmpty();
        return QString::number(slot + 1) + ": " + (isEmpty ? "None" : tuning->description);
    }

    const ILiveDeviceInfo *const m_device;
};

// The record has room for more semitones than can be edited, and 256 of them count as none.
class PitchBendDepthCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        // Only the low byte counts, so a stored 256 gives 0 and 258 gives 2. displayValue()
        // applies the same mask, which keeps the two in agreement.
        return semitones.editValue(stored & 0xFF);
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        const int depth = stored & 0xFF;
        return QStringLiteral("%1 semitone%2").arg(depth).arg(depth == 1 ? "" : "s");
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        return semitones.stored(edited);
    }

private:
    static constexpr IntegerCodec semitones{1, 63};
};

// Hz, stored as a single-precision number.
class FrequencyCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        constexpr float lowest = 0.1F, highest = 22000;
        const float frequency = unpack_float32(stored);
        // A record can hold anything, even what is no number and compares with none.
        const float shown = frequency >= lowest ? std::min(frequency, highest) : lowest;
        return QVariant::fromValue(RealValue(shown, 0.1, highest, 1, decimals));
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        // Shows the stored number without the limits of editValue(): a record with 30000 Hz
        // displays 30000.000000 while its editor offers 22000.
        return QString::number(unpack_float32(stored), 'f', decimals);
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<RealValue> real = editedAs<RealValue>(edited);
        if (!real)
            return {};
        // The editor works in double precision, so the value is rounded to the nearest float
        // before its bits are stored.
        return pack_float32(static_cast<float>(real->value));
    }

private:
    static constexpr int decimals = 6;
};

using namespace micro_scale_param;
constexpr ParamIndex autoFrequency = 31; // unknown to the engine: it sets the base frequency

constexpr PitchBendDepthCodec depth;
constexpr FrequencyCodec hertz;
constexpr ButtonCodec setButton{"Set"};

// clang-format off
constexpr ParamSpec specs[] = {
    {scale,               "Scale",                  "scale",               codecs::sevenBits, 0, true},
    {pitchBendDepth,      "Pitch Bend Depth",       "pitchBendDepth",      depth,             0, true},
    {baseNote,            "Base Note",              "baseNote",            codecs::note,      0, true},
    {baseFrequency,       "Base Frequency",         "baseFrequency",       hertz,             0, true},
    {autoFrequency,       "Auto Frequency",         "autoFrequency",       setButton,         IParam::NotMappable},
    {alwaysSendPitchBend, "Always Send Pitch Bend", "alwaysSendPitchBend", codecs::yesNo,     0, true},
    {firstChannel,        "Use Ch %1",              "useCh%1",             codecs::yesNo,     0, true, 16},
};
// clang-format on

class MicroScalePipe final : public InvertablePipe
{
public:
    // The tuning codec needs the device of the context, so unlike the other codecs it cannot be a
    // constant and is built for each pipe model.
    explicit MicroScalePipe(const IPipeContext &context)
        : InvertablePipe(context, specs, firstChannel, lastChannel), m_tunings(context.device())
    {}

private:
    const ParamCodec &codec(const pipe_t &, const ParamSpec &spec) const override
    {
        // Replaces the seven-bit codec that the table names for the scale. The table is constant
        // and cannot refer to a member.
        return spec.param == scale ? m_tunings : spec.codec;
    }

    QVariant getToolTip(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() == scale)
            return getDisplayValue(pipe, param);
        return InvertablePipe::getToolTip(pipe, param);
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        if (param.getParamIndex() != autoFrequency)
            return InvertablePipe::getParamUpdate(pipe, param, edited);
        // Reacts to the press of the button; the release gives an empty update.
        if (!editedBool(edited))
            return {};
        // MIDI note 69 is A4 at 440 Hz. The cast comes before the subtraction because the
        // parameter is unsigned and a note below 69 would wrap around.
        const int semitonesAboveA4 = static_cast<int>(pipe_get_param(pipe, baseNote)) - 69;
        // Equal temperament, with 12 semitones to a doubling. Note 60 is -9 semitones, which gives
        // about 261.63 Hz. The float divisor matters, as -9 / 12 in integers would be 0.
        const float frequency = 440 * std::exp2(semitonesAboveA4 / 12.0F);
        // The change goes to baseFrequency and not to the button's own index, which the engine
        // does not know. It happens once per press: a later change of the base note does not
        // adjust the frequency here.
        return {baseFrequency, pack_float32(frequency)};
    }

    // A member rather than a temporary, since codec() returns a reference to it.
    const TuningCodec m_tunings;
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> microScale(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<MicroScalePipe>(context);
}

} // namespace descriptors
