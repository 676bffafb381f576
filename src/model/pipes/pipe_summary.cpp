/*
 * Builds the short text that describes a pipe's present settings. pipeSummary chooses by kind:
 * those that need logic of their own have a function, and the others are looked up in a table of
 * wordings whose placeholders are filled with display values. Some functions read the record
 * directly, others make a descriptor to get names or values as they are shown. pipeLabel puts the
 * kind's name in front, except for pipes with a port.
 */
#include "model/pipes/pipe_summary.h"

#include "engine/kind_params.h"
#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"
#include "model/pipes/value_texts.h"

#include <algorithm>
#include <numeric>

namespace {

// Each {} stands for the next of `params`, as the properties pane shows it.
struct Wording {
    // Looked up by pipeSummary, which takes the first entry that matches.
    int kind;
    const char *text;
    // Nine places, as many as the controller table needs. Shorter lists leave the rest at zero,
    // which is not read because the number of placeholders decides how many are used.
    std::array<ParamIndex, 9> params;
    // At -1 there is no flag and `text` holds in every state.
    ParamIndex flag = -1; // a parameter that calls for the other text while it is on
    const char *textWhileOn = nullptr;
};

constexpr Wording remapping(int kind)
{
    using namespace remap_param;
    // The order of the parameters follows the placeholders: incoming range first, then outgoing.
    return {
        kind, "{}-{}\n→ {}-{}", {inLow, inHigh, outLow, outHigh}
    };
}

constexpr Wording ccTable()
{
    Wording wording{
        kind::ccBank, "Ch. {}\n{}, {}, {}, {}, {}, {}, {}, {}", {cc_bank_param::channel}};
    // Fills places 1 to 8 with consecutive numbers after the channel in place 0, so the
    // controllers' parameters have to follow one another without a gap.
    std::iota(wording.params.begin() + 1, wording.params.end(), +cc_bank_param::firstController);
    return wording;
}

// clang-format off
constexpr Wording wordings[] = {
    remapping(kind::channelRemap),
    remapping(kind::ccRemap),
    ccTable(),
    {kind::transpose,    "{}",        {transpose_param::semitones}},
    {kind::velocityAmp,  "{}",        {velocity_amp_param::amplification}},
    {kind::tempoDivider, "1 / {}",    {tempo_divider_param::divideBy}},
    {kind::tempoDelay,   "{} clocks", {sync_delay_param::delayBy}},
    {kind::syncShift,    "{}",        {sync_delay_param::delayBy}},
    {kind::sustain,      "{}",        {sustain_param::mode}},
    {kind::noteRepeater, "{}",        {repeater_param::timeDivision}},
    {kind::arpeggiator,  "{}\n{}",    {repeater_param::type, repeater_param::timeDivision}},
    {kind::noteLength,   "{}",        {note_length_param::length}},
    {kind::chance,       "{}",        {chance_param::chance}, chance_param::useVelocity, "Velocity"},
    {kind::clock, "{} BPM\nStopped", {clock_param::bpm}, clock_param::started, "{} BPM"},
    {kind::delay, "{}\n× {}",
     {delay_param::delayTime, delay_param::repetitions}, delay_param::infinite, "{}\n× ∞"},
    {kind::limiter, "{}\n{}-{}",
     {limiter_param::source, limiter_param::minimum, limiter_param::maximum}},
    {kind::randomizer, "{}\n{} / {}",
     {randomizer_param::target, randomizer_param::negative, randomizer_param::positive}},
    {kind::rescale, "{}\n{}-{}\n→ {}-{}",
     {rescale_param::source, rescale_param::inLow, rescale_param::inHigh, rescale_param::outLow,
      rescale_param::outHigh}},
};
// clang-format on

// A card has a line for each type of message, and these would take two.
QString shortened(QString text)
{
    constexpr const char *shorter[][2] = {
        {"Note Velocity",     "Velocity"  },
        {"Control Change",    "CC"        },
        {"Program Change",    "Program"   },
        {"Poly Aftertouch",   "Aftertouch"},
        {"Channel Pressure",  "Pressure"  },
        {"Song Pos. Pointer", "Song Pos." },
        {"Note On & Off",     "Notes"     },
    };
    // The replacements run in table order over text that earlier ones have already changed, so a
    // new short name must not contain a long name from further down.
    for (const auto &[name, shortName] : shorter)
        text.replace(name, shortName);
    return text;
}

QString worded(const Wording &wording, const pipe_t &pipe, const IPipeContext &context)
{
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    // The test for -1 comes first so that the record is not asked for a parameter that does not
    // exist.
    const bool isOn = wording.flag != -1 && pipe_get_param(pipe, wording.flag);
    const QString text = QString::fromUtf8(isOn ? wording.textWhileOn : wording.text);

    // Splitting gives one piece more than there are placeholders: "{}\n× {}" becomes "", "\n× "
    // and "". Piece i therefore follows the value of params[i - 1]. With the flag on, "{}\n× ∞"
    // has a single placeholder and the second parameter goes unused.
    const QStringList pieces = text.split("{}");
    QString filled = pieces.first();
    for (int i = 1; i < pieces.size(); ++i) {
        // The result is used directly, so a wording may name only parameters that the kind's
        // descriptor lists.
        const IParam *const param = descriptor->findParam(wording.params[i - 1]);
        filled += param->getDisplayValue(pipe).toString() + pieces[i];
    }
    return shortened(filled);
}

// A dash between notes would meet the minus of the lowest octave: "C-1-B3".
QString noteRange(int low, int high)
{
    constexpr int highest = 127;
    // Tested before the open ends, so that 0 to 0 reads as one note and not as "up to" it. After
    // that, 0 to 127 gives "all notes", 0 to 60 "up to" note 60, and 60 to 127 "from" note 60.
    if (low == high)
        return fullNoteText(low);
    if (low == 0)
        return high == highest ? "all notes" : "up to " + fullNoteText(high);
    return high == highest ? "from " + fullNoteText(low)
                           : fullNoteText(low) + " to " + fullNoteText(high);
}

QString remappedNotes(const pipe_t &pipe)
{
    using namespace remap_param;
    const auto note = [&pipe](ParamIndex param) {
        // Larger stored numbers count as the highest note: 200 becomes 127, so noteRange treats
        // the range as open at the top.
        return std::min(pipe_get_param(pipe, param), 127u);
    };
    return QString::fromUtf8("%1\n→ %2")
        .arg(noteRange(note(inLow), note(inHigh)), noteRange(note(outLow), note(outHigh)));
}

QString filteredRanges(const pipe_t &pipe, const IPipeContext &context)
{
    using namespace range_filter_param;
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    const RangeValue list =
        *editedAs<RangeValue>(descriptor->findParam(ranges)->getEditValue(pipe));
    const bool isDropping = pipe_get_param(pipe, dropInRange);
    // An empty list matches nothing: dropping what matches then has no effect, while passing only
    // what matches lets nothing through.
    if (list.items.empty())
        return isDropping ? "Off" : "Drop all";
    if (!list.showNotes)
        return (isDropping ? "Drop " : "Pass ") + rangeListText(list.items, false);
    QStringList notes;
    for (const auto [low, high] : list.items)
        notes << noteRange(low, high);
    // A single range gets a line of its own below the verb; several follow it on the same line,
    // separated by commas.
    return (isDropping ? "Drop" : "Pass") + QString(notes.size() == 1 ? '\n' : ' ') +
           notes.join(", ");
}

// The key has its letter also where notes are numbers, and keeps apart from "7 White Keys".
QString keyAndScale(const pipe_t &pipe)
{
    NoteValue key;
    key.value = static_cast<int>(pipe_get_param(pipe, note_table_param::base));
    key.displayType = NoteValue::PitchClass;
    key.displayStyle = NoteValue::MiddleC4;
    const QString scale = scaleName(pipe);
    // A scale name that begins with a digit gets a colon, as in "C: 7 White Keys", others a space,
    // as in "C Minor". The name must not be empty, since its first character is read.
    return noteValueText(key) + (scale.front().isDigit() ? ": " : " ") + scale;
}

// The channels that are switched on, in a kind that has a parameter for each from `first` on.
std::vector<RangeValue::Range> channels(const pipe_t &pipe, ParamIndex first)
{
    std::uint16_t set = 0;
    // Bit n stands for parameter first + n, so the first and third switched on give the mask 5.
    // The parameters must hold 0 or 1, as they are shifted unmasked: a 2 in the first would set
    // the bit of the second.
    for (int channel = 0; channel < 16; ++channel)
        set |= pipe_get_param(pipe, first + channel) << channel;
    return maskToRangeList(set);
}

QString droppedChannels(const pipe_t &pipe)
{
    const auto dropped = channels(pipe, channel_filter_param::firstChannel);
    return dropped.empty() ? "Off" : "Drop " + rangeListText(dropped, false);
}

QString droppedTypes(const pipe_t &pipe, const IPipeContext &context)
{
    // Three types are still listed by name; four become "Drop 4 types".
    constexpr int mostNamed = 3;
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    QStringList types;
    for (const IParam &param : descriptor->getParams()) {
        // Bypass is in the descriptor's list but is no message type; without this test a bypassed
        // filter would count one type too many.
        if (param.getParamIndex() != bypassParam && pipe_get_param(pipe, param.getParamIndex()))
            types << param.getName(pipe);
    }
    if (types.isEmpty())
        return "Off";
    return "Drop " +
           (types.size() > mostNamed ? QString("%1 types").arg(types.size()) : types.join(", "));
}

QString intervals(const pipe_t &pipe)
{
    QStringList texts;
    for (ParamIndex param = harmonizer_param::firstInterval;
         param <= harmonizer_param::lastInterval; ++param) {
        // The record gives unsigned numbers, so the cast brings back the sign: 4294967284 becomes
        // -12. An interval of 0 is left out. Negative numbers carry their own minus, so only
        // positive ones get a sign here: "+7, -12".
        if (const int interval = static_cast<int>(pipe_get_param(pipe, param)))
            texts << (interval > 0 ? "+" : "") + QString::number(interval);
    }
    return texts.isEmpty() ? "None" : texts.join(", ");
}

QString oscillation(const pipe_t &pipe)
{
    using namespace lfo_param;
    // One parameter with two meanings: a time division while synced to the tempo, otherwise a
    // frequency in steps of 1/1024 Hz. A stored 1536 reads "1.5 Hz", and 100 reads "0.0977 Hz"
    // with three significant digits.
    const std::uint32_t speed = pipe_get_param(pipe, rate);
    return QString("CC %1\n%2\n%3")
        .arg(QString::number(pipe_get_param(pipe, cc)),
             optionLabel(options::lfoWaveforms, pipe_get_param(pipe, waveform)),
             pipe_get_param(pipe, syncToBPM) ? timeDivisionLabel(speed)
                                             : QString::number(speed / 1024.0, 'g', 3) + " Hz");
}

QString transformation(const pipe_t &pipe)
{
    using namespace transform_param;
    // In this mode no message comes out, so the output type is replaced by "Drop" whatever is
    // stored for it.
    constexpr unsigned drops = 3;
    const auto type = [&pipe](ParamIndex param) {
        return shortened(optionLabel(options::messageTypes, pipe_get_param(pipe, param)));
    };
    return QString::fromUtf8("%1\n→ %2")
        .arg(type(inputType), pipe_get_param(pipe, mode) == drops ? "Drop" : type(outputType));
}

// "Velocity (Note #)" takes two lines, and one percent sign serves all three bands.
QString equalization(const pipe_t &pipe, const IPipeContext &context)
{
    using namespace equalizer_param;
    // The replacements work on the finished text. "50%/100%/80%" becomes "50/100/80%", because the
    // last percent sign has no slash after it and stays.
    return worded(
               {
                   pipe.kind(), "{}\n{}/{}/{}", {source, low, medium, high}
    },
               pipe, context)
        .replace(" (", "\n(")
        .replace("%/", "/");
}

// What the catalog calls the parameter that the pipe controls, else its number.
QString controlled(const pipe_t &pipe, const IParameterCatalog *parameters)
{
    // The catalog may be null, and an empty name from it also falls back to the number.
    const QString name = parameters ? parameters->parameterNameForPipe(pipe) : QString();
    if (!name.isEmpty())
        return name;

    const std::uint32_t upper = pipe_get_param(pipe, cc_param::msb),
                        lower = pipe_get_param(pipe, cc_param::lsb);
    // Both halves of the number count here, 7 bits each: an upper half of 1 and a lower half of 10
    // give 138.
    if (pipe.kind() != kind::cc)
        return QString(pipe.kind() == kind::ccRpn ? "RPN %1" : "NRPN %1").arg(upper * 128 + lower);
    // With controllers 7 and 39 stored, a pipe that sends just the lower half reads "CC 39"; at
    // the other resolutions it reads "CC 7".
    const bool sendsLower =
        cc_get_value_settings(pipe).resolution == cc_value_settings_t::SevenBitLSB;
    return QString("CC %1").arg(sendsLower ? lower : upper);
}

} // namespace

QString pipeSummary(const pipe_t &pipe, const IPipeContext &context)
{
    switch (pipe.kind()) {
    case kind::input:
        return portDisplayName(context.names(), pipe_get_port(pipe), PortDir::Input);
    case kind::output:
        return portDisplayName(context.names(), pipe_get_port(pipe), PortDir::Output);
    case kind::filterType:
        return droppedTypes(pipe, context);
    case kind::filterRangeNotes:
    case kind::filterRangeCC:
    case kind::filterRangeChannels:
        return filteredRanges(pipe, context);
    case kind::noteRemap:
        return remappedNotes(pipe);
    case kind::scaleRemap:
    case kind::noteTable:
        return findPipeKind(pipe) ? keyAndScale(pipe) : QString();
    case kind::harmonizer:
        return intervals(pipe);
    case kind::microScale:
        // Slots are stored from 0 and shown from 1.
        return QString("Slot %1").arg(pipe_get_param(pipe, micro_scale_param::scale) + 1);
    case kind::lfoSource:
    case kind::lfoModifier:
        return oscillation(pipe);
    case kind::filterChannel:
        return droppedChannels(pipe);
    case kind::transform:
        return transformation(pipe);
    case kind::dispatcher:
        return optionLabel(options::dispatcherModes,
                           pipe_get_param(pipe, dispatcher_param::algorithm)) +
               "\nCh. " + rangeListText(channels(pipe, dispatcher_param::firstChannel), false);
    case kind::equalizer:
        return equalization(pipe, context);
    case kind::cc:
    case kind::ccRpn:
    case kind::ccNrpn:
        return controlled(pipe, context.catalog());
    default:
        // A kind without a wording has an empty summary. A wording for a kind that has its own
        // case above would not be reached.
        const auto wording = std::ranges::find(wordings, pipe.kind(), &Wording::kind);
        return wording == std::end(wordings) ? QString() : worded(*wording, pipe, context);
    }
}

QString pipeLabel(const pipe_t &pipe, const IPipeContext &context)
{
    const QString summary = pipeSummary(pipe, context);
    // For a pipe with a port the summary, the port's name, is label enough.
    if (pipe_has_port(pipe))
        return summary;
    // The line break is added even before an empty summary.
    return getPipeDisplayName(pipe) + '\n' + summary;
}
