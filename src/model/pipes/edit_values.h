#pragma once

#include "core/result.h"
#include "engine/pipe.h"
#include "model/enum_definition.h"
#include "model/pipes/option_table.h"

#include <QMetaType>
#include <QSet>
#include <QStringList>
#include <QVariant>

#include <memory>
#include <optional>
#include <vector>

// What a parameter's editor edits: the type says which editor, the fields its bounds and looks.
// The same types travel back with the edited value.

struct IntegerValue {
    IntegerValue() = default;
    IntegerValue(int value, int bound1, int bound2)
        : value(value), minimum(std::min(bound1, bound2)), maximum(std::max(bound1, bound2))
    {}

    int value = 0, minimum = 0, maximum = 0;
};

struct BoolValue {
    bool value = false;
    const char *trueLabel = "Yes", *falseLabel = "No";
};

struct RealValue {
    RealValue() = default;
    RealValue(double value, double bound1, double bound2, double step, int decimals)
        : value(value), minimum(std::min(bound1, bound2)), maximum(std::max(bound1, bound2)),
          step(step), decimals(decimals)
    {}

    double value = 0, minimum = 0, maximum = 0, step = 1;
    int decimals = 1; // shown, and kept in JSON
};

struct NoteValue {
    enum DisplayType { PitchClass, FullNote, ScaleDegree, RomanNumeral };
    enum DisplayStyle { ApplicationStyle = -1, Numbers, MiddleC5, MiddleC4, MiddleC3 };

    int value = 0, minimum = 0, maximum = 0;
    int displayType = FullNote;
    int displayStyle = ApplicationStyle;
    int offset = 0; // added to the value before it is shown

    int effectiveDisplayStyle() const; // never ApplicationStyle
};

// A note, or -1 for off.
struct OptionalNoteValue : NoteValue {
    OptionalNoteValue() { value = -1; }
    explicit OptionalNoteValue(const NoteValue &note) : NoteValue(note) {}
};

struct PortValue {
    port_t port = 0;
};

struct ButtonValue {
    const char *caption = "Uninitialized";
};

struct ComboValue {
    ComboValue() = default;
    ComboValue(QStringList labels, QStringList tokens, int value)
        : labels(std::move(labels)), value(std::max(value, -1)), tokens(std::move(tokens))
    {}
    ComboValue(OptionTable options, int value);

    // Whether the tokens can be used in JSON.
    Result<> checkTokens(bool requireSelection) const;

    QStringList labels;
    int value = 0;             // -1: none
    QStringList tokens;        // what JSON calls the options
    QSet<int> disabledOptions; // shown but not selectable
    QSet<int> extraOptions;    // left out of the parameter metadata
};

// Single values and ranges, packed into a few bytes of the record.
struct RangeValue {
    struct Range {
        std::uint8_t low, high; // equal for a single value
        friend bool operator==(const Range &, const Range &) = default;
        friend auto operator<=>(const Range &, const Range &) = default;
    };

    std::size_t packedSize() const; // a byte for a single value, two for a range

    std::size_t capacity = 0; // bytes in the record
    std::uint8_t minimum = 0, maximum = 0;
    bool showNotes = false;
    std::vector<Range> items;
};

struct PipeParamDependencies {
    QList<int> prerequisites; // the parameters that decide what this one means
    bool all = false;         // a change of this one may change every other
};

// The JSON word for the type: "integer", "real", ... or "unknown".
QString editValueTypeName(const QVariant &value);
// A plain bool or a BoolValue.
bool editedBool(const QVariant &value);
// Lets variants of numbers and notes turn into text. Called once at start.
void registerEditorValueTypes();

Q_DECLARE_METATYPE(IntegerValue)
Q_DECLARE_METATYPE(BoolValue)
Q_DECLARE_METATYPE(RealValue)
Q_DECLARE_METATYPE(NoteValue)
Q_DECLARE_METATYPE(OptionalNoteValue)
Q_DECLARE_METATYPE(PortValue)
Q_DECLARE_METATYPE(ButtonValue)
Q_DECLARE_METATYPE(ComboValue)
Q_DECLARE_METATYPE(RangeValue)
Q_DECLARE_METATYPE(EnumDefinitionPtr)
Q_DECLARE_METATYPE(PipeParamDependencies)

// The edited value, when it has this type.
template <typename Value> std::optional<Value> editedAs(const QVariant &edited)
{
    if (edited.userType() != qMetaTypeId<Value>())
        return {};
    return edited.value<Value>();
}

// Calls `visit` with the value in its own type; false when that is none of the edit values.
template <typename Visit> bool visitEditValue(const QVariant &value, const Visit &visit)
{
    const auto visitAs = [&visit](auto typed) {
        if (typed)
            visit(*typed);
        return typed.has_value();
    };
    return visitAs(editedAs<IntegerValue>(value)) || visitAs(editedAs<RealValue>(value)) ||
           visitAs(editedAs<PortValue>(value)) || visitAs(editedAs<BoolValue>(value)) ||
           visitAs(editedAs<ButtonValue>(value)) || visitAs(editedAs<ComboValue>(value)) ||
           visitAs(editedAs<OptionalNoteValue>(value)) || visitAs(editedAs<NoteValue>(value)) ||
           visitAs(editedAs<RangeValue>(value));
}
