/*
 * Describes the pipes that deal with clock and tempo: the divider, the two delays and the clock
 * itself. The divider and the delay in clocks need nothing but a table. The delay in milliseconds
 * changes how its value is displayed. The clock has the most to add: it names its ports by letter,
 * reads them through the engine and turns its buttons into live updates.
 */
#include "engine/kind_params.h"
#include "engine/kinds/clock_pipe.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

constexpr IntegerCodec divisor{1, 65535}, clocks{-24, 32767}, beatsPerMeasure{1, 32};
// The editor step matches one stored step: 1 / 3.125 = 0.32 ms. Change both together, or the
// editor will offer values that cannot be stored exactly.
constexpr RealCodec milliseconds{
    {.steps = 3.125,
     .minimum = 0,
     .maximum = 1000,
     .editorStep = 0.32,
     .decimals = 2,
     .text = "%1 ms",
     .isRounded = true}
};
constexpr RealCodec tempo{
    {.steps = 32, .minimum = 0.1, .maximum = 300, .decimals = 1, .text = "%1"}
};
constexpr ChoiceCodec beatDuration{options::beatDurations};
constexpr ButtonCodec start{"Start"}, resume{"Continue"}, stop{"Stop"}, tap{"Tap..."}, faster{"+"},
    slower{"-"};

// clang-format off
constexpr ParamSpec tempoDividerSpecs[] = {{tempo_divider_param::divideBy, "Divide by", "divideBy", divisor}};
constexpr ParamSpec tempoDelaySpecs[]   = {{sync_delay_param::delayBy, "Delay by", "delayBy", clocks}};
constexpr ParamSpec syncShiftSpecs[]    = {{sync_delay_param::delayBy, "Delay by", "delayBy", milliseconds}};

constexpr ParamSpec clockSpecs[] = {
    {clock_param::bpm,             "BPM",              "BPM",             tempo,           0, true},
    {clock_param::started,         "Started",          "started",         codecs::yesNo,   0, true},
    {clock_param::manualStart,     "Manual Start",     "manualStart",     start},
    {clock_param::manualContinue,  "Manual Continue",  "manualContinue",  resume},
    {clock_param::manualStop,      "Manual Stop",      "manualStop",      stop},
    {clock_param::measureDuration, "Measure Duration", "measureDuration", beatsPerMeasure, 0, true},
    {clock_param::beatDuration,    "Beat Duration",    "beatDuration",    beatDuration,    0, true},
    {clock_param::tapTempo,        "Tap Tempo",        "tapTempo",        tap,             IParam::LiveOnly},
    {clock_param::nudgeUp,         "Nudge Up",         "nudgeUp",         faster,          IParam::LiveOnly},
    {clock_param::nudgeDown,       "Nudge Down",       "nudgeDown",       slower,          IParam::LiveOnly},
};

// Each row covers a run of ports, and the last number is its length. A row must start where the
// one before ends (0 + 4 = 4, 4 + 4 = 8), or the letters and the ports no longer agree.
constexpr ParamSpec clockPortSpecs[] = {
    {clock_param::firstPort,     "Use MIDI DIN %1", "useMIDIDIN%1", codecs::yesNo, 0, true, 4},
    {clock_param::firstPort + 4, "Use MIDI USB %1", "useMIDIUSB%1", codecs::yesNo, 0, true, 4},
    {clock_param::firstPort + 8, "Use Virtual %1",  "useVirtual%1", codecs::yesNo, 0, true, 8},
};
// clang-format on

QString withPortLetter(const char *text, const ParamSpec &spec, const IParam &param)
{
    // Counts letters from the start of the row, not from the first port: parameter firstPort + 5
    // is in the row that starts at firstPort + 4, so it becomes "Use MIDI USB B". Texts without
    // "%1" come back unchanged, which lets all rows of the clock go through here.
    return QString(text).replace("%1", QChar('A' + param.getParamIndex() - spec.param));
}

// A longer delay than the editor takes reads as the longest.
class SyncShiftMsPipe final : public BasePipe
{
public:
    explicit SyncShiftMsPipe(const IPipeContext &context) : BasePipe(context, syncShiftSpecs) {}

private:
    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        // Formats the edit value rather than the stored one, so display and editor agree on the
        // limit. Two decimals are always written: 32 becomes "32.00 ms".
        const auto delay = editedAs<RealValue>(getEditValue(pipe, param));
        return delay ? QStringLiteral("%1 ms").arg(delay->value, 0, 'f', 2)
                     : BasePipe::getDisplayValue(pipe, param);
    }
};

class BPMPipe final : public BasePipe
{
public:
    explicit BPMPipe(const IPipeContext &context) : BasePipe(context, clockSpecs)
    {
        // Port rows are kept apart from the main table, yet spec() has to find them too, since
        // getName() and getKey() rely on it for their letters.
        setUnlistedParams(clockPortSpecs);
    }

private:
    QString getName(const pipe_t &, const IParam &param) const override
    {
        const ParamSpec *const row = spec(param);
        // A parameter without a row gives a null pointer, so the name and the key both need a
        // fallback.
        return row ? withPortLetter(row->label, *row, param) : "Unknown";
    }

    QString getKey(const pipe_t &, const IParam &param) const override
    {
        const ParamSpec *const row = spec(param);
        return row ? withPortLetter(row->key, *row, param) : QString();
    }

    std::uint32_t storedValue(const pipe_t &pipe, ParamIndex param) const override
    {
        // Parameters before the first port come out negative and those after the last reach
        // portCount; both take the ordinary path.
        const int port = param - clock_param::firstPort;
        return port >= 0 && port < portCount ? clock_follows_port(pipe, port)
                                             : BasePipe::storedValue(pipe, param);
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        // Buttons are recognised by the type of their display value, so a new ButtonCodec row is
        // handled below without being listed here. Everything else is an ordinary edit.
        if (getDisplayValue(pipe, param).userType() != qMetaTypeId<ButtonValue>())
            return BasePipe::getParamUpdate(pipe, param, edited);

        // A nudge lasts while its button is held, so the release counts too.
        const ParamIndex index = param.getParamIndex();
        const bool isPressed = editedBool(edited);
        // For the other buttons the press alone counts: their release gives an empty update, so
        // one click does not act twice.
        if (!isPressed && index != clock_param::nudgeUp && index != clock_param::nudgeDown)
            return {};
        // For a nudge this is true on press and false on release.
        ParamUpdate update(index, isPressed);
        update.live = true;
        // Only tapping carries an action along: when it is run, it asks for the live tempo to be
        // kept.
        if (index == clock_param::tapTempo)
            update.action = [](IPipeModelActions &actions) {
                actions.keepLiveValue(clock_param::bpm);
            };
        return update;
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> tempoDivider(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, tempoDividerSpecs);
}

std::unique_ptr<IModelPipe> tempoDelay(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, tempoDelaySpecs);
}

std::unique_ptr<IModelPipe> clock(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BPMPipe>(context);
}

std::unique_ptr<IModelPipe> syncShift(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<SyncShiftMsPipe>(context);
}

} // namespace descriptors
