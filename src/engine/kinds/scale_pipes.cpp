#include "engine/kinds/scale_pipes.h"

#include "engine/kinds/kinds.h"

#include <algorithm>

namespace {

constexpr Field base{8, 0, 4}, tableKind{8, 4, 2}, transposeCToBase{8, 7, 1}, natural6th{9, 4, 1},
    natural7th{9, 5, 1};
constexpr Field lastDegree{9, 0, 4}; // the degree count less 1

// The high half of a byte comes first, so that tables read like their hexadecimal digits.
constexpr Field entry(int i) { return {i / 2, i % 2 ? 0 : 4, 4}; }

void loadScale(pipe_t &pipe, const scale_t &scale)
{
    const int kind = note_table_get_kind(pipe);
    for (int i = 0; i < 12; ++i)
        entry(i).write(pipe, scale.tables[kind] >> 4 * i & 0x0F);
    lastDegree.write(pipe, (kind == note_table::scaleRemap ? 12 : scale.degreeCount) - 1);
}

} // namespace

pipe_t make_scale_remap_pipe(int base)
{
    const auto root = static_cast<std::uint8_t>(0x80 | base % 12);
    return {
        {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xFF, 0xFF, root, 11, kind::scaleRemap}
    };
}

pipe_t make_note_to_degree_pipe()
{
    return {
        {0x0F, 0x1F, 0x23, 0xF4, 0xF5, 0xF6, 0x00, 0x00, 0x90, 6, kind::noteTable}
    };
}

pipe_t make_degree_to_note_pipe()
{
    return {
        {0x02, 0x45, 0x79, 0xBF, 0xFF, 0xFF, 0xFF, 0xFF, 0xA0, 6, kind::noteTable}
    };
}

std::array<std::uint8_t, 16> note_table_get_entries(const pipe_t &pipe)
{
    std::array<std::uint8_t, 16> entries{};
    for (int i = 0; i < 16; ++i)
        entries[i] = entry(i).read(pipe);
    return entries;
}

int note_table_get_kind(const pipe_t &pipe)
{
    if (pipe.kind() == kind::scaleRemap)
        return note_table::scaleRemap;
    return tableKind.read(pipe);
}

int note_table_get_degree_count(const pipe_t &pipe) { return lastDegree.read(pipe) + 1; }

const scale_t *note_table_find_scale(const pipe_t &pipe)
{
    const int kind = note_table_get_kind(pipe);
    const int used = kind == note_table::degreeToNote ? note_table_get_degree_count(pipe) : 12;
    const auto entries = note_table_get_entries(pipe);
    return scale_find_by_table(pack_nibbles(std::span(entries).first(used)), kind);
}

bool note_table_is_minor_scale(const pipe_t &pipe)
{
    if (note_table_get_kind(pipe) != note_table::degreeToNote ||
        note_table_get_degree_count(pipe) == 16)
        return false;
    static const scale_t *const minor = scale_find_by_name("Minor");
    return note_table_find_scale(pipe) == minor;
}

namespace midilib::kinds {
namespace {

constexpr Rule pitchClass = [](std::uint32_t value) { return (value & 0xFF) % 12; };
// Becomes one of the two kinds of table that have a "Type" parameter.
constexpr Rule lookupKind = [](std::uint32_t value) {
    return std::clamp<std::uint32_t>(value, note_table::noteToDegree, note_table::degreeToNote);
};
constexpr Rule degrees = [](std::uint32_t value) { return std::clamp(value, 1u, 15u) - 1; };

// clang-format off
constexpr ParamRow noteTableParams[] = {
    {16, base,             pitchClass, unmapped, 1, pitchClass},
    {17, transposeCToBase, onOff},
    {18, tableKind,        lookupKind},
    {19, lastDegree,       degrees, unmapped,    1, plusOne},
    {21, natural6th,       onOff},
    {22, natural7th,       onOff},
};
// clang-format on

// Answers for the three kinds of table, which share their records.
class NoteTablePipe final : public BasePipe
{
public:
    constexpr NoteTablePipe() : BasePipe(noteTableParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        if (isEntry(param))
            entry(param - 1).write(pipe, std::min(value, 15u));
        else if (param == 20 && value < builtin_scales.size())
            loadScale(pipe, builtin_scales[value]);
        else if (!isHidden(pipe, param))
            BasePipe::setParam(context, param, value);
    }

    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (isEntry(param))
            return entry(param - 1).read(pipe);
        return isHidden(pipe, param) ? 0 : BasePipe::getParam(context, param);
    }

private:
    static bool isEntry(ParamIndex param) { return param >= 1 && param <= 15; }

    // A Scale Remap always has 12 degrees, and stays one.
    static bool isHidden(const pipe_t &pipe, ParamIndex param)
    {
        return (param == 18 || param == 19) && note_table_get_kind(pipe) == note_table::scaleRemap;
    }
};

constexpr NoteTablePipe noteTable;

} // namespace

const IPipe &scaleRemap() { return noteTable; }
const IPipe &noteToDegree() { return noteTable; }
const IPipe &degreeToNote() { return noteTable; }

} // namespace midilib::kinds
