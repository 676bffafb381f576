#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"

namespace {

// A channel, or 0 to take that of the oldest note.
class SurplusCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override { return m_channel.editValue(stored); }
    QVariant displayValue(std::uint32_t stored) const override
    {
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

constexpr ParamSpec dispatcherParams[] = {
    {1,  "Use Ch %1",          "useCh%1",          codecs::yesNo, 0, false, 16},
    {17, "Algorithm",          "algorithm",        algorithms,    0, false, 1 },
    {18, "Surplus Ch",         "surplusCh",        surplus,       0, false, 1 },
    {19, "Chord Grace Period", "chordGracePeriod", gracePeriod,   0, false, 1 },
};

constexpr ParamSpec sustainParams[] = {
    {1, "Pedal On", "pedalOn", codecs::onOff},
    {2, "Mode",     "mode",    sustainModes },
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> dispatcher(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<InvertablePipe>(context, dispatcherParams, 1, 16);
}

std::unique_ptr<IModelPipe> sustain(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, sustainParams);
}

} // namespace descriptors
