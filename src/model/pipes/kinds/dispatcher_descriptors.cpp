/*
 * Describes the parameters of a dispatcher and of a sustain pipe, and creates their models.
 * Neither needs a class of its own: what is special about the dispatcher's surplus channel sits in
 * a codec, and the tables connect each parameter with its codec. The dispatcher also has a run of
 * channel flags, which it leaves to InvertablePipe.
 */
#include "engine/kind_params.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

// A channel, or 0 to take that of the oldest note.
class SurplusCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override { return m_channel.editValue(stored); }
    QVariant displayValue(std::uint32_t stored) const override
    {
        // The test is made on the decoded number and not on the raw stored one, so the text agrees
        // with what editValue() gives the editor. A decoded 0 reads "Reuse oldest", a 5 reads "5".
        const int channel = editValue(stored).value<IntegerValue>().value;
        return channel == 0 ? QStringLiteral("Reuse oldest") : QString::number(channel);
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        return m_channel.stored(edited);
    }

private:
    static constexpr IntegerCodec m_channel{0, 16, 1};
};

constexpr ChoiceCodec algorithms(options::dispatcherModes), sustainModes(options::sustainModes);
constexpr SurplusCodec surplus;
constexpr RealCodec gracePeriod = codecs::milliseconds(1, 20000);

// clang-format off
constexpr ParamSpec dispatcherParams[] = {
    {dispatcher_param::firstChannel,   "Use Ch %1",          "useCh%1",          codecs::yesNo, 0, false, 16},
    {dispatcher_param::algorithm,      "Algorithm",          "algorithm",        algorithms},
    {dispatcher_param::surplusChannel, "Surplus Ch",         "surplusCh",        surplus},
    {dispatcher_param::gracePeriod,    "Chord Grace Period", "chordGracePeriod", gracePeriod},
};

constexpr ParamSpec sustainParams[] = {
    {sustain_param::pedalOn, "Pedal On", "pedalOn", codecs::onOff},
    {sustain_param::mode,    "Mode",     "mode",    sustainModes},
};
// clang-format on

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> dispatcher(const pipe_t &, const IPipeContext &context)
{
    // The first row of the table stands for 16 flags, with %1 in its title and key for the number.
    // The two limits passed here have to enclose the same run of parameters.
    return std::make_unique<InvertablePipe>(
        context, dispatcherParams, dispatcher_param::firstChannel, dispatcher_param::lastChannel);
}

std::unique_ptr<IModelPipe> sustain(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, sustainParams);
}

} // namespace descriptors
