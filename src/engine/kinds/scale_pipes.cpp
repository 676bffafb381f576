/*
 * Replaces notes through a table of sixteen four-bit entries in the pipe record. The functions
 * outside the namespace build such records and find the scale that a table matches. To play,
 * NoteTablePipe makes a NoteTable from the record, which splits a note into octave and place,
 * looks up the place and adds the base. Held keys are tracked in the state, because process() must
 * know whether another key already plays the same note. When the table changes, moveHeldNotes()
 * compares the old and new notes of those keys.
 */
#include "engine/kinds/scale_pipes.h"

#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"
#include "engine/midi_pipes.h"

#include <algorithm>

namespace {

constexpr Field base{8, 0, 4}, transposeCToBase{8, 7, 1}, natural6th{9, 4, 1}, natural7th{9, 5, 1};
constexpr Field lastDegree{9, 0, 4}; // the degree count less 1

// The high half of a byte comes first, so that tables read like their hexadecimal digits.
constexpr Field entry(int i) { return {i / 2, i % 2 ? 0 : 4, 4}; }

void loadScale(pipe_t &pipe, const scale_t &scale)
{
    const int kind = note_table_get_kind(pipe);
    // Entry 0 is in the lowest four bits of the packed table. Entries 12 to 15 keep what they
    // held.
    for (int i = 0; i < 12; ++i)
        entry(i).write(pipe, scale.tables[kind] >> 4 * i & 0x0F);
    // A Scale Remap works on 12 notes whatever the size of the scale; in the other kinds a scale
    // of 7 degrees stores 6.
    lastDegree.write(pipe, (kind == note_table::scaleRemap ? 12 : scale.degreeCount) - 1);
}

} // namespace

pipe_t make_scale_remap_pipe(int base, const PitchClassTable &table)
{
    // The top bit is transposeCToBase, and a base of 14 is stored as 2.
    const auto root = static_cast<std::uint8_t>(0x80 | base % 12);
    pipe_t pipe{
        {0, 0, 0, 0, 0, 0, 0xFF, 0xFF, root, 11, kind::scaleRemap}
    };
    for (int i = 0; i < 12; ++i)
        entry(i).write(pipe, table[i]);
    return pipe;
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

int note_table_get_degree_count(const pipe_t &pipe) { return lastDegree.read(pipe) + 1; }

const scale_t *note_table_find_scale(const pipe_t &pipe)
{
    const int kind = note_table_get_kind(pipe);
    // Leaves out entries that are not in use: a table from degrees has one for each degree, the
    // other kinds have one for each of 12 notes.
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

// Used for reading as well, because the four bits of the base can hold 12 to 15; 13 reads as 1.
constexpr Rule pitchClass = [](std::uint32_t value) { return (value & 0xFF) % 12; };
// Becomes one of the two kinds of table that have a "Type" parameter.
constexpr Rule lookupKind = [](std::uint32_t value) {
    return std::clamp<std::uint32_t>(value, note_table::noteToDegree, note_table::degreeToNote);
};
// Stored less 1: 7 becomes 6, 0 is raised to 1 and stored as 0, and 20 is cut to 15 and stored as
// 14.
constexpr Rule degrees = [](std::uint32_t value) { return std::clamp(value, 1u, 15u) - 1; };

// clang-format off
constexpr ParamRow noteTableParams[] = {
    {note_table_param::base,             base,                  pitchClass, fraction<3, 32>, 1, pitchClass},
    {note_table_param::transposeCToBase, transposeCToBase,      onOff,      upperHalf},
    {note_table_param::type,             note_table::kindField, lookupKind},
    {note_table_param::degreeCount,      lastDegree,            degrees,    unmapped,        1, plusOne},
    {note_table_param::natural6th,       natural6th,            onOff,      upperHalf},
    {note_table_param::natural7th,       natural7th,            onOff,      upperHalf},
};
// clang-format on

// Looks up the note that a key plays, by the table in a record.
class NoteTable
{
public:
    explicit NoteTable(const pipe_t &pipe)
        : m_entries(note_table_get_entries(pipe)),
          m_base(static_cast<int>(pitchClass(base.read(pipe)))),
          m_transposes(transposeCToBase.read(pipe) != 0)
    {
        const int kind = note_table_get_kind(pipe);
        // The degree count is the size of an octave on the side of the degrees; the side of the
        // notes keeps 12.
        if (kind == note_table::degreeToNote)
            m_octaveIn = note_table_get_degree_count(pipe);
        if (kind == note_table::noteToDegree)
            m_octaveOut = note_table_get_degree_count(pipe);
        const bool raises6th = natural6th.read(pipe), raises7th = natural7th.read(pipe);
        if ((raises6th || raises7th) && note_table_is_minor_scale(pipe)) {
            // A bool adds 0 or 1 to the entry of the sixth or seventh degree. This changes the
            // copy, not the record, which has to go on matching Minor for the two switches to
            // work.
            m_entries[5] += raises6th;
            m_entries[6] += raises7th;
        }
    }

    int octaveIn() const { return m_octaveIn; }
    int octaveOut() const { return m_octaveOut; }
    int placeOf(int note) const { return m_transposes ? note : note - m_base; } // in the table

    int operator()(int note) const // -1: none
    {
        const int place = placeOf(note);
        // Without transposing, a note below the base has a negative place, which must be refused
        // before it becomes an index.
        if (place < 0 || m_entries[place % m_octaveIn] == noEntry)
            return -1;
        // From 7 degrees to 12 notes with base 0, note 37 is octave 5, place 2; if the entry there
        // is 4, the result is 5 * 12 + 4 = 64. The other way, note 64 is octave 5, place 4; an
        // entry of 2 gives 5 * 7 + 2 = 37.
        const int moved = place / m_octaveIn * m_octaveOut + m_entries[place % m_octaveIn] + m_base;
        return moved < 128 ? moved : -1;
    }

    // Two keys of a channel that play the same note leave a single note in the result.
    HeldNotes moved(const HeldNotes &notes) const
    {
        HeldNotes moved;
        for (const auto &[note, channel] : notes) {
            if (const int number = (*this)(note); number >= 0)
                moved.set(number, channel, true);
        }
        return moved;
    }

private:
    static constexpr int noEntry = 15;

    std::array<std::uint8_t, 16> m_entries;
    int m_octaveIn = 12, m_octaveOut = 12; // notes or degrees
    const int m_base;
    const bool m_transposes;
};

struct NoteTableState {
    HeldNotes keys;
    // From the last note-on of whatever channel; moveHeldNotes() starts new notes with it.
    std::uint8_t lastVelocity;
};

// Answers for the three kinds of table, which share their records. Several keys may play one note:
// it starts with the first and ends with the last.
class NoteTablePipe final : public BasePipe
{
public:
    constexpr NoteTablePipe() : BasePipe(noteTableParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        const pipe_t before = pipe;
        // Larger values become 15, which is noEntry: the key then plays nothing.
        if (isEntry(param))
            entry(param - note_table_param::firstEntry).write(pipe, std::min(value, 15u));
        else if (param == note_table_param::preset && value < builtin_scales.size())
            loadScale(pipe, builtin_scales[value]);
        else if (!isHidden(pipe, param))
            BasePipe::setParam(context, param, value);
        if (!context.isLive() || pipe == before)
            return;
        // Going into bypass or out of it changes the note that a key stands for, so what sounds is
        // released both ways.
        if (param == bypassParam) // the keys stay known: they are still down
            context.releaseChannels(context.stateAs<NoteTableState>().keys.channels());
        else if (pipe.isActive())
            moveHeldNotes(context, before);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        auto &[keys, lastVelocity] = context.stateAs<NoteTableState>();
        keys.track(event);
        if (event.isNoteOn())
            lastVelocity = event.data2();
        if (!context.pipe->isActive() || !event.isOfNote())
            return context.send(event);

        const NoteTable table(*context.pipe);
        const int note = table(event.data1());
        const bool isPressure = event.codeIndex() == code_index::polyPressure;
        // Pressure passes for any key that has a note, but a note-on or note-off is held back
        // while another key of the channel holds the same note.
        if (note >= 0 && (isPressure || !isPlayedByOther(keys, table, event)))
            context.send(event.withData1(note));
    }

    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (isEntry(param))
            return entry(param - note_table_param::firstEntry).read(pipe);
        return isHidden(pipe, param) ? 0 : BasePipe::getParam(context, param);
    }

    // Spreads a controller over the list of scales: value * size / 128 stays below the size for
    // values up to 127.
    bool applyMapping(const PipeContext &context, const ParamMapping &mapping,
                      std::uint8_t value) const override
    {
        if (mapping.parameter != note_table_param::preset)
            return BasePipe::applyMapping(context, mapping, value);
        // The table may hold any scale now: there is nothing to compare.
        context.pipes->setParam(context, note_table_param::preset,
                                value * builtin_scales.size() / 128);
        return true;
    }

private:
    static bool isEntry(ParamIndex param)
    {
        return param >= note_table_param::firstEntry && param <= note_table_param::lastEntry;
    }

    // A Scale Remap always has 12 degrees, and stays one.
    static bool isHidden(const pipe_t &pipe, ParamIndex param)
    {
        return (param == note_table_param::type || param == note_table_param::degreeCount) &&
               note_table_get_kind(pipe) == note_table::scaleRemap;
    }

    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        // With 12 notes, 127 gives 127 * 12 / 128 = 11. With up to 15 degrees the result stays
        // below 15, so a controller does not set noEntry.
        return isEntry(param) ? control * NoteTable(pipe).octaveOut() / 128
                              : BasePipe::mappedValue(pipe, param, control);
    }

    // Only keys of one octave play the same note.
    static bool isPlayedByOther(const HeldNotes &keys, const NoteTable &table,
                                const midi_event_t &event)
    {
        const int pressed = event.data1(), note = table(pressed);
        // The start of the table's octave that holds the key. With base 2, 12 notes and no
        // transposing, key 64 has place 62, and 62 % 12 = 2, so the search runs from 62 to 73.
        const int first = pressed - table.placeOf(pressed) % table.octaveIn();
        for (int key = first; key < std::min(first + table.octaveIn(), 128); ++key) {
            if (key != pressed && keys.isHeld(key, event.channel()) && table(key) == note)
                return true;
        }
        return false;
    }

    static void moveHeldNotes(const PipeContext &context, const pipe_t &before)
    {
        const auto &[keys, lastVelocity] = context.stateAs<NoteTableState>();
        // Notes found in both sets sound on without a new start. The others end before the new
        // ones begin.
        const HeldNotes old = NoteTable(before).moved(keys),
                        current = NoteTable(*context.pipe).moved(keys);
        for (const auto &[note, channel] : old) {
            if (!current.isHeld(note, channel))
                context.send(midi_event_t::noteOff(channel, note));
        }
        for (const auto &[note, channel] : current) {
            if (!old.isHeld(note, channel))
                context.send(midi_event_t::noteOn(channel, note, lastVelocity));
        }
    }
};

} // namespace

// One class is enough, because the record itself says which kind of table it holds.
const IPipe &noteTable() { return instance<NoteTablePipe>; }

} // namespace midilib::kinds
