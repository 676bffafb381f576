/*
 * Turns the parameters of a pipe into the short text that stands for it in the grid. pipeSummary
 * picks the way by the pipe's kind: where plain text with values filled in is enough, it finds a
 * row in the wordings table and hands it to worded, and the other kinds have a function or an
 * expression of their own. Labels and names come from the context that the caller passes in.
 * pipeLabel builds on the summary and puts the pipe's name above it. Nothing is kept between
 * calls, so the text follows the parameters as they are.
 */
#include "views/grid/pipe_summary.h"

#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"
#include "model/pipes/value_texts.h"

#include <algorithm>

namespace {

// {n} stands for parameter n as the properties pane shows it.
struct Wording {
    int kind;
    const char *text;
    // With -1 the text never changes. A row that names a flag needs textWhileOn as well, or its
    // summary is empty while the flag is on.
    ParamIndex flag = -1; // a parameter that calls for the other text while it is on
    const char *textWhileOn = nullptr;
};

// clang-format off
constexpr Wording wordings[] = {
    {kind::noteRemap,           "{1}-{2}\n→ {3}-{4}"},
    {kind::transpose,           "{1}"},
    {kind::velocityAmp,         "{1}"},
    {kind::channelRemap,        "{1}-{2}\n→ {3}-{4}"},
    {kind::tempoDivider,        "1 / {1}"},
    {kind::tempoDelay,          "{1} clocks"},
    {kind::scaleRemap,          "{16} {20}"},
    {kind::clock,               "{1} BPM\nStopped", 2, "{1} BPM"},
    {kind::sustain,             "{2}"},
    {kind::ccRemap,             "{1}-{2}\n→ {3}-{4}"},
    {kind::limiter,             "{1}\n{2}-{3}"},
    {kind::chance,              "{2}", 6, "Velocity"},
    {kind::randomizer,          "{1}\n{3} / {2}"},
    {kind::rescale,             "{1}\n{2}-{3}\n→ {4}-{5}"},
    {kind::filterRangeNotes,    "Pass {2}", 1, "Drop {2}"},
    {kind::filterRangeCC,       "Pass {2}", 1, "Drop {2}"},
    {kind::filterRangeChannels, "Pass {2}", 1, "Drop {2}"},
    {kind::noteRepeater,        "{1}"},
    {kind::arpeggiator,         "{6}\n{1}"},
    {kind::delay,               "{1}\n× {3}", 6, "{1}\n× ∞"},
    {kind::noteLength,          "{1}"},
    {kind::syncShift,           "{1}"},
    {kind::ccBank,              "Ch. {17}\n{1}, {2}, {3}, {4}, {5}, {6}, {7}, {8}"},
    {kind::noteTable,           "{16} {20}"},
};
// clang-format on

QString worded(const Wording &wording, const pipe_t &pipe, const IPipeNameProvider &names)
{
    // Declared before the descriptor, so that it is destroyed after the object that was made with
    // it.
    const DetachedPipeContext context(names);
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    // The test for -1 comes first and keeps a wording without a flag from asking for parameter -1.
    const bool isOn = wording.flag != -1 && pipe_get_param(pipe, wording.flag);
    const QString text = QString::fromUtf8(isOn ? wording.textWhileOn : wording.text);

    // Splitting at the opening brace leaves plain text in the first piece, and a number, a closing
    // brace and plain text in each later one. "{1}-{2}" gives "", "1}-" and "2}", so the loop adds
    // value 1 and a dash, then value 2.
    const QStringList pieces = text.split('{');
    QString filled = pieces.first();
    for (int i = 1; i < pieces.size(); ++i) {
        const int end = pieces[i].indexOf('}');
        // A number in a wording must belong to a parameter of that kind, because the result is
        // used without a test for null.
        const IParam *const param = descriptor->findParam(pieces[i].leftRef(end).toInt());
        filled += param->getDisplayValue(pipe).toString();
        filled += pieces[i].midRef(end + 1);
    }
    return filled;
}

// The channels of a kind whose first 16 parameters switch them.
std::vector<RangeValue::Range> channels(const pipe_t &pipe)
{
    // Parameter 1 goes to bit 0 and parameter 16 to bit 15, so channels 1 and 3 give 5. This
    // relies on switches that hold 0 or 1, as a larger value would spill into the bits of higher
    // channels.
    std::uint16_t set = 0;
    for (int channel = 0; channel < 16; ++channel)
        set |= pipe_get_param(pipe, channel + 1) << channel;
    return maskToRangeList(set);
}

QString droppedTypes(const pipe_t &pipe, const IPipeNameProvider &names)
{
    // Three types are still named one by one; a fourth turns the text into "Drop 4 types".
    constexpr int mostNamed = 3;
    const DetachedPipeContext context(names);
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    QStringList types;
    for (const IParam &param : descriptor->getParams()) {
        // Parameter 0 is passed over whatever it holds, so it never counts as a type.
        if (param.getParamIndex() != 0 && pipe_get_param(pipe, param.getParamIndex()))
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
    for (ParamIndex param = 1; param <= 8; ++param) {
        // The value arrives unsigned, and the cast brings its sign back: 0xFFFFFFFB becomes -5.
        // Zeros are left out, so 4, 0 and -5 read "+4, -5".
        if (const int interval = static_cast<int>(pipe_get_param(pipe, param)))
            texts << (interval > 0 ? "+" : "") + QString::number(interval);
    }
    return texts.isEmpty() ? "None" : texts.join(", ");
}

QString oscillation(const pipe_t &pipe)
{
    enum : ParamIndex { controller = 1, rate = 3, waveform = 6, syncToBPM = 12 };
    // One parameter with two meanings: a time division while the pipe follows the tempo, else a
    // frequency in steps of 1/1024 Hz. There 1536 reads "1.5 Hz", and 100, cut to three
    // significant digits, "0.0977 Hz".
    const std::uint32_t speed = pipe_get_param(pipe, rate);
    return QString("CC %1\n%2\n%3")
        .arg(QString::number(pipe_get_param(pipe, controller)),
             optionLabel(options::lfoWaveforms, pipe_get_param(pipe, waveform)),
             pipe_get_param(pipe, syncToBPM) ? timeDivisionLabel(speed)
                                             : QString::number(speed / 1024.0, 'g', 3) + " Hz");
}

QString transformation(const pipe_t &pipe)
{
    enum : ParamIndex { mode = 1, input, output };
    constexpr unsigned drops = 3;
    const auto type = [&pipe](ParamIndex param) {
        return optionLabel(options::messageTypes, pipe_get_param(pipe, param));
    };
    // In mode 3 the second line is "→ Drop" and the output type is not looked up.
    return QString::fromUtf8("%1\n→ %2")
        .arg(type(input), pipe_get_param(pipe, mode) == drops ? "Drop" : type(output));
}

// "Velocity (Note #)" takes two lines, and one percent sign serves all three bands.
QString equalization(const pipe_t &pipe, const IPipeNameProvider &names)
{
    // Values of 10%, 50% and 90% come back as "10%/50%/90%" and leave as "10/50/90%", since no
    // slash follows the last sign.
    return worded({pipe.kind(), "{4}\n{1}/{2}/{3}"}, pipe, names)
        .replace(" (", "\n(")
        .replace("%/", "/");
}

// What the catalog calls the parameter that the pipe controls, else its number.
QString controlled(const pipe_t &pipe, const IParameterCatalog *parameters)
{
    // A null catalog is treated like one that has no name for the parameter: both lead to the
    // number.
    const QString name = parameters ? parameters->parameterNameForPipe(pipe) : QString();
    if (!name.isEmpty())
        return name;

    enum : ParamIndex { upperHalf = 1, lowerHalf };
    const std::uint32_t upper = pipe_get_param(pipe, upperHalf),
                        lower = pipe_get_param(pipe, lowerHalf);
    // Here the two parameters are halves of one number, the upper counting in steps of 128: 3 and
    // 5 make 389.
    if (pipe.kind() != kind::cc)
        return QString(pipe.kind() == kind::ccRpn ? "RPN %1" : "NRPN %1").arg(upper * 128 + lower);
    // For a plain CC they are two separate controller numbers, of which the resolution decides the
    // one shown.
    const bool sendsLower =
        cc_get_value_settings(pipe).resolution == cc_value_settings_t::SevenBitLSB;
    return QString("CC %1").arg(sendsLower ? lower : upper);
}

} // namespace

QString pipeSummary(const pipe_t &pipe, const IPipeContext &context)
{
    const IPipeNameProvider &names = context.names();
    switch (pipe.kind()) {
    case kind::input:
        return portDisplayName(names, pipe_get_port(pipe), PortDir::Input);
    case kind::output:
        return portDisplayName(names, pipe_get_port(pipe), PortDir::Output);
    case kind::filterType:
        return droppedTypes(pipe, names);
    case kind::harmonizer:
        return intervals(pipe);
    case kind::microScale:
        // Slots are stored from 0 and shown from 1.
        return QString("Slot %1").arg(pipe_get_param(pipe, 1) + 1);
    case kind::lfoSource:
    case kind::lfoModifier:
        return oscillation(pipe);
    case kind::filterChannel:
        return channels(pipe).empty() ? "Off" : "Drop " + rangeListText(channels(pipe), false);
    case kind::transform:
        return transformation(pipe);
    case kind::dispatcher:
        // The mode sits right behind the 16 channel switches that channels() reads.
        return optionLabel(options::dispatcherModes, pipe_get_param(pipe, 17)) + "\nCh. " +
               rangeListText(channels(pipe), false);
    case kind::equalizer:
        return equalization(pipe, names);
    case kind::cc:
    case kind::ccRpn:
    case kind::ccNrpn:
        return controlled(pipe, context.catalog());
    default:
        const auto wording = std::ranges::find(wordings, pipe.kind(), &Wording::kind);
        // The order matters: the row is dereferenced only once it is known to exist, and worded
        // runs only for a kind that findPipeKind knows. Anything else gets an empty summary.
        return wording == std::end(wordings) || !findPipeKind(pipe) ? QString()
                                                                    : worded(*wording, pipe, names);
    }
}

QString pipeLabel(const pipe_t &pipe, const IPipeContext &context)
{
    const QString summary = pipeSummary(pipe, context);
    if (pipe_has_port(pipe))
        return summary;
    return getPipeDisplayName(pipe) + '\n' + summary;
}
