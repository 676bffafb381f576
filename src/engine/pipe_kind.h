#pragma once

#include "engine/field.h"
#include "engine/param_mapping.h"
#include "engine/pipe_context.h"

#include <initializer_list>
#include <optional>
#include <span>
#include <utility>

namespace midilib {

// What a kind of pipe does. One immutable object per kind serves all pipes of that kind.
class IPipe
{
public:
    // Unknown parameters are ignored.
    virtual void setParam(const PipeContext &context, ParamIndex param,
                          std::uint32_t value) const = 0;
    // In the units that setParam takes; 0 for an unknown parameter.
    virtual std::uint32_t getParam(const PipeContext &context, ParamIndex param) const = 0;

    // Only a running pipeline calls process, applyMapping and tick: their context is live.

    // Sends on what the pipe lets through of an event, and whatever it makes of it.
    virtual void process(const PipeContext &context, const midi_event_t &event) const = 0;
    // Gives the mapped parameter the value of a control, 0-127. False: nothing changed.
    virtual bool applyMapping(const PipeContext &context, const ParamMapping &mapping,
                              std::uint8_t value) const = 0;
    // For active pipes of the timed kinds. The time since the last tick is in 320 microseconds.
    virtual void tick(const PipeContext &context, std::uint8_t elapsed) const = 0;

protected:
    ~IPipe() = default;
};

// How a number changes on its way into a field, or out of it.
using Rule = std::uint32_t (*)(std::uint32_t);

inline constexpr Rule same = [](std::uint32_t value) { return value; };
inline constexpr Rule onOff = [](std::uint32_t value) -> std::uint32_t { return value != 0; };
inline constexpr Rule inverted = [](std::uint32_t value) -> std::uint32_t { return value == 0; };
inline constexpr Rule fourBits = [](std::uint32_t value) { return value & 0x0F; };
inline constexpr Rule sevenBits = [](std::uint32_t value) { return value & 0x7F; };
// For counts, which are stored from 0.
inline constexpr Rule lessOne = [](std::uint32_t value) { return value ? value - 1 : 0; };
inline constexpr Rule plusOne = [](std::uint32_t value) { return value + 1; };
template <std::uint32_t maximum>
inline constexpr Rule atMost =
    [](std::uint32_t value) { return value < maximum ? value : maximum; };
template <std::uint32_t maximum>
inline constexpr Rule zeroAbove = [](std::uint32_t value) { return value <= maximum ? value : 0; };

// Rules for the value of a control, 0-127.
// Which of `count` equal parts of the control's range the value lies in.
template <std::uint32_t count>
inline constexpr Rule choiceOf =
    [](std::uint32_t value) { return (value * count + count / 2) >> 7; };
inline constexpr Rule upperHalf = choiceOf<2>;
inline constexpr Rule oneTo16 = [](std::uint32_t value) { return choiceOf<16>(value) + 1; };
// The range stretched to 0-maximum.
template <std::uint32_t maximum>
inline constexpr Rule upTo = [](std::uint32_t value) { return (value * maximum + 126) / 127; };
inline constexpr Rule fromCentre = [](std::uint32_t value) { return value - 64; };
template <std::uint32_t numerator, std::uint32_t denominator>
inline constexpr Rule fraction =
    [](std::uint32_t value) { return value * numerator / denominator; };

// For times: the lower end of the range has the finer steps.
template <std::uint32_t lowest, std::uint32_t highest>
inline constexpr Rule squared =
    [](std::uint32_t value) { return lowest + (highest - lowest) * value * value / (127 * 127); };

inline constexpr Rule unmapped = nullptr; // no control can change the parameter

// What a parameter stores, or a run of `count` parameters whose fields follow each other too.
struct ParamRow {
    ParamIndex param;
    Field field;
    Rule store = same;
    Rule mapping = unmapped; // what the value of a control becomes
    int count = 1;
    Rule load = same;
    std::uint32_t lowest = 0, highest = ~0u; // other values are ignored
};

// Answers bypass and the parameters of a table, and lets events through. A kind overrides only what
// its table cannot say.
class BasePipe : public IPipe
{
public:
    constexpr explicit BasePipe(std::span<const ParamRow> rows = {}) : m_rows(rows) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override;
    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override;
    void process(const PipeContext &context, const midi_event_t &event) const override;
    bool applyMapping(const PipeContext &context, const ParamMapping &mapping,
                      std::uint8_t value) const override;
    void tick(const PipeContext &, std::uint8_t) const override {}

protected:
    ~BasePipe() = default;

    // What the value of a control, 0-127, becomes for a parameter, in the units of setParam. To be
    // overridden where it depends on the record.
    virtual std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                                     std::uint8_t control) const;

private:
    std::optional<ParamRow> row(ParamIndex param) const; // of a run: cut down to this parameter

    const std::span<const ParamRow> m_rows;
};

// The kind of a record; null for a note table of unknown mode.
const IPipe *kindOf(const pipe_t &pipe);

} // namespace midilib

// A record with these parameters; all else is zero.
pipe_t make_pipe(int kind, std::initializer_list<std::pair<ParamIndex, std::uint32_t>> params);

// The parameters of a record that need not be stored anywhere.
std::uint32_t pipe_get_param(const pipe_t &pipe, ParamIndex param);
void pipe_set_param(pipe_t &pipe, ParamIndex param, std::uint32_t value);
