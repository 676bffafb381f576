/*
 * Reads typed text into a sorted list of ranges. A pattern picks the items out of the text, both
 * ends go through NoteValueValidator with the given bounds, and what remains is merged and
 * measured against the capacity. The state shown while typing comes from the same parse.
 */
#include "model/pipes/range_value_validator.h"

#include "model/pipes/note_value_validator.h"

#include <QRegularExpression>

#include <algorithm>

namespace {

using Ranges = std::vector<RangeValue::Range>;

// Values and ranges at the start and behind commas; all other text is passed over.
QRegularExpression itemPattern(const char *value)
{
    return QRegularExpression(QString("(?:^|,)(%1)(?:-(%1))?").arg(value));
}

// Ranges that overlap or touch become one.
Ranges merged(Ranges ranges)
{
    // Once sorted, a range needs comparing with the last result only: 4-6 after 1-3 gives 1-6,
    // since 4 <= 3 + 1.
    std::ranges::sort(ranges);
    Ranges result;
    for (const RangeValue::Range range : ranges) {
        if (!result.empty() && range.low <= result.back().high + 1)
            result.back().high = std::max(result.back().high, range.high);
        else
            result.push_back(range);
    }
    return result;
}

} // namespace

RangeValueValidator::RangeValueValidator(const RangeValue &limits) : m_limits(limits) {}

std::optional<RangeValue> RangeValueValidator::parse(const QString &text, bool *isAllRead) const
{
    // In a note, 10 is tried before the single digit, so that "C10" is not read as "C1" with a 0
    // left over.
    static const QRegularExpression numbers = itemPattern("\\d+"),
                                    notes = itemPattern("\\d+|[A-G]#?(?:10|-?[0-9])");
    // Behind a sign more will follow, and a note begins with letters.
    static const QRegularExpression begunNumber("[,-]$"), begunNote("(?:^|[,-])(?:[A-G]#?-?)?$");
    RangeValue result = m_limits;
    result.items.clear();
    const QString items = asNoteText(text);
    QRegularExpressionMatchIterator found =
        (m_limits.showNotes ? notes : numbers).globalMatch(items);
    int lettersRead = 0;
    while (found.hasNext()) {
        const QRegularExpressionMatch item = found.next();
        const auto first = parseEnd(item.captured(1));
        const auto last = item.lastCapturedIndex() < 2 ? first : parseEnd(item.captured(2));
        if (!first || !last)
            continue;
        // Ends typed in reverse are accepted: "5-2" gives 2-5.
        result.items.push_back({std::min(*first, *last), std::max(*first, *last)});
        lettersRead += item.capturedLength();
    }
    if (isAllRead) {
        // In "1,5-" the items cover 3 characters and the begun pattern covers the last, which
        // makes all 4.
        const QRegularExpression &begun = m_limits.showNotes ? begunNote : begunNumber;
        *isAllRead = lettersRead + begun.match(items).capturedLength() == items.size();
    }
    result.items = merged(std::move(result.items));
    // Measured after merging, which can shorten the list.
    if (result.packedSize() > result.capacity)
        return {};
    return result;
}

std::optional<std::uint8_t> RangeValueValidator::parseEnd(const QString &text) const
{
    NoteValue bounds;
    bounds.minimum = m_limits.minimum;
    bounds.maximum = m_limits.maximum;
    return NoteValueValidator(bounds).parse(text);
}

QValidator::State RangeValueValidator::validate(QString &text, int &) const
{
    // Intermediate rather than Invalid, so that a list that is too long can still be edited.
    return parse(text) ? Acceptable : Intermediate;
}
