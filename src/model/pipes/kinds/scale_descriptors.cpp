/*
 * Describes the pipes that hold a table of notes: the scale remap, and the lookup between notes
 * and degrees. One class serves them all and asks the record for its kind of table in each call,
 * because that kind decides how many entries count, what they are called and what they may lead
 * to. Entries pass through a codec that knows only numbers and "no note"; incoming() then names
 * the left side of an entry and outgoing() gives the right side its range. The lookup can also be
 * reversed, which is worked out on a copy and handed back as a list of changes.
 */
#include "engine/kind_params.h"
#include "engine/kinds/scale_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"
#include "model/pipes/expression.h"
#include "model/pipes/param_expressions.h"
#include "model/pipes/value_texts.h"

namespace {

using namespace note_table_param;

// The stored number of an entry that leads nowhere. Edited values use -1 for the same thing, and
// EntryCodec translates between the two.
constexpr int noNote = 15;

// An entry of the table, without the range that it has in its kind of table.
class EntryCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        OptionalNoteValue entry;
        if (stored != noNote)
            entry.value = static_cast<int>(stored);
        return QVariant::fromValue(entry);
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<OptionalNoteValue> entry = editedAs<OptionalNoteValue>(edited);
        if (!entry)
            return {};
        return entry->value == -1 ? noNote : entry->value;
    }
};

// The built-in scales under headings. A record holds the table of its scale, not the name: the kind
// looks up what is selected.
class PresetCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t) const override
    {
        // The list is the same for all pipes, so it is built once and the stored number is
        // ignored. NoteTablePipe::getEditValue() fills in the selection on its own copy.
        static const QVariant choice = QVariant::fromValue(scales());
        return choice;
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<ComboValue> choice = editedAs<ComboValue>(edited);
        if (!choice)
            return {};
        // Goes by name because positions in the list are shifted by the headings. An index outside
        // the list gives an empty string instead of reading past the end.
        const std::string name = choice->labels.value(choice->value).toStdString();
        const scale_t *const scale = scale_find_by_name(name);
        // A heading that is not the name of a scale finds nothing, and the edit is turned down.
        if (!scale)
            return {};
        // What gets stored is the position in builtin_scales, not the position in the list.
        return scale - builtin_scales.data();
    }

private:
    static ComboValue scales()
    {
        struct Group {
            const char *name;
            int size;
        };
        // The sizes cut builtin_scales into consecutive runs, so they must follow its order and
        // may not add up to more scales than it has. Adding a scale there means adjusting the size
        // of its group here.
        constexpr Group groups[] = {
            {"Utilities",                   7 },
            {"Western Diatonic",            10},
            {"Pentatonic & Blues",          7 },
            {"Jazz & Bebop",                10},
            {"European",                    11},
            {"Middle East & Mediterranean", 10},
            {"East & South Asian",          10},
        };

        ComboValue choice({}, {}, -1);
        auto scale = builtin_scales.begin();
        for (const auto &[name, size] : groups) {
            // The size before the append is the index of the heading itself. The first heading is
            // label 0 with its seven scales at 1 to 7, so the second heading is label 8.
            choice.disabledOptions << choice.labels.size();
            choice.labels << QStringLiteral("--- %1 ---").arg(name);
            for (int i = 0; i < size; ++i)
                choice.labels << (scale++)->name;
        }
        choice.tokens = choice.labels;
        return choice;
    }
};

constexpr Option tableKinds[] = {
    {"Note to Degree", "Note to Degree"},
    {"Degree to Note", "Degree to Note"},
};
const OptionTable tableKindOptions = tableKinds;

constexpr EntryCodec entry;
constexpr PresetCodec scale;
constexpr NoteCodec pitchClass{11, NoteValue::PitchClass};
constexpr ChoiceCodec tableKind{tableKindOptions, note_table::noteToDegree};
constexpr IntegerCodec degrees{2, 15, 0, "%1"};

constexpr quint32 presetFlags = IParam::NotJsonExportable | IParam::NoPreview;
// The type and the degree count decide which entries are in use, what they are called and how far
// their values go, so a change to either touches more than its own row.
constexpr quint32 layoutFlags = IParam::NotMappable | IParam::AffectsAll | IParam::NoPreview;

// clang-format off
constexpr ParamSpec scaleRemapSpecs[] = {
    {base,             "Base",                "base",             pitchClass},
    {transposeCToBase, "Transpose C to Base", "transposeCToBase", codecs::yesNo},
    {preset,           "Preset",              "preset",           scale,  presetFlags, true},
    {firstEntry,       "",                    "",                 entry,  0, false, 12},
};

// The entry row stands for 15 parameters in a row and has no label or key of its own, because
// getName() and getKey() make those for each entry. Only the first 12 are in use unless the table
// leads from degrees to notes.
constexpr ParamSpec lookupSpecs[] = {
    {type,        "Type",         "type",        tableKind, layoutFlags},
    {base,        "Base",         "base",        pitchClass},
    {degreeCount, "Degree Count", "degreeCount", degrees,   layoutFlags},
    {preset,      "Preset",       "preset",      scale,     presetFlags, true},
    {firstEntry,  "",             "",            entry,     0, false, 15},
    {natural6th,  "Natural 6th",  "natural6th",  codecs::yesNo},
    {natural7th,  "Natural 7th",  "natural7th",  codecs::yesNo},
};
// clang-format on

bool isEntry(const IParam &param)
{
    return param.getParamIndex() >= firstEntry && param.getParamIndex() <= lastEntry;
}

bool isNatural(const IParam &param)
{
    return param.getParamIndex() == natural6th || param.getParamIndex() == natural7th;
}

int usedEntries(const pipe_t &pipe)
{
    // Tables that start from notes have one entry for each of the 12 steps of the octave; only a
    // table from degrees is as long as its degree count.
    if (note_table_get_kind(pipe) != note_table::degreeToNote)
        return 12;
    return std::min<int>(note_table_get_degree_count(pipe), lastEntry);
}

// What an entry stands for: a step of the octave, a note or a degree.
NoteValue incoming(const pipe_t &pipe, const IParam &param)
{
    NoteValue from;
    from.value = param.getParamIndex() - firstEntry;
    from.displayType = NoteValue::RomanNumeral;
    const int kind = note_table_get_kind(pipe);
    // Entries from degrees keep the Roman numeral, and so do entries past the 12 steps of an
    // octave, which have no note to name.
    if (kind == note_table::degreeToNote || from.value >= 12)
        return from;
    from.displayStyle = NoteValue::MiddleC3; // never a number
    from.displayType = NoteValue::ScaleDegree;
    if (kind == note_table::noteToDegree) {
        from.displayType = NoteValue::PitchClass;
        // Entries count from the base, so the base goes along as an offset: with base 7, the third
        // entry has value 2 and offset 7.
        from.offset = static_cast<int>(pipe_get_param(pipe, base));
    }
    return from;
}

int getDegreeMaximum(const pipe_t &pipe)
{
    // Whatever name the expression asks for, it gets the degree count, so the expression must not
    // depend on anything else.
    const auto count = [&pipe](const QString &) { return note_table_get_degree_count(pipe); };
    return zxmetadata::evaluate(degreeMaximumExpression(), count).toInt();
}

// Gives an entry the range and the names of what it leads to in its kind of table.
QVariant outgoing(const pipe_t &pipe, OptionalNoteValue to)
{
    switch (note_table_get_kind(pipe)) {
    case note_table::scaleRemap:
        to.displayType = NoteValue::ScaleDegree;
        to.maximum = 12;
        break;
    case note_table::noteToDegree:
        to.displayType = NoteValue::RomanNumeral;
        to.maximum = getDegreeMaximum(pipe);
        break;
    default:
        to.displayType = NoteValue::PitchClass;
        to.maximum = 11;
        to.offset = static_cast<int>(pipe_get_param(pipe, base));
    }
    // Only the answer changes, not the record: a degree that a lower degree count puts out of
    // range reads as no note, but its number stays stored. In a table to notes, 12 is above the
    // maximum of 11 and becomes -1.
    if (to.value > to.maximum)
        to.value = -1;
    return QVariant::fromValue(to);
}

// The pipe that leads back: from notes to degrees, or from degrees to notes.
pipe_t reversed(const pipe_t &pipe)
{
    // Works on a copy. The new kind must be set before the loops below, because
    // usedEntries(result) depends on it.
    const bool toNotes = note_table_get_kind(pipe) == note_table::noteToDegree;
    pipe_t result = pipe;
    pipe_set_param(result, type, toNotes ? note_table::degreeToNote : note_table::noteToDegree);

    // A built-in scale may know a degree for more notes than its degrees play.
    const scale_t *const scale = note_table_find_scale(pipe);
    // Only the way from degrees to notes can use this shortcut; the other way always inverts the
    // entries one by one.
    if (scale && !toNotes) {
        pipe_set_param(result, preset, scale - builtin_scales.data());
        return result;
    }
    const auto entries = note_table_get_entries(pipe);
    // Clears first, since the copy still holds the old table and the next loop writes only the
    // entries that something leads to.
    for (int i = 0; i < usedEntries(result); ++i)
        pipe_set_param(result, firstEntry + i, noNote);
    // Walks down so that later writes come from lower entries. If notes 2 and 3 both lead to
    // degree 1, then 3 is written first and 2 replaces it.
    for (int i = usedEntries(pipe) - 1; i >= 0; --i) { // the lowest of equal entries wins
        // Also skips empty entries: 15 is below neither 12 nor a degree count of at most 15.
        if (entries[i] < usedEntries(result))
            pipe_set_param(result, firstEntry + entries[i], i);
    }
    return result;
}

// The record says which kind of table it holds: an edit can turn one into another.
class NoteTablePipe final : public BasePipe
{
public:
    using BasePipe::BasePipe;

private:
    QStringList getActions(const pipe_t &pipe) const override
    {
        if (note_table_get_kind(pipe) == note_table::scaleRemap)
            return {};
        return {"Reverse"};
    }

    ParamUpdate getAction(const pipe_t &pipe, const QString &label) const override
    {
        // Turns down unknown labels, and "Reverse" on a scale remap, which offers no actions.
        if (!getActions(pipe).contains(label))
            return {};
        const pipe_t result = reversed(pipe);
        ParamUpdate update;
        // Sends the finished entries instead of a preset, and only those that differ within the
        // length of the new table.
        for (ParamIndex i = firstEntry; i < firstEntry + usedEntries(result); ++i) {
            if (pipe_get_param(result, i) != pipe_get_param(pipe, i))
                update.changes.emplace_back(i, pipe_get_param(result, i));
        }
        update.changes.emplace_back(type, note_table_get_kind(result));
        return update;
    }

    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        if (isNatural(param))
            return note_table_is_minor_scale(pipe);
        // With seven degrees, the entries at offsets 0 to 6 are available and the rest are not.
        return !isEntry(param) || param.getParamIndex() - firstEntry < usedEntries(pipe);
    }

    QString getName(const pipe_t &pipe, const IParam &param) const override
    {
        return isEntry(param) ? noteValueText(incoming(pipe, param))
                              : BasePipe::getName(pipe, param);
    }

    QString getKey(const pipe_t &pipe, const IParam &param) const override
    {
        if (!isEntry(param))
            return BasePipe::getKey(pipe, param);
        NoteValue from = incoming(pipe, param);
        // Sets the style again because incoming() returns early for degrees without setting it. A
        // key must not vary with how notes are displayed, and the replacement below keeps "#" out
        // of it.
        from.displayStyle = NoteValue::MiddleC3;
        return noteValueText(from).replace('#', "Sharp");
    }

    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override
    {
        const QVariant value = BasePipe::getEditValue(pipe, param);
        if (isEntry(param)) {
            // A table from notes has nothing to edit past its 12 entries, so those give an invalid
            // QVariant.
            const bool isBeyondNotes =
                param.getParamIndex() > 12 && note_table_get_kind(pipe) == note_table::noteToDegree;
            return isBeyondNotes ? QVariant() : outgoing(pipe, value.value<OptionalNoteValue>());
        }
        if (param.getParamIndex() == preset) {
            ComboValue choice = value.value<ComboValue>();
            // The index is -1, meaning no selection, when no label matches the name of the scale.
            choice.value = choice.labels.indexOf(scaleName(pipe));
            return QVariant::fromValue(choice);
        }
        return value;
    }

    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() == preset)
            return scaleName(pipe);
        // Entries show their edit value, because the base class does not know the range and names
        // that outgoing() adds.
        return isEntry(param) ? getEditValue(pipe, param) : BasePipe::getDisplayValue(pipe, param);
    }

    QVariant getHeaderValue(const pipe_t &pipe, const IParam &param) const override
    {
        // In a table from degrees, the two natural switches show their hint in the header as well,
        // whether or not the scale is minor.
        return hasMinorHint(pipe, param) ? getToolTip(pipe, param)
                                         : BasePipe::getHeaderValue(pipe, param);
    }

    QVariant getToolTip(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() == preset)
            return scaleName(pipe);
        if (!hasMinorHint(pipe, param))
            return BasePipe::getToolTip(pipe, param);
        // The same switch either explains why it cannot be used or says what it does, depending on
        // the scale.
        if (!note_table_is_minor_scale(pipe))
            return QStringLiteral("Only available in Minor scale.");
        return QStringLiteral("Override %1th degree as natural.")
            .arg(param.getParamIndex() == natural6th ? 6 : 7);
    }

    static bool hasMinorHint(const pipe_t &pipe, const IParam &param)
    {
        return isNatural(param) && note_table_get_kind(pipe) == note_table::degreeToNote;
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> scaleRemap(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<NoteTablePipe>(context, scaleRemapSpecs);
}

std::unique_ptr<IModelPipe> noteLookup(const pipe_t &, const IPipeContext &context)
{
    // Same class as the scale remap; only the table of parameters differs.
    return std::make_unique<NoteTablePipe>(context, lookupSpecs);
}

} // namespace descriptors
