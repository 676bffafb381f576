/*
 * Describes the note repeater and the arpeggiator to the model: which parameters they have, and
 * how stored numbers turn into values for editing and display. Both kinds share one table and one
 * codec rule; the arpeggiator derives from the repeater and adds its own rows to it. The factories
 * at the end pass on only the context. The overrides read the pipe handed to each call, so their
 * answers follow the record as it is at that moment.
 */
#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/kinds/note_repeater_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

#include <cmath>

namespace {

// How late the off-beat comes: a byte that people see as 50 to 90 percent.
class SwingCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        // Rounds up because stored() rounds down. 51 percent is stored as 1 * 255 / 40 = 6, and 6
        // reads back as 50 + (240 + 254) / 255 = 51; plain division would read it back as 50.
        const int percent = 50 + (40 * static_cast<int>(stored) + 254) / 255;
        return QVariant::fromValue(IntegerValue(percent, 50, 90));
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        return QString("%1%").arg(50 + std::lround(40 * stored / 255.0));
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<IntegerValue> percent = editedAs<IntegerValue>(edited);
        if (!percent)
            return {};
        // Multiplies first so that integer division loses as little as possible: 50 gives 0, 70
        // gives 20 * 255 / 40 = 127 and 90 gives 255.
        return (percent->value - 50) * 255 / 40;
    }
};

constexpr DivisionCodec division(timeDivisionTicks);
constexpr RealCodec milliseconds = codecs::milliseconds(1, 12500);
constexpr SwingCodec swing;
constexpr PercentCodec accent(200, 99);
constexpr ChoiceCodec pattern(options::arpeggiatorPatterns);
constexpr SignedCodec octaves(-7, 7, -8);
constexpr IntegerCodec upTo16(1, 16);

// clang-format off
constexpr ParamSpec repeaterParams[] = {
    {repeater_param::timeDivision,     "Time Division",      "timeDivision",     division},
    {repeater_param::noteLength,       "Note Length",        "noteLength",       milliseconds},
    {repeater_param::quantizeNoteEnds, "Quantize Note Ends", "quantizeNoteEnds", codecs::yesNo},
    {repeater_param::swing,            "Swing",              "swing",            swing},
    {repeater_param::accent,           "Accent",             "accent",           accent},
};

constexpr ParamSpec arpeggiatorParams[] = {
    {repeater_param::type,            "Type",             "type",            pattern},
    {repeater_param::octaveRange,     "Octave Range",     "octaveRange",     octaves},
    {repeater_param::repetitions,     "Repetitions",      "repetitions",     upTo16},
    {repeater_param::retriggerOctave, "Retrigger Octave", "retriggerOctave", codecs::yesNo},
    {repeater_param::stepsPerOctave,  "Steps per Octave", "stepsPerOctave",  upTo16, 0, true},
};

constexpr ParamSpec unlistedArpeggiatorParams[] = {
    {repeater_param::retriggerRepetitions, "Retrigger Repetitions", "retriggerRepetitions", codecs::yesNo},
};
// clang-format on

class NoteRepeaterPipe : public BasePipe
{
public:
    explicit NoteRepeaterPipe(const IPipeContext &context) : BasePipe(context, repeaterParams) {}

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        // The quantize flag of the same pipe decides how the note length reads: as a time division
        // when set, in milliseconds otherwise. Nothing is converted here, so the same stored
        // number reads differently once the flag changes.
        return spec.param == repeater_param::noteLength &&
                       pipe_get_param(pipe, repeater_param::quantizeNoteEnds)
                   ? division
                   : spec.codec;
    }
};

class ArpeggiatorPipe final : public NoteRepeaterPipe
{
public:
    explicit ArpeggiatorPipe(const IPipeContext &context) : NoteRepeaterPipe(context)
    {
        // The base constructor has already been given the shared repeater rows, so these come on
        // top of them.
        addParams(arpeggiatorParams);
        setUnlistedParams(unlistedArpeggiatorParams);
    }

private:
    std::uint32_t storedValue(const pipe_t &pipe, ParamIndex param) const override
    {
        // This one parameter comes from a getter of the engine; the others take the ordinary path.
        return param == repeater_param::retriggerRepetitions
                   ? arpeggiator_get_retrigger_repetitions(pipe)
                   : BasePipe::storedValue(pipe, param);
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> noteRepeater(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<NoteRepeaterPipe>(context);
}

std::unique_ptr<IModelPipe> arpeggiator(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<ArpeggiatorPipe>(context);
}

} // namespace descriptors
