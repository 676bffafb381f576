#include "engine/pipe_graph.h"

#include "engine/kind_params.h"
#include "engine/kinds/transform_pipe.h"
#include "engine/pipe_kind.h"
#include "engine/virtual_routing.h"

#include <algorithm>

namespace {

constexpr int noList = -1;

int listOf(const pipe_t &pipe)
{
    if (pipe.kind() == kind::input)
        return pipe_get_port(pipe);
    return pipe_is_listed(pipe) ? MidiPipes::portlessList : noList;
}

// Of the kinds that do not end notes when they begin to take their Note Offs away.
bool takesNoteOffs(const pipe_t &pipe)
{
    if (!pipe.isActive())
        return false;
    switch (pipe.kind()) {
    case kind::filterType:
        return pipe_get_param(pipe, filter_param::first + filter_type::noteOff) != 0;
    case kind::filterRangeNotes: // An empty list of notes that may pass
        return pipe_get_param(pipe, range_filter_param::dropInRange) == 0 &&
               pipe_get_param(pipe, range_filter_param::ranges) == 0;
    case kind::transform:
        return transform_changes_notes(pipe);
    case kind::arpeggiator:
        return true;
    default:
        return false;
    }
}

// An octave range is set by a number that is eight more than its octaves. But the device compares
// the number with its octaves: having 4 of them, it ignores the 4 that stands for 4 downwards.
constexpr std::uint32_t noOctaves = 8;
bool isIgnoredByDevice(const pipe_t &pipe, ParamIndex param, std::uint32_t value)
{
    return pipe.kind() == kind::arpeggiator && param == repeater_param::octaveRange &&
           pipe_get_param(pipe, param) == value + noOctaves;
}

bool strandsNotes(const pipe_t &before, const pipe_t &after)
{
    if (after.kind() == kind::transform && before != after)
        return takesNoteOffs(before) || takesNoteOffs(after);
    return !takesNoteOffs(before) && takesNoteOffs(after);
}

} // namespace

pipe_id_t PipeGraph::insertPipe(pipe_id_t after, pipe_t record)
{
    const bool startsChain = after == 0;
    pipe_set_modifier_form(record, !startsChain);
    const pipe_id_t id = freeSlot();
    if (id == 0 || record.kind() == 0 || pipe_is_generator(record) != startsChain)
        return 0;
    if (!startsChain && (!m_pipes->isValidId(after) || m_pipes->pipe(after).kind() == 0))
        return 0;

    // A chain may end at an empty slot. It must not run on into the pipe that gets the slot.
    while (const pipe_id_t stale = previousPipe(id))
        linkInChain(stale, 0);
    if (startsChain) {
        record.setNext(0);
        record[1] = freeGeneratorOrder();
    } else {
        record.setNext(m_pipes->pipe(after).next());
        linkInChain(after, id);
    }
    enterList(id, record);
    record.setBroken(closesLoop(id, record));
    m_pipes->setPipe(id, record);
    return id;
}

bool PipeGraph::removePipe(pipe_id_t id)
{
    if (!m_pipes->isValidId(id) || m_pipes->pipe(id).kind() == 0)
        return false;
    if (!pipe_is_generator(m_pipes->pipe(id))) {
        linkInChain(previousPipe(id), m_pipes->pipe(id).next());
        emptySlot(id);
        return true;
    }
    // An emptied slot has no successor, so that even a ring comes to an end.
    while (m_pipes->isValidId(id)) {
        const pipe_id_t next = m_pipes->pipe(id).next();
        emptySlot(id);
        id = next;
    }
    return true;
}

void PipeGraph::endNotes(pipe_id_t generator)
{
    const pipe_t &input = m_pipes->pipe(generator);
    // A new pipeline gets its output last. Until then it plays nothing.
    if (input.kind() != kind::input || !input.isActive() || outputOfChain(*m_pipes, generator) == 0)
        return;
    bypassForMoment(generator);
}

void PipeGraph::bypassForMoment(pipe_id_t id)
{
    for (const bool bypassed : {true, false})
        m_pipes->setParam(id, bypassParam, bypassed);
}

void PipeGraph::setParam(midilib::PipeContext context, ParamIndex param, std::uint32_t value)
{
    pipe_t record = *context.pipe;
    const bool isRouted = pipe_has_port(record);
    // The kind changes a copy: to leave its port list, the stored pipe must still name its old
    // port.
    if (isRouted)
        context.pipe = &record;
    m_pipes->setParam(context, param, value);
    if (isRouted)
        updateRouting(context.id, record);
}

void PipeGraph::setParams(pipe_id_t id,
                          const std::vector<std::pair<ParamIndex, std::uint32_t>> &changes)
{
    const pipe_t before = m_pipes->pipe(id);
    for (const auto &[param, value] : changes) {
        if (isIgnoredByDevice(m_pipes->pipe(id), param, value))
            setParam(id, param, noOctaves);
        setParam(id, param, value);
    }
    if (!strandsNotes(before, m_pipes->pipe(id)))
        return;
    if (before.kind() != kind::arpeggiator) {
        endNotes(generatorOf(id));
        return;
    }
    // The Arpeggiator goes on with the keys that are down. It must not hear that their notes end.
    const pipe_id_t output = outputOfChain(*m_pipes, id);
    if (output != 0 && m_pipes->pipe(output).isActive())
        bypassForMoment(output);
}

void PipeGraph::updateRouting(pipe_id_t id, pipe_t record)
{
    const pipe_t stored = m_pipes->pipe(id);
    const bool startsChain = pipe_is_generator(stored);
    if (pipe_is_generator(record) != startsChain)
        pipe_set_modifier_form(record, !startsChain);
    if (!m_pipes->isValidId(id) || stored.kind() == 0 || record.kind() == 0 ||
        pipe_is_generator(record) != startsChain)
        return;

    record.setNext(stored.next());
    if (startsChain)
        record[1] = generator_get_order(stored);
    if (listOf(record) != listOf(stored)) {
        leaveList(id);
        enterList(id, record);
    } else if (pipe_is_listed(record)) {
        pipe_set_list_next(record, pipe_get_list_next(stored));
    }
    record.setBroken(closesLoop(id, record));
    m_pipes->setPipe(id, record);
}

void PipeGraph::sortList(int list, const std::vector<pipe_id_t> &order)
{
    std::array<int, MidiPipes::maxSlots> places{}; // in the order, from 1; 0: not in it
    int place = 0;
    for (const pipe_id_t id : order)
        places[id] = ++place;
    std::vector<pipe_id_t> pipes, sorted;
    std::ranges::copy(m_pipes->portList(list), std::back_inserter(pipes));
    std::ranges::copy_if(pipes, std::back_inserter(sorted),
                         [&places](pipe_id_t id) { return places[id] != 0; });
    std::ranges::sort(sorted, {}, [&places](pipe_id_t id) { return places[id]; });

    auto next = sorted.begin();
    pipe_id_t previous = 0;
    for (const pipe_id_t present : pipes) {
        const pipe_id_t id = places[present] != 0 ? *next++ : present;
        linkInList(list, std::exchange(previous, id), id);
    }
    linkInList(list, previous, 0);
}

pipe_id_t PipeGraph::previousPipe(pipe_id_t id) const
{
    for (int other = 1; id != 0 && other < m_pipes->capacity(); ++other) {
        if (m_pipes->pipe(static_cast<pipe_id_t>(other)).next() == id)
            return static_cast<pipe_id_t>(other);
    }
    return 0;
}

pipe_id_t PipeGraph::generatorOf(pipe_id_t id) const
{
    // One pass over the store, in place of a search for each step back.
    std::array<pipe_id_t, MidiPipes::maxSlots> previous{};
    for (int other = m_pipes->capacity() - 1; other > 0; --other)
        previous[m_pipes->pipe(static_cast<pipe_id_t>(other)).next()] =
            static_cast<pipe_id_t>(other);
    previous[0] = 0;
    for (int steps = m_pipes->capacity(); steps > 0 && id != 0; --steps) {
        if (pipe_is_generator(m_pipes->pipe(id)))
            return id;
        id = previous[id];
    }
    return 0;
}

PipeGraph::FreePorts PipeGraph::loopsForChain(pipe_id_t id) const
{
    const pipe_t &input = m_pipes->pipe(generatorOf(id));
    const VirtualRouting routing(*m_pipes);
    FreePorts isFree;
    for (int port = 0; port < static_cast<int>(isFree.size()); ++port)
        isFree[port] =
            input.kind() != kind::input || !routing.closesLoop(pipe_get_port(input), port);
    return isFree;
}

PipeGraph::FreePorts PipeGraph::loopsForOutput(pipe_id_t id) const
{
    const pipe_t &output = m_pipes->pipe(outputOfChain(*m_pipes, id));
    const VirtualRouting routing(*m_pipes);
    FreePorts isFree;
    for (int port = 0; port < static_cast<int>(isFree.size()); ++port)
        isFree[port] =
            output.kind() != kind::output || !routing.closesLoop(port, pipe_get_port(output));
    return isFree;
}

pipe_id_t PipeGraph::freeSlot() const
{
    for (int id = 1; id < m_pipes->capacity(); ++id) {
        if (m_pipes->pipe(static_cast<pipe_id_t>(id)).kind() == 0)
            return static_cast<pipe_id_t>(id);
    }
    return 0;
}

std::uint8_t PipeGraph::freeGeneratorOrder() const
{
    // There are more orders than slots for generators.
    std::bitset<MidiPipes::maxSlots> taken;
    for (const pipe_t &pipe : m_pipes->data()) {
        if (pipe_is_generator(pipe))
            taken.set(generator_get_order(pipe));
    }
    std::uint8_t order = 0;
    while (taken[order])
        ++order;
    return order;
}

// Would the chain of this Input or Output pipe lead events back to its own input, if the pipe had
// this record? One broken end of a chain is enough to open the loop.
bool PipeGraph::closesLoop(pipe_id_t id, const pipe_t &record) const
{
    if (record.kind() == kind::input) {
        const pipe_t &output = m_pipes->pipe(outputOfChain(*m_pipes, record.next()));
        return output.kind() == kind::output && !output.isBroken() &&
               VirtualRouting(*m_pipes).closesLoop(pipe_get_port(record), pipe_get_port(output));
    }
    if (record.kind() == kind::output) {
        const pipe_t &input = m_pipes->pipe(generatorOf(id));
        return input.kind() == kind::input &&
               VirtualRouting(*m_pipes).closesLoop(pipe_get_port(input), pipe_get_port(record));
    }
    return false;
}

// A generator goes to the front of its list, a timed pipe to the end: whoever looks for generators
// may stop at the first pipe that is none.
void PipeGraph::enterList(pipe_id_t id, pipe_t &record)
{
    const int list = listOf(record);
    if (list == noList)
        return;
    if (pipe_is_generator(record)) {
        pipe_set_list_next(record, m_pipes->getPortHead(list));
        linkInList(list, 0, id);
        return;
    }
    pipe_id_t last = 0;
    for (const pipe_id_t other : m_pipes->portList(list))
        last = other;
    pipe_set_list_next(record, 0);
    linkInList(list, last, id);
}

void PipeGraph::leaveList(pipe_id_t id)
{
    const pipe_t pipe = m_pipes->pipe(id);
    const int list = listOf(pipe);
    pipe_id_t previous = 0;
    for (const pipe_id_t other : m_pipes->portList(list)) {
        if (other == id) {
            linkInList(list, previous, pipe_get_list_next(pipe));
            return;
        }
        previous = other;
    }
}

void PipeGraph::emptySlot(pipe_id_t id)
{
    leaveList(id);
    m_pipes->setPipe(id, {});
}

void PipeGraph::linkInList(int list, pipe_id_t previous, pipe_id_t next)
{
    // What is written goes to the device, so links that are there already are left alone.
    if (previous == 0) {
        if (m_pipes->getPortHead(list) != next)
            m_pipes->setPortHead(list, next);
        return;
    }
    pipe_t record = m_pipes->pipe(previous);
    pipe_set_list_next(record, next);
    if (m_pipes->pipe(previous) != record)
        m_pipes->setPipe(previous, record);
}

void PipeGraph::linkInChain(pipe_id_t previous, pipe_id_t next)
{
    if (previous == 0)
        return;
    pipe_t record = m_pipes->pipe(previous);
    record.setNext(next);
    m_pipes->setPipe(previous, record);
}
