/*
 * Gives the kinds their default behaviour, driven by a table of parameter rows, and offers free
 * functions that work on a bare record. A read or write looks up the row, which names the bits and
 * converts between the stored and the outer value. Bypass has no row and is handled before each
 * lookup.
 */
#include "engine/pipe_kind.h"

#include "engine/kind_params.h"
#include "engine/midi_pipes.h"

namespace midilib {

std::optional<ParamRow> BasePipe::row(ParamIndex param) const
{
    for (const ParamRow &run : m_rows) {
        const int place = param - run.param;
        if (place < 0 || place >= run.count)
            continue;
        // A row can stand for a run of equal fields packed one after another. With bit 4 and width
        // 7, the third field (place 2) starts at bit 18, so two bytes further on at bit 2.
        const int bit = run.field.bit + place * run.field.width;
        ParamRow one = run;
        one.param = param;
        one.count = 1;
        one.field.byte += bit / 8;
        one.field.bit = bit % 8;
        return one;
    }
    return {};
}

void BasePipe::setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const
{
    if (param == bypassParam)
        return pipe_set_bypassed(*context.pipe, value != 0);
    const auto found = row(param);
    // A value out of range is dropped, not clamped, and the record stays as it was.
    if (found && value >= found->lowest && value <= found->highest)
        found->field.write(*context.pipe, found->store(value));
}

std::uint32_t BasePipe::getParam(const PipeContext &context, ParamIndex param) const
{
    if (param == bypassParam)
        return pipe_is_bypassed(*context.pipe);
    const auto found = row(param);
    return found ? found->load(found->field.read(*context.pipe)) : 0;
}

void BasePipe::process(const PipeContext &context, const midi_event_t &event) const
{
    context.send(event);
}

bool BasePipe::applyMapping(const PipeContext &context, const ParamMapping &mapping,
                            std::uint8_t value) const
{
    const auto mapped = mappedValue(*context.pipe, mapping.parameter, value);
    // An unchanged value counts as not applied, so a repeated controller value writes nothing.
    if (!mapped || *mapped == getParam(context, mapping.parameter))
        return false;
    context.pipes->setParam(context, mapping.parameter, *mapped);
    return true;
}

std::optional<std::uint32_t> BasePipe::mappedValue(const pipe_t &, ParamIndex param,
                                                   std::uint8_t control) const
{
    if (param == bypassParam)
        return upperHalf(control);
    const auto found = row(param);
    return found && found->mapping ? std::optional(found->mapping(control)) : std::nullopt;
}

} // namespace midilib

pipe_t make_pipe(int kind, std::initializer_list<std::pair<ParamIndex, std::uint32_t>> params)
{
    pipe_t pipe;
    // The kind goes in first, because pipe_set_param picks its handler from the record.
    pipe[10] = static_cast<std::uint8_t>(kind);
    for (const auto &[param, value] : params)
        pipe_set_param(pipe, param, value);
    return pipe;
}

std::uint32_t pipe_get_param(const pipe_t &pipe, ParamIndex param)
{
    const midilib::IPipe *const kind = midilib::kindOf(pipe);
    // The context wants a writable record, so a copy stands in for the const one. Its other
    // pointers are null.
    pipe_t copy = pipe;
    return kind ? kind->getParam({.pipe = &copy}, param) : 0;
}

void pipe_set_param(pipe_t &pipe, ParamIndex param, std::uint32_t value)
{
    if (const midilib::IPipe *const kind = midilib::kindOf(pipe))
        kind->setParam({.pipe = &pipe}, param, value);
}
