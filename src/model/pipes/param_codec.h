#pragma once

#include "model/pipes/edit_values.h"

#include <optional>

// Turns the stored number of a parameter into what people see and edit, and an edited value back.
// Codecs are constants that many parameters share.
class ParamCodec
{
public:
    virtual QVariant editValue(std::uint32_t stored) const = 0;
    virtual QVariant displayValue(std::uint32_t stored) const { return editValue(stored); }
    // Empty when the value names nothing that can be stored.
    virtual std::optional<std::uint32_t> stored(const QVariant &edited) const = 0;

protected:
    ~ParamCodec() = default;
};

class BoolCodec final : public ParamCodec
{
public:
    constexpr explicit BoolCodec(const char *trueLabel = "Yes", const char *falseLabel = "No")
        : m_trueLabel(trueLabel), m_falseLabel(falseLabel)
    {}
    QVariant editValue(std::uint32_t stored) const override;
    std::optional<std::uint32_t> stored(const QVariant &edited) const override;

private:
    const char *m_trueLabel, *m_falseLabel;
};

// A number that is stored as it is, or less `offset` (channels are shown from 1). It is shown
// within `text`, when there is one.
class IntegerCodec final : public ParamCodec
{
public:
    constexpr IntegerCodec(int minimum, int maximum, int offset = 0, const char *text = nullptr)
        : m_minimum(minimum), m_maximum(maximum), m_offset(offset), m_text(text)
    {}
    QVariant editValue(std::uint32_t stored) const override; // kept within the bounds
    QVariant displayValue(std::uint32_t stored) const override;
    std::optional<std::uint32_t> stored(const QVariant &edited) const override;

private:
    int m_minimum, m_maximum, m_offset;
    const char *m_text;
};

// As IntegerCodec, shown with its sign: "+7", "-5", "+0".
class SignedCodec final : public ParamCodec
{
public:
    constexpr SignedCodec(int minimum, int maximum, int offset = 0)
        : m_integer(minimum, maximum, offset)
    {}
    QVariant editValue(std::uint32_t stored) const override { return m_integer.editValue(stored); }
    QVariant displayValue(std::uint32_t stored) const override;
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        return m_integer.stored(edited);
    }

private:
    IntegerCodec m_integer;
};

// A quantity that is stored in steps: `steps` of them make `units`.
class RealCodec final : public ParamCodec
{
public:
    struct Scale {
        double units = 1, steps;
        double minimum, maximum, editorStep = 1;
        int decimals;
        const char *text;              // shows the value
        bool isShort = false;          // shown with 6 digits at most, else with all decimals
        bool isRounded = false;        // to the nearest step, else down
        std::uint32_t mostSteps = ~0u; // that the record can hold
    };

    constexpr explicit RealCodec(const Scale &scale) : m_scale(scale) {}
    QVariant editValue(std::uint32_t stored) const override; // kept within the bounds
    QVariant displayValue(std::uint32_t stored) const override;
    std::optional<std::uint32_t> stored(const QVariant &edited) const override;

private:
    double value(std::uint32_t stored) const { return stored / m_scale.steps * m_scale.units; }

    Scale m_scale;
};

// A byte that people see as a share: 255 is `maximum` percent.
class PercentCodec final : public ParamCodec
{
public:
    // An edit is cut to a whole byte after `carry` / `maximum` is added.
    constexpr PercentCodec(int maximum, int carry) : m_maximum(maximum), m_carry(carry) {}
    QVariant editValue(std::uint32_t stored) const override;
    QVariant displayValue(std::uint32_t stored) const override;
    std::optional<std::uint32_t> stored(const QVariant &edited) const override;

private:
    int m_maximum, m_carry;
};

// A MIDI note, or what else the display types name.
class NoteCodec final : public ParamCodec
{
public:
    constexpr explicit NoteCodec(int maximum = 127, int displayType = NoteValue::FullNote)
        : m_maximum(maximum), m_displayType(displayType)
    {}
    QVariant editValue(std::uint32_t stored) const override;
    std::optional<std::uint32_t> stored(const QVariant &edited) const override;

private:
    int m_maximum, m_displayType;
};

// One of the options; the first is stored as `first`.
class ChoiceCodec final : public ParamCodec
{
public:
    constexpr explicit ChoiceCodec(const OptionTable &options, int first = 0)
        : m_options(options), m_first(first)
    {}
    QVariant editValue(std::uint32_t stored) const override;
    QVariant displayValue(std::uint32_t stored) const override; // the label
    std::optional<std::uint32_t> stored(const QVariant &edited) const override;

private:
    const OptionTable &m_options;
    int m_first;
};

// A length in MIDI clocks, chosen among `ticks`.
class DivisionCodec final : public ParamCodec
{
public:
    constexpr explicit DivisionCodec(std::span<const std::uint16_t> ticks) : m_ticks(ticks) {}
    QVariant editValue(std::uint32_t stored) const override;
    QVariant displayValue(std::uint32_t stored) const override;
    std::optional<std::uint32_t> stored(const QVariant &edited) const override;

private:
    const std::span<const std::uint16_t> m_ticks;
};

// A button: nothing to store.
class ButtonCodec final : public ParamCodec
{
public:
    constexpr explicit ButtonCodec(const char *caption) : m_caption(caption) {}
    QVariant editValue(std::uint32_t) const override { return {}; }
    QVariant displayValue(std::uint32_t) const override;
    std::optional<std::uint32_t> stored(const QVariant &) const override { return {}; }

private:
    const char *m_caption;
};

namespace codecs {

inline constexpr BoolCodec yesNo, onOff{"On", "Off"};
inline constexpr IntegerCodec sevenBits{0, 127}, channel{1, 16, 1};
inline constexpr NoteCodec note;

// A time that is stored in 16 bits, in steps of 320 microseconds.
constexpr RealCodec milliseconds(double minimum, double maximum)
{
    return RealCodec({.steps = 3.125,
                      .minimum = minimum,
                      .maximum = maximum,
                      .decimals = 0,
                      .text = "%1 ms",
                      .mostSteps = 0xFFFF});
}

} // namespace codecs
