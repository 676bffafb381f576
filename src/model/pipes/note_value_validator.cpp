/*
 * Turns typed text into the number of a note, a scale degree or a numeral, and tells the editor
 * whether the text is finished. shownNumber reads the text as it is displayed; parse then takes
 * off the offset and checks the bounds. validate accepts exactly what parse can read, and leaves
 * text that fixup could repair as Intermediate. As parse is virtual, the optional validator's
 * "Off" passes through the same checks.
 */
#include "model/pipes/note_value_validator.h"

#include "model/pipes/note_names.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

bool isOff(const QString &text) { return text.trimmed().compare("off", Qt::CaseInsensitive) == 0; }

std::optional<int> indexOf(std::span<const char *const> names, const QString &name)
{
    const auto found = std::ranges::find_if(names, [&name](const char *n) { return name == n; });
    if (found == names.end())
        return {};
    return static_cast<int>(found - names.begin());
}

// "C#4" in the given style; the first octave is -2, -1 or 0.
std::optional<int> noteWithOctave(const QString &text, int style)
{
    static const QRegularExpression pattern("^([A-G]#?)(10|-?[0-9])$");
    const QRegularExpressionMatch match = pattern.match(text);
    // Text that does not match captures nothing, and an empty name is in no table, so this lookup
    // rejects it too.
    const std::optional<int> name = indexOf(noteNames, match.captured(1));
    if (!name)
        return {};
    // With -1 as the first octave, "C#4" is (4 + 1) * 12 + 1 = 61. The style for plain numbers
    // counts octaves as MiddleC4 does.
    const int firstOctave =
        NoteValue::MiddleC5 - (style == NoteValue::Numbers ? NoteValue::MiddleC4 : style);
    return (match.captured(2).toInt() - firstOctave) * 12 + *name;
}

std::optional<int> shownNumber(const QString &text, const NoteValue &note)
{
    const QString name = asNoteText(text);
    const int style = note.effectiveDisplayStyle();
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    // Numerals go first because the tables overlap: "V" is 4 as a numeral but 7 as a scale degree.
    if (note.displayType == NoteValue::RomanNumeral && (!isNumber || style != NoteValue::Numbers))
        return indexOf(romanNumerals, name);
    if (const auto degree = indexOf(scaleDegrees, name))
        return degree;
    if (const auto pitchClass = indexOf(noteNames, name))
        return pitchClass;
    return isNumber ? number : noteWithOctave(text, style);
}

} // namespace

QString asNoteText(const QString &typed)
{
    QString text = typed.toUpper().remove(' ');
    for (QChar &letter : text) {
        // Digits of other scripts become ASCII, the only ones the octave pattern takes.
        if (letter.isDigit())
            letter = QChar('0' + letter.digitValue());
    }
    return text;
}

std::optional<int> NoteValueValidator::parse(const QString &text) const
{
    const std::optional<int> shown = shownNumber(text, m_note);
    if (!shown)
        return {};
    // The wider type keeps the subtraction from overflowing on very large typed numbers.
    qint64 value = qint64{*shown} - m_note.offset;
    // With an offset of 2, "C" gives 0 - 2 = -2 and so 10. A number typed as negative is not
    // wrapped.
    if (m_note.displayType == NoteValue::PitchClass && value < 0 && *shown >= 0)
        value += 12; // names below the offset belong to the next octave
    if (value < m_note.minimum || value > m_note.maximum)
        return {};
    return static_cast<int>(value);
}

QValidator::State NoteValueValidator::validate(QString &text, int &) const
{
    if (parse(text))
        return Acceptable;
    // Up to three characters may still grow into a note. Longer text must be readable once
    // normalized, as "c#-1" is after its letter becomes a capital.
    return text.size() <= 3 || parse(asNoteText(text)) ? Intermediate : Invalid;
}

void NoteValueValidator::fixup(QString &text) const { text = asNoteText(text); }

std::optional<int> OptionalNoteValueValidator::parse(const QString &text) const
{
    // The -1 skips the bounds, so it is accepted whatever the minimum is.
    return isOff(text) ? -1 : NoteValueValidator::parse(text);
}

QValidator::State OptionalNoteValueValidator::validate(QString &text, int &position) const
{
    const State state = NoteValueValidator::validate(text, position);
    // Blanks around the word count towards the length: "  of" has four characters and would
    // otherwise be refused before the last letter.
    const bool beginsOff = QString("off").startsWith(text.trimmed(), Qt::CaseInsensitive);
    return state == Invalid && beginsOff ? Intermediate : state;
}

void OptionalNoteValueValidator::fixup(QString &text) const
{
    text = text.trimmed();
    if (!isOff(text))
        NoteValueValidator::fixup(text);
}
