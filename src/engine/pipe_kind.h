#pragma once

#include "engine/field.h"

#include <initializer_list>
#include <optional>
#include <span>
#include <utility>

class MidiPipes;

namespace midilib {

// The pipe that an operation of a kind works on; it owns nothing.
struct PipeContext {
    pipe_t *pipe; // the stored record, or a copy that the caller commits
    pipe_id_t id = 0;
    MidiPipes *pipes = nullptr;
};

// What a kind of pipe does. One immutable object per kind serves all pipes of that kind.
class IPipe
{
public:
    // Unknown parameters are ignored.
    virtual void setParam(const PipeContext &context, ParamIndex param,
                          std::uint32_t value) const = 0;
    // In the units that setParam takes; 0 for an unknown parameter.
    virtual std::uint32_t getParam(const PipeContext &context, ParamIndex param) const = 0;

protected:
    ~IPipe() = default;
};

// How a number changes on its way into a field, or out of it.
using Rule = std::uint32_t (*)(std::uint32_t);

inline constexpr Rule same = [](std::uint32_t value) { return value; };
inline constexpr Rule onOff = [](std::uint32_t value) -> std::uint32_t { return value != 0; };
inline constexpr Rule inverted = [](std::uint32_t value) -> std::uint32_t { return value == 0; };
inline constexpr Rule sevenBits = [](std::uint32_t value) { return value & 0x7F; };
// For counts, which are stored from 0.
inline constexpr Rule lessOne = [](std::uint32_t value) { return value ? value - 1 : 0; };
inline constexpr Rule plusOne = [](std::uint32_t value) { return value + 1; };
template <std::uint32_t maximum>
inline constexpr Rule atMost =
    [](std::uint32_t value) { return value < maximum ? value : maximum; };
template <std::uint32_t maximum>
inline constexpr Rule zeroAbove = [](std::uint32_t value) { return value <= maximum ? value : 0; };

// What a parameter stores, or a run of `count` parameters whose fields follow each other too.
struct ParamRow {
    ParamIndex param;
    Field field;
    Rule store = same;
    int count = 1;
    Rule load = same;
    std::uint32_t lowest = 0, highest = ~0u; // other values are ignored
};

// Answers bypass and the parameters of a table. A kind overrides only what its table cannot say.
class BasePipe : public IPipe
{
public:
    constexpr explicit BasePipe(std::span<const ParamRow> rows = {}) : m_rows(rows) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override;
    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override;

protected:
    ~BasePipe() = default;

private:
    std::optional<ParamRow> row(ParamIndex param) const; // the one parameter of its run

    const std::span<const ParamRow> m_rows;
};

// A kind that its table describes completely.
class TablePipe final : public BasePipe
{
public:
    using BasePipe::BasePipe;
};

// The kind of a record; null for a note table of unknown mode.
const IPipe *kindOf(const pipe_t &pipe);

} // namespace midilib

// A record with these parameters; all else is zero.
pipe_t make_pipe(int kind, std::initializer_list<std::pair<ParamIndex, std::uint32_t>> params);

// The parameters of a record that need not be stored anywhere.
std::uint32_t pipe_get_param(const pipe_t &pipe, ParamIndex param);
void pipe_set_param(pipe_t &pipe, ParamIndex param, std::uint32_t value);
