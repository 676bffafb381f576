/*
 * Answers two questions about a parameter of a pipe: whether changing it may change all the
 * others, and which parameters decide its own meaning. Both answers come from tables whose rows
 * name a range of kinds and a range of parameters. paramDependencies first maps the pipe to the
 * kind its rules are listed under, then tests every row of both tables against it. A new parameter
 * that depends on others needs a row here.
 */
#include "model/pipes/param_dependencies.h"

#include "engine/kind_params.h"
#include "engine/kinds/scale_pipes.h"
#include "model/pipes/numbers.h"

#include <algorithm>

namespace {

// The tables of notes share kind 38: here each has a number of its own.
constexpr int noteToDegree = kind::count, degreeToNote = noteToDegree + 1;

// A range takes in every kind numbered between its ends, so these pairs rely on the kinds being
// neighbours.
constexpr Numbers lfoKinds{kind::lfoSource, kind::lfoModifier},
    repeaterKinds{kind::noteRepeater, kind::arpeggiator}, ccKinds{kind::cc, kind::ccNrpn},
    degreeKinds{noteToDegree, degreeToNote};

// A parameter, or a run of them, whose change may change every other parameter.
struct Leader {
    // A single number converts to a range of one, so rows can name either one parameter or a run.
    Numbers kinds, params;
};

// A parameter, or a run of them, whose meaning other parameters decide.
struct Follower {
    // Runs follow the numbering of the parameters; one inserted between the two ends falls under
    // the row as well.
    Numbers kinds, params;
    // Entries left out of a row are zero-filled and skipped, so a parameter with index 0 cannot be
    // named as a prerequisite.
    std::array<ParamIndex, 4> prerequisites; // 0 for none
};

// clang-format off
constexpr Leader leaders[] = {
    {lfoKinds,          lfo_param::waveform},
    {kind::lfoModifier, lfo_param::mode},
    {kind::lfoModifier, lfo_param::syncToBPM},
    {kind::limiter,     limiter_param::source},
    {kind::transform,   {transform_param::inputType, transform_param::data2Source}},
    {kind::chance,      chance_param::sync},
    {kind::randomizer,  randomizer_param::target},
    {kind::equalizer,   equalizer_param::source},
    {kind::rescale,     rescale_param::source},
    {repeaterKinds,     repeater_param::quantizeNoteEnds},
    {kind::delay,       delay_param::sync},
    {kind::noteLength,  {note_length_param::trigger, note_length_param::sync}},
    {ccKinds,           cc_param::resolution},
};

// A parameter collects the prerequisites of every row it falls in, not just of the first. For the
// controller kinds, the values before firstChannelValue also depend on the channel parameter,
// while those from it on do not; the two runs must stay next to each other without overlapping.
constexpr Follower followers[] = {
    {lfoKinds,          lfo_param::phase,                 {lfo_param::waveform}},
    {lfoKinds,          lfo_param::dutyCycle,             {lfo_param::waveform}},
    {kind::lfoModifier, lfo_param::rate,                  {lfo_param::syncToBPM}},
    {kind::lfoModifier, lfo_param::depth,                 {lfo_param::waveform, lfo_param::mode}},
    {kind::lfoModifier, lfo_param::started,               {lfo_param::syncToBPM}}, // a new sync stops it
    {kind::limiter,     limiter_param::id,                {limiter_param::source}},
    {kind::chance,      chance_param::period,             {chance_param::sync}},
    {kind::randomizer,  randomizer_param::cc,             {randomizer_param::target}},
    {kind::randomizer,  randomizer_param::stepsPerOctave, {randomizer_param::target}},
    {kind::equalizer,   equalizer_param::anyId,           {equalizer_param::source}},
    {kind::equalizer,   equalizer_param::id,              {equalizer_param::source}},
    {kind::rescale,     rescale_param::id,                {rescale_param::source}},
    {repeaterKinds,     repeater_param::noteLength,       {repeater_param::quantizeNoteEnds}},
    {kind::delay,       delay_param::delayTime,           {delay_param::sync}},
    {kind::delay,       delay_param::noteLength,          {delay_param::sync}},
    {kind::noteLength,  note_length_param::length,        {note_length_param::sync}},
    {kind::noteLength,  note_length_param::decay,         {note_length_param::trigger}},
    {degreeToNote,      note_table_param::natural6th,     {note_table_param::preset}},
    {degreeToNote,      note_table_param::natural7th,     {note_table_param::preset}},
    {degreeKinds, {note_table_param::firstEntry, note_table_param::lastEntry},
     {note_table_param::type, note_table_param::degreeCount, note_table_param::base}},

    {kind::transform, {transform_param::data1Source, transform_param::data2Source},
     {transform_param::inputType, transform_param::outputType}},
    {kind::transform, transform_param::channelSource,
     {transform_param::inputType, transform_param::outputType}},
    {kind::transform, transform_param::arg1,
     {transform_param::outputType, transform_param::data1Source}},
    {kind::transform, transform_param::arg2,
     {transform_param::outputType, transform_param::data2Source}},
    {kind::transform, {transform_param::data1Low, transform_param::data2Match},
     {transform_param::inputType}},

    {ccKinds, {cc_param::minimum, cc_param::maximum},
     {cc_param::resolution}},
    {ccKinds, {cc_param::firstValue, cc_param::firstChannelValue - 1},
     {cc_param::resolution, cc_param::channel, cc_param::minimum, cc_param::maximum}},
    {ccKinds, {cc_param::firstChannelValue, cc_param::lastValue},
     {cc_param::resolution, cc_param::minimum, cc_param::maximum}},
};
// clang-format on

int kindOfRules(const pipe_t &pipe)
{
    // The table's own kind may be asked for only when the pipe is a note table, so other pipes
    // leave here.
    if (pipe.kind() != kind::noteTable)
        return pipe.kind();
    // The result is used for matching rows only. Two of the cases return numbers that no pipe has
    // as its kind.
    switch (note_table_get_kind(pipe)) {
    case note_table::scaleRemap:
        return kind::scaleRemap;
    case note_table::degreeToNote:
        return degreeToNote;
    default:
        return noteToDegree;
    }
}

} // namespace

// For an LFO's waveform, `all` is true because it is a leader. For the depth of an LFO modifier,
// the prerequisites are the waveform and the mode.
PipeParamDependencies paramDependencies(const pipe_t &pipe, const IParam &param)
{
    // Leader and Follower both have `kinds` and `params`, so one generic test serves both tables.
    // A row applies only when both ranges match.
    const auto applies = [&](const auto &row) {
        return row.kinds.contains(kindOfRules(pipe)) && row.params.contains(param.getParamIndex());
    };
    PipeParamDependencies result;
    // Either source is enough: the parameter's own AffectsAll flag or a row among the leaders. The
    // bitwise test binds tighter than the ||, and when the flag is set the table is not searched.
    result.all = param.getFlags() & IParam::AffectsAll || std::ranges::any_of(leaders, applies);
    for (const Follower &follower : followers) {
        if (!applies(follower))
            continue;
        // The fixed-size list is walked to its end and its zeros are dropped, so the result holds
        // real parameter indices only.
        for (const ParamIndex prerequisite : follower.prerequisites) {
            if (prerequisite != 0)
                result.prerequisites << prerequisite;
        }
    }
    return result;
}
