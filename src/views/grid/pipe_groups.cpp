/*
 * Sorts the kinds of pipes into groups, each with a heading and a colour, and finds the group of a
 * given pipe. The lookup goes from the pipe to its kind, then searches a fixed table for the
 * kind's name.
 */
#include "views/grid/pipe_groups.h"

#include "model/pipes/kind_table.h"

#include <algorithm>

// The table is built at the first call and lives as long as the program, so pointers into it stay
// valid. Headings are only marked here; whoever shows one has to translate it in the context
// PipesList.
std::span<const PipeGroup> pipeGroups()
{
    // clang-format off
    static const PipeGroup groups[] = {
        {QT_TRANSLATE_NOOP("PipesList", "Ports"), {133, 224, 189}, {"Input", "Output"}},
        {QT_TRANSLATE_NOOP("PipesList", "Filters"), {245, 205, 121},
         {"Filter", "Channel Filter", "Channel Range Filter", "Note Range Filter", "CC Range Filter"}},
        {QT_TRANSLATE_NOOP("PipesList", "Remaps"), {164, 200, 240},
         {"Note Remap", "Channel Remap", "CC Remap", "Transform", "Dispatcher"}},
        {QT_TRANSLATE_NOOP("PipesList", "Pitch"), {202, 180, 240},
         {"Transpose", "Harmonizer", "Scale Remap", "Note to Degree", "Degree to Note", "Micro Scale"}},
        {QT_TRANSLATE_NOOP("PipesList", "Values"), {240, 176, 200},
         {"Velocity Amp", "Rescale", "Limiter", "Equalizer"}},
        {QT_TRANSLATE_NOOP("PipesList", "Chance"), {214, 220, 130}, {"Chance", "Randomizer"}},
        {QT_TRANSLATE_NOOP("PipesList", "Time"), {160, 220, 228},
         {"Clock", "Tempo Divider", "Sync Delay", "Sync Delay Ms"}},
        {QT_TRANSLATE_NOOP("PipesList", "Play"), {190, 214, 170},
         {"Sustain", "Delay", "Note Length", "Note Repeater", "Arpeggiator"}},
        {QT_TRANSLATE_NOOP("PipesList", "Control"), {216, 208, 196},
         {"CC LFO", "CC Table", "CC", "CC RPN", "CC NRPN"}},
    };
    // clang-format on
    return groups;
}

const PipeGroup *findPipeGroup(const pipe_t &pipe)
{
    // Null for a pipe of no known kind, which then matches no group, just like a name that the
    // table lacks.
    const PipeKind *const kind = findPipeKind(pipe);
    const auto groups = pipeGroups();
    const auto found = std::ranges::find_if(groups, [kind](const PipeGroup &group) {
        return kind && group.kinds.contains(kind->name);
    });
    return found == groups.end() ? nullptr : &*found;
}
