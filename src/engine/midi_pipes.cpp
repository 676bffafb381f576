/*
 * Keeps the pipe records and list heads of a preset and passes edits on to a listener. The setters
 * tell it before they store, so it can still read the old contents; clearing is told afterwards.
 * Setters that touch a record mark it in m_dirty, where it stays until the owner calls takeDirty.
 * Walks turn a link to an unfit slot into 0, which ends them.
 */
#include "engine/midi_pipes.h"

#include "engine/pipe_kind.h"

#include <algorithm>

namespace {

// Where a generator goes when another one changes its order. The device is told of that one only
// and moves the others by the same rule.
int placeAfterMove(int place, int from, int to, bool isTaken)
{
    // `from` plays no part here. With `to` at 3, a place of 5 becomes 4, while 4 and lower stay.
    if (!isTaken)
        return place > to + 1 ? place - 1 : place;
    // From 4 to 1, the places 1, 2 and 3 become 2, 3 and 4.
    if (to < from)
        return place >= to && place < from ? place + 1 : place;
    // From 1 to 4, the places 2, 3 and 4 become 1, 2 and 3.
    return place > from && place <= to ? place - 1 : place;
}

} // namespace

void MidiPipes::setCapacity(int slots)
{
    // The heads and the links of the remaining pipes stay as they are, and the listener is not
    // told.
    m_capacity = std::clamp(slots, 0, maxSlots);
    std::fill(m_slots.begin() + m_capacity, m_slots.end(), pipe_t());
}

int MidiPipes::usedCount() const
{
    int count = 1;
    for (int id = 1; id < m_capacity; ++id)
        count += m_slots[id].kind() != 0;
    return count;
}

pipe_id_t MidiPipes::getPortHead(int list) const
{
    return list >= 0 && list < listCount ? m_heads[list] : 0;
}

MidiPipes::Walk MidiPipes::chain(pipe_id_t first) const
{
    return {*this, ifUsed(first), &MidiPipes::nextInChain};
}

MidiPipes::Walk MidiPipes::portList(int list) const
{
    return {*this, ifListed(getPortHead(list)), &MidiPipes::nextInList};
}

void MidiPipes::setPipe(pipe_id_t id, const pipe_t &record, bool notify)
{
    if (id >= m_capacity)
        return;
    if (notify && m_listener)
        m_listener->onPipeChanged(id, m_slots[id], record);
    // Has to compare before the record is replaced. A state that one kind built up must not be
    // read by another.
    if (!m_states.empty() && record.kind() != m_slots[id].kind())
        m_states[id] = {};
    m_slots[id] = record;
    m_dirty.set(id);
}

void MidiPipes::setPortHead(int list, pipe_id_t head, bool notify)
{
    if (list < 0 || list >= listCount)
        return;
    if (notify && m_listener)
        m_listener->onPortHeadChanged(list, head);
    m_heads[list] = head;
}

void MidiPipes::setParam(const midilib::PipeContext &context, ParamIndex param, std::uint32_t value)
{
    const midilib::IPipe *const kind = midilib::kindOf(*context.pipe);
    if (!kind || !isValidId(context.id))
        return;
    if (m_listener)
        m_listener->onParamChanged(context.id, param, value);
    kind->setParam(context, param, value);
    markDirty(context.id);
}

void MidiPipes::setGeneratorOrder(pipe_id_t id, std::uint8_t order)
{
    if (!isValidId(id) || !pipe_is_generator(m_slots[id]))
        return;
    const std::uint8_t before = generator_get_order(m_slots[id]);
    if (order == before)
        return;
    if (m_listener)
        m_listener->onGeneratorOrderChanged(id, order);

    // Asked before the loop, which changes the very orders that are looked at here.
    const bool isTaken = std::ranges::any_of(data(), [order](const pipe_t &pipe) {
        return pipe_is_generator(pipe) && generator_get_order(pipe) == order;
    });
    for (int slot = 1; slot < m_capacity; ++slot) {
        pipe_t &pipe = m_slots[slot];
        if (!pipe_is_generator(pipe))
            continue;
        const int place = generator_get_order(pipe);
        const int after = slot == id ? order : placeAfterMove(place, before, order, isTaken);
        if (after != place) {
            // Written directly and not through setPipe, so the listener gets no further report for
            // each generator that moves along.
            pipe[1] = static_cast<std::uint8_t>(after);
            m_dirty.set(slot);
        }
    }
}

void MidiPipes::clear()
{
    beginUpdate();
    m_slots.fill({});
    m_heads.fill(0);
    std::ranges::fill(m_states, PipeState());
    if (m_listener)
        m_listener->onCleared();
    setPipe(0, {}); // a device may hold something else there
    // Comes after setPipe, which has just marked slot 0.
    m_dirty.reset();
    endUpdate();
}

void MidiPipes::beginUpdate()
{
    if (m_listener)
        m_listener->onBeginUpdate();
}

void MidiPipes::endUpdate()
{
    if (m_listener)
        m_listener->onEndUpdate();
}

std::bitset<MidiPipes::maxSlots> MidiPipes::takeDirty() { return std::exchange(m_dirty, {}); }
