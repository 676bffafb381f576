/*
 * Converts between the 32-bit number a pipe stores and the typed values that views show and
 * editors change. Each codec wraps the number, its bounds and its labels into one value in
 * editValue, and stored() unwraps the edited value again. An empty result from stored() means
 * there is nothing to write. Several codecs clamp what the editor gets, so a record with a number
 * out of range can still be opened.
 */
#include "model/pipes/param_codec.h"

#include "model/pipes/value_texts.h"

#include <algorithm>
#include <cmath>

namespace {

// The selected one of `count` options.
std::optional<std::uint32_t> selectedOption(const QVariant &edited, std::size_t count)
{
    // An editor without a selection may report a negative row. It is refused before the cast,
    // which would turn it into a large index.
    const std::optional<ComboValue> choice = editedAs<ComboValue>(edited);
    if (!choice || choice->value < 0 || static_cast<std::size_t>(choice->value) >= count)
        return {};
    return choice->value;
}

} // namespace

QVariant BoolCodec::editValue(std::uint32_t stored) const
{
    // Any number but 0 counts as true.
    return QVariant::fromValue(BoolValue{stored != 0, m_trueLabel, m_falseLabel});
}

std::optional<std::uint32_t> BoolCodec::stored(const QVariant &edited) const
{
    return editedBool(edited);
}

QVariant IntegerCodec::editValue(std::uint32_t stored) const
{
    // The cast brings back negative numbers. Channels have an offset of 1, so a stored 0 is edited
    // as channel 1.
    const int value = static_cast<int>(stored) + m_offset;
    return QVariant::fromValue(
        IntegerValue(std::clamp(value, m_minimum, m_maximum), m_minimum, m_maximum));
}

QVariant IntegerCodec::displayValue(std::uint32_t stored) const
{
    if (!m_text)
        return editValue(stored);
    // Unlike the editor's value, the number within a text is not clamped, so an odd record shows
    // what it really holds.
    return QString(m_text).arg(static_cast<int>(stored) + m_offset);
}

std::optional<std::uint32_t> IntegerCodec::stored(const QVariant &edited) const
{
    const std::optional<IntegerValue> integer = editedAs<IntegerValue>(edited);
    if (!integer)
        return {};
    return integer->value - m_offset;
}

QVariant SignedCodec::displayValue(std::uint32_t stored) const
{
    // Going through editValue applies the offset and the bounds. A negative number brings its own
    // sign, and zero gets a plus.
    const int value = editValue(stored).value<IntegerValue>().value;
    return (value < 0 ? "" : "+") + QString::number(value);
}

QVariant RealCodec::editValue(std::uint32_t stored) const
{
    const double value = std::clamp(this->value(stored), m_scale.minimum, m_scale.maximum);
    return QVariant::fromValue(
        RealValue(value, m_scale.minimum, m_scale.maximum, m_scale.editorStep, m_scale.decimals));
}

QVariant RealCodec::displayValue(std::uint32_t stored) const
{
    const QString number = m_scale.isShort ? QString::number(value(stored))
                                           : QString::number(value(stored), 'f', m_scale.decimals);
    return QString::fromUtf8(m_scale.text).arg(number);
}

std::optional<std::uint32_t> RealCodec::stored(const QVariant &edited) const
{
    const std::optional<RealValue> real = editedAs<RealValue>(edited);
    if (!real)
        return {};
    // With 3.125 steps to a millisecond, 100 ms is 312.5 steps and is cut to 312. That is 99.84
    // ms, which shows as 100 without decimals.
    const double steps = real->value / m_scale.units * m_scale.steps;
    // Single precision forgives what the division lost just below a half.
    const long whole =
        std::lround(m_scale.isRounded ? static_cast<float>(steps) : std::trunc(steps));
    return std::min<long>(whole, m_scale.mostSteps);
}

QVariant PercentCodec::editValue(std::uint32_t stored) const
{
    // Adding 127, half of 255, rounds to the nearest percent: 127 of 255 is 49.8 and reads as 50
    // when the maximum is 100.
    const int percent = (static_cast<int>(stored) * m_maximum + 127) / 255;
    return QVariant::fromValue(IntegerValue(percent, 0, m_maximum));
}

QVariant PercentCodec::displayValue(std::uint32_t stored) const
{
    return QString("%1%").arg(editValue(stored).value<IntegerValue>().value);
}

std::optional<std::uint32_t> PercentCodec::stored(const QVariant &edited) const
{
    const std::optional<IntegerValue> percent = editedAs<IntegerValue>(edited);
    if (!percent)
        return {};
    // With a maximum of 100, 50 percent gives 127 for a carry of 0 and 128 for a carry of 99.
    return (percent->value * 255 + m_carry) / m_maximum;
}

QVariant NoteCodec::editValue(std::uint32_t stored) const
{
    NoteValue note;
    note.value = std::min(static_cast<int>(stored), m_maximum);
    note.maximum = m_maximum;
    note.displayType = m_displayType;
    return QVariant::fromValue(note);
}

std::optional<std::uint32_t> NoteCodec::stored(const QVariant &edited) const
{
    const std::optional<NoteValue> note = editedAs<NoteValue>(edited);
    if (!note)
        return {};
    return note->value;
}

QVariant ChoiceCodec::editValue(std::uint32_t stored) const
{
    return QVariant::fromValue(ComboValue(m_options, static_cast<int>(stored) - m_first));
}

QVariant ChoiceCodec::displayValue(std::uint32_t stored) const
{
    // A number below the first option wraps to a huge row, for which optionLabel returns an empty
    // text.
    return optionLabel(m_options, stored - m_first);
}

std::optional<std::uint32_t> ChoiceCodec::stored(const QVariant &edited) const
{
    const std::optional<std::uint32_t> option = selectedOption(edited, m_options.size());
    if (!option)
        return {};
    return *option + m_first;
}

QVariant DivisionCodec::editValue(std::uint32_t stored) const
{
    return QVariant::fromValue(timeDivisionChoice(m_ticks, static_cast<std::uint16_t>(stored)));
}

QVariant DivisionCodec::displayValue(std::uint32_t stored) const
{
    return timeDivisionLabel(static_cast<std::uint16_t>(stored));
}

std::optional<std::uint32_t> DivisionCodec::stored(const QVariant &edited) const
{
    const std::optional<std::uint32_t> option = selectedOption(edited, m_ticks.size());
    if (!option)
        return {};
    // The length itself is stored, not its row, so the list can be reordered without changing
    // records.
    return m_ticks[*option];
}

QVariant ButtonCodec::displayValue(std::uint32_t) const
{
    return QVariant::fromValue(ButtonValue{m_caption});
}
