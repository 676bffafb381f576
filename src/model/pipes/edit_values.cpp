/*
 * Holds what the edit value types need beyond their fields: building and checking options,
 * measuring range lists, naming types and turning values into text. Types are told apart by their
 * exact metatype, so inheritance plays no part.
 */
#include "model/pipes/edit_values.h"

#include "model/pipes/value_texts.h"

#include <algorithm>

int NoteValue::effectiveDisplayStyle() const
{
    return displayStyle == ApplicationStyle ? noteDisplayStyle() : displayStyle;
}

// Labels and tokens are filled side by side, so one index serves both. Any negative value becomes
// -1, for none.
ComboValue::ComboValue(OptionTable options, int value) : value(std::max(value, -1))
{
    for (const Option &option : options) {
        labels << option.label;
        tokens << option.token;
    }
}

Result<> ComboValue::checkTokens(bool requireSelection) const
{
    if (tokens.isEmpty() || tokens.size() != labels.size())
        return failed("Missing or mismatched machine option tokens");
    // removeDuplicates works on a copy and returns how many entries it dropped: "a", "b", "a"
    // gives 1.
    if (tokens.contains(QString()) || QStringList(tokens).removeDuplicates() > 0)
        return failed("Empty or duplicate machine option token");
    if (requireSelection && (value < 0 || value >= tokens.size()))
        return failed("Invalid selected machine option index");
    return {};
}

std::size_t RangeValue::packedSize() const
{
    std::size_t size = 0;
    // The items 5 to 5 and 10 to 20 take 1 + 2 = 3 bytes.
    for (const auto [low, high] : items)
        size += low == high ? 1 : 2;
    return size;
}

QString editValueTypeName(const QVariant &value)
{
    // A type without a row here is reported as "unknown".
    const std::pair<int, const char *> names[] = {
        {qMetaTypeId<IntegerValue>(),      "integer"      },
        {qMetaTypeId<RealValue>(),         "real"         },
        {qMetaTypeId<PortValue>(),         "port"         },
        {qMetaTypeId<BoolValue>(),         "boolean"      },
        {qMetaTypeId<ButtonValue>(),       "button"       },
        {qMetaTypeId<ComboValue>(),        "choice"       },
        {qMetaTypeId<OptionalNoteValue>(), "optional-note"},
        {qMetaTypeId<NoteValue>(),         "note"         },
        {qMetaTypeId<RangeValue>(),        "range-list"   },
    };
    for (const auto &[type, name] : names) {
        if (value.userType() == type)
            return name;
    }
    return QStringLiteral("unknown");
}

bool editedBool(const QVariant &value)
{
    // QVariant's own toBool does not know this type, so the flag is taken out by hand.
    if (value.userType() == qMetaTypeId<BoolValue>())
        return value.value<BoolValue>().value;
    return value.toBool();
}

void registerEditorValueTypes()
{
    QMetaType::registerConverter<IntegerValue, QString>(
        [](const IntegerValue &integer) { return QString::number(integer.value); });
    QMetaType::registerConverter<NoteValue, QString>(noteValueText);
    // Needed although the type derives from NoteValue, as converters are found by exact type.
    QMetaType::registerConverter<OptionalNoteValue, QString>(optionalNoteValueText);
}
