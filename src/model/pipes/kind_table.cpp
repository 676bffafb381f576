/*
 * Keeps one row per kind of pipe in a constant table and answers from it the questions of what a
 * record is called, what a new one looks like and which descriptor edits it. Records are found by
 * number through findPipeKind, which turns the kind, and for kind 38 also the mode, into a row;
 * the display name and the descriptor both come from that row. Names go the other way, through a
 * search of the table that ends in a default record. Since the lookup computes an index instead of
 * searching, the rows must stay in the order of their numbers.
 */
#include "model/pipes/kind_table.h"

#include "engine/kinds/cc_bank_pipe.h"
#include "engine/kinds/cc_pipes.h"
#include "engine/kinds/chance_pipe.h"
#include "engine/kinds/clock_pipe.h"
#include "engine/kinds/delay_pipe.h"
#include "engine/kinds/dispatcher_pipe.h"
#include "engine/kinds/filter_pipes.h"
#include "engine/kinds/harmony_pipes.h"
#include "engine/kinds/io_pipes.h"
#include "engine/kinds/lfo_pipes.h"
#include "engine/kinds/micro_scale_pipe.h"
#include "engine/kinds/note_length_pipe.h"
#include "engine/kinds/note_repeater_pipes.h"
#include "engine/kinds/randomizer_pipe.h"
#include "engine/kinds/remap_pipes.h"
#include "engine/kinds/scale_pipes.h"
#include "engine/kinds/sustain_pipe.h"
#include "engine/kinds/tempo_pipes.h"
#include "engine/kinds/transform_pipe.h"
#include "engine/kinds/value_pipes.h"
#include "model/pipes/base_pipe.h"

#include <algorithm>

namespace {

// A record of no kind: it can be shown, and nothing can be changed.
class UnknownPipe final : public BasePipe
{
public:
    // The index -1 stands for the record as a whole, and the two overrides below answer for it, so
    // an unknown record still has one line to show.
    explicit UnknownPipe(const IPipeContext &context) : BasePipe(context) { addParam(-1); }

private:
    QString getName(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() == -1 ? QStringLiteral("Unknown")
                                           : BasePipe::getName(pipe, param);
    }
    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() == -1 ? QStringLiteral("pipe")
                                           : BasePipe::getDisplayValue(pipe, param);
    }
};

// clang-format off
constexpr PipeKind table[] = {
    {1, "Input", [] { return make_input_pipe(0); }, descriptors::input},
    {2, "Output", [] { return make_output_pipe(0); }, descriptors::output},
    {3, "Note Remap", [] { return make_note_remap_pipe(0, 127, 0, 127); }, descriptors::remap},
    {4, "Filter", [] { return make_filter_type_pipe(0); }, descriptors::filterType},
    {5, "Transpose", [] { return make_transpose_pipe(0); }, descriptors::transpose},
    {6, "Velocity Amp", [] { return make_velocity_amp_pipe(384); }, descriptors::velocityAmp},
    {7, "Channel Remap", [] { return make_channel_remap_pipe(0, 15, 0, 15); }, descriptors::remap},
    {8, "Tempo Divider", [] { return make_tempo_divider_pipe(1); }, descriptors::tempoDivider},
    {9, "Sync Delay", [] { return make_tempo_delay_pipe(0); }, descriptors::tempoDelay},
    {10, "Harmonizer", [] { return make_harmonizer_pipe({}); }, descriptors::harmonizer},
    {11, "Scale Remap", [] { return make_scale_remap_pipe(0); }, descriptors::scaleRemap},
    {12, "Micro Scale", [] { return make_micro_scale_pipe(0, 2, 0xFFFF); }, descriptors::microScale},
    {13, "Clock", [] { return make_bpm_pipe(false); }, descriptors::clock},
    {14, "CC LFO", make_lfo_pipe, descriptors::lfoSource},
    {15, "CC LFO", make_lfo_pipe, descriptors::lfoModifier},
    {16, "Sustain", make_sustain_pipe, descriptors::sustain},
    {17, "Channel Filter", [] { return make_filter_channel_pipe(0); }, descriptors::filterChannel},
    {18, "CC Remap", [] { return make_cc_remap_pipe(0, 127, 0, 127); }, descriptors::remap},
    {19, "Limiter", make_limiter_pipe, descriptors::limiter},
    {20, "Transform", make_transform_pipe, descriptors::transform},
    {21, "Dispatcher", make_dispatcher_pipe, descriptors::dispatcher},
    {22, "Chance", make_chance_pipe, descriptors::chance},
    {23, "Randomizer", make_randomizer_pipe, descriptors::randomizer},
    {24, "Equalizer", make_equalizer_pipe, descriptors::equalizer},
    {25, "Rescale", make_rescale_pipe, descriptors::rescale},
    {26, "Note Range Filter", make_filter_range_notes_pipe, descriptors::filterRange},
    {27, "CC Range Filter", make_filter_range_cc_pipe, descriptors::filterRange},
    {28, "Channel Range Filter", [] { return make_filter_range_channels_pipe(0); },
     descriptors::filterRangeChannels},
    {29, "Note Repeater", make_note_repeater_pipe, descriptors::noteRepeater},
    {30, "Arpeggiator", make_arpeggiator_pipe, descriptors::arpeggiator},
    {31, "Delay", make_delay_pipe, descriptors::delay},
    {32, "Note Length", make_note_length_pipe, descriptors::noteLength},
    {33, "Sync Delay Ms", make_sync_shift_pipe, descriptors::syncShift},
    {34, "CC Table", [] { return make_cc_bank_pipe(false); }, descriptors::ccBank},
    {35, "CC", [] { return make_cc_pipe(false); }, descriptors::cc},
    {36, "CC RPN", [] { return make_cc_nrpn_pipe(false, false); }, descriptors::cc},
    {37, "CC NRPN", [] { return make_cc_nrpn_pipe(true, false); }, descriptors::cc},
    {38, "Note to Degree", make_note_to_degree_pipe, descriptors::noteLookup},
    {38, "Degree to Note", make_degree_to_note_pipe, descriptors::noteLookup},
};
// clang-format on
static_assert(std::size(table) == kind::count); // kind 0 has no row, kind 38 has two

} // namespace

// The table is a constant with static storage, so the span and the row pointers from findPipeKind
// stay valid for the whole run.
std::span<const PipeKind> pipeKinds() { return table; }

// The row is found by arithmetic on the kind, so a row that is added, removed or moved shifts the
// result for the rows after it.
const PipeKind *findPipeKind(const pipe_t &pipe)
{
    // Kind 0 would lead to the index -1, and a number from a damaged or newer record could lead
    // past the end, so both stop here.
    if (pipe.kind() == 0 || pipe.kind() >= kind::count)
        return nullptr;
    // Kind 5 is in row 4, because the numbers start at 1. A kind after 38 would be in the row of
    // its own number, since the second row of kind 38 makes up for that offset.
    if (pipe.kind() != kind::noteTable)
        return &table[pipe.kind() < kind::noteTable ? pipe.kind() - 1 : pipe.kind()];
    // Kind 38 is shared by several lookups, and the record's mode tells them apart.
    switch (note_table_get_kind(pipe)) {
    // A note table in this mode is treated as a Scale Remap, so the row found can carry another
    // kind than the record does.
    case note_table::scaleRemap:
        return &table[kind::scaleRemap - 1];
    case note_table::noteToDegree:
        return &table[kind::noteTable - 1];
    // The second row of kind 38 directly follows the first, so its index is the kind number
    // itself.
    case note_table::degreeToNote:
        return &table[kind::noteTable];
    // A mode with no row is treated like an unknown kind, and createModelPipe then gives it the
    // UnknownPipe.
    default:
        return nullptr;
    }
}

QString getPipeDisplayName(const pipe_t &pipe)
{
    const PipeKind *const found = findPipeKind(pipe);
    return found ? found->name : "Unknown";
}

QString pipeTypeDisplayName(const pipe_t &pipe)
{
    // The kind is tested before any lookup, so the mode has no say here: a "Degree to Note" or a
    // note table that works as a Scale Remap gets this name too.
    return pipe.kind() == kind::noteTable ? "Note to Degree" : getPipeDisplayName(pipe);
}

std::optional<pipe_t> pipeFromTypeName(const QString &name)
{
    // "CC LFO" is in the table twice and the first row wins. That does no harm to the default
    // record, because both rows use the same maker.
    const auto row =
        std::ranges::find_if(table, [&name](const PipeKind &k) { return name == k.name; });
    if (row == std::end(table))
        return {};
    return row->makeDefault();
}

// The record is passed on along with the context because some descriptors, such as the one for CC
// pipes, choose their parameters by it.
std::unique_ptr<IModelPipe> createModelPipe(const pipe_t &pipe, const IPipeContext &context)
{
    const PipeKind *const found = findPipeKind(pipe);
    // An unknown record still gets a descriptor, so callers have no null to handle from this
    // branch.
    if (!found)
        return std::make_unique<UnknownPipe>(context);
    return found->makeDescriptor(pipe, context);
}
