/*
 * Carries each incoming event, timer tick and parameter change through the affected pipes before
 * the call returns. Events wait on one stack, m_events: a step reads those from an index up to
 * m_end, the pipes push their answers through send(), and the step cuts the stack back when it is
 * done. Events sent to a virtual port come in again through enterPort, so the calls recurse; the
 * busy flag of a mapping, the event budget and the routing check keep that finite. While m_status
 * is not Ok, events and ticks are ignored.
 */
#include "engine/midi_pipeline.h"

#include "engine/mapped_control.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"

namespace {

bool isSystemMessage(const midi_event_t &event)
{
    // One bit for each code index that counts: 3 gives 1, while 9, a note-on, gives 0. SysEx
    // packets with 4, 6 or 7 are left out.
    constexpr unsigned systemCodes = 1 << 2 | 1 << 3 | 1 << 5 | 1 << code_index::singleByte;
    return systemCodes >> event.codeIndex() & 1;
}

} // namespace

MidiPipeline::MidiPipeline(HeapPipes &preset, IPipeHost &host, IMidiEventTransport &output)
    : m_pipes(preset), m_mappings(preset), m_host(host), m_output(output), m_status(check(preset))
{
    // Without this, state() would give liveContext a null pointer.
    m_pipes.keepStates();
}

MidiPipeline::Status MidiPipeline::validate()
{
    m_status = check(m_pipes);
    return m_status;
}

void MidiPipeline::processEvent(const midi_event_t &event)
{
    if (m_status != Ok || event == midi_event_t())
        return;
    // The budget is renewed for each call from outside and shared by everything that follows from
    // it.
    m_eventsLeft = maxEvents;
    if (!isTaken(event)) {
        enterPort(event);
        return;
    }
    // With m_end as the first index, the report shows no sent events.
    for (const pipe_id_t id : m_pipes.portList(event.cable()))
        report({.pipe = id, .cause = PipeActivity::SkippedEvent, .event = event}, m_end);
}

void MidiPipeline::tick(std::uint8_t elapsed)
{
    if (m_status != Ok)
        return;
    m_eventsLeft = maxEvents;
    for (const pipe_id_t id : m_pipes.portList(MidiPipes::portlessList)) {
        const midilib::IPipe *const kind = midilib::kindOf(m_pipes.pipe(id));
        if (!kind || !m_pipes.pipe(id).isActive())
            continue;
        // The height of the stack tells afterwards whether the pipe has sent anything.
        const int first = m_end;
        kind->tick(liveContext(id), elapsed);
        if (m_end == first)
            continue;
        report({.pipe = id, .cause = PipeActivity::Tick}, first);
        leavePipe(id, first);
    }
}

void MidiPipeline::setParam(pipe_id_t id, ParamIndex param, std::uint32_t value)
{
    if (!m_pipes.isValidId(id))
        return;
    m_eventsLeft = maxEvents;
    const int first = m_end;
    PipeGraph(m_pipes).setParam(liveContext(id), param, value);
    // The parameter is passed on even while the preset is refused, since a new port may make it
    // sound again; only the events are dropped.
    if (m_status != Ok)
        m_end = first;
    // Checked before the events leave, so that enterPort can hold them back if the new port closes
    // a loop.
    checkRouting(id);
    if (m_end == first)
        return;
    report({.pipe = id, .cause = PipeActivity::ParamChange, .param = param, .value = value}, first);
    leavePipe(id, first);
}

// PipeGraph looks for a loop in one chain only, but in a damaged store chains may share a pipe.
void MidiPipeline::checkRouting(pipe_id_t changed)
{
    if (pipe_has_port(m_pipes.pipe(changed)))
        validate();
}

std::uint32_t MidiPipeline::getParam(pipe_id_t id, ParamIndex param)
{
    const midilib::IPipe *const kind = midilib::kindOf(m_pipes.pipe(id));
    return kind ? kind->getParam(liveContext(id), param) : 0;
}

midilib::PipeContext MidiPipeline::liveContext(pipe_id_t pipe)
{
    midilib::PipeContext context = m_pipes.context(pipe);
    context.state = m_pipes.state(pipe);
    context.transport = this;
    context.host = &m_host;
    context.mappings = &m_mappings;
    return context;
}

void MidiPipeline::send(const midi_event_t &event)
{
    // An event beyond the stack or the budget is dropped, and the sending pipe is not told.
    if (m_end == maxEvents || m_eventsLeft == 0)
        return;
    m_events[m_end++] = event;
    --m_eventsLeft;
}

void MidiPipeline::enterPort(const midi_event_t &event)
{
    if (m_status != Ok) // a changed port has just closed a loop
        return;
    for (const pipe_id_t id : m_pipes.portList(event.cable())) {
        const pipe_t &pipe = m_pipes.pipe(id);
        if (pipe.kind() != kind::input || !pipe.isActive())
            continue;
        // Each input gets a copy of its own, which runChain takes off the stack before the next
        // input has its turn.
        const int first = m_end;
        send(event);
        runChain(id, first);
    }
}

void MidiPipeline::runChain(pipe_id_t pipe, int first)
{
    // `first` moves up to what the latest pipe sent, while the older events stay below it until
    // the stack falls back to `begin`. A pipe that sends nothing ends the walk.
    const int begin = first;
    pipe_id_t last = 0;
    // The check sees no ring that no list leads to, so the walk has to end by itself.
    for (const pipe_id_t id : m_pipes.chain(pipe)) {
        if (first == m_end)
            break;
        first = runPipe(id, first);
        last = id;
    }
    // check() lets an output stand only at the end of a chain, so looking at the last pipe is
    // enough. For an empty chain that is slot 0, which has no kind.
    if (m_pipes.pipe(last).kind() == kind::output && m_pipes.pipe(last).isActive())
        deliver(first);
    m_end = begin;
}

int MidiPipeline::runPipe(pipe_id_t pipe, int first)
{
    // Without a known kind the events pass unchanged: the next pipe gets the same range.
    const midilib::IPipe *const kind = midilib::kindOf(m_pipes.pipe(pipe));
    if (!kind)
        return first;
    const midilib::PipeContext context = liveContext(pipe);
    // Fixed before the loop, because process() pushes on the same stack. If the events at 0 and 1
    // send two each, `end` is 2, m_end grows to 6, and the next pipe takes 2 to 5.
    const int end = m_end;
    for (int i = first; i < end; ++i) {
        const int sent = m_end;
        kind->process(context, m_events[i]);
        report({.pipe = pipe, .cause = PipeActivity::Event, .event = m_events[i]}, sent);
    }
    return end;
}

void MidiPipeline::leavePipe(pipe_id_t pipe, int first)
{
    // Even a bypassed Output pipe may still end its notes.
    if (m_pipes.pipe(pipe).kind() == kind::output)
        deliver(first);
    else
        runChain(m_pipes.pipe(pipe).next(), first);
    m_end = first;
}

void MidiPipeline::deliver(int first)
{
    const int end = m_end;
    int pending = first; // neighbours that go to virtual ports come in there together
    const auto enterPorts = [&] {
        for (int i = first; i < pending; ++i)
            enterPort(m_events[i]);
        pending = first;
    };
    for (int i = first; i < end; ++i) {
        const midi_event_t event = m_events[i];
        // Done for virtual ports too, and before a mapping can take the event away.
        trackSelection(event);
        if (event.cable() < firstVirtualPort) {
            // Keeps the order. With virtual events at 4 and 5 and an outside one at 6, the first
            // two enter their ports before the third is sent, and `pending` goes back to 4.
            enterPorts();
            m_output.send(event);
        } else if (!isTaken(event)) {
            m_events[pending++] = event;
        }
    }
    enterPorts();
}

bool MidiPipeline::isTaken(const midi_event_t &event)
{
    if (isSystemMessage(event))
        informClocks(event);
    bool isTaken = false;
    for (const std::uint16_t id : m_mappings.chain(event.data1())) {
        const ParamMapping &mapping = m_mappings.record(id);
        // Skipping a busy mapping stops an event that its own pipe sent from applying it again and
        // again.
        if (mapping.isBusy() || !mapping_matches(mapping, event))
            continue;
        // A mapping that keeps the event from the pipes does not stop the others from being
        // applied.
        isTaken |= mapping.skipsPipelines();
        applyMapping(id, event);
    }
    return isTaken;
}

void MidiPipeline::applyMapping(std::uint16_t id, const midi_event_t &event)
{
    ParamMapping &mapping = m_mappings.record(id);
    // A copy, so that the kind's changes reach the store through updateRouting and not before.
    pipe_t record = m_pipes.pipe(mapping.pipe);
    const midilib::IPipe *const kind = midilib::kindOf(record);
    if (!kind || !m_pipes.isValidId(mapping.pipe))
        return;

    // What the pipe sends may come back through a virtual port.
    mapping.setBusy(true);
    const int first = m_end;
    midilib::PipeContext context = liveContext(mapping.pipe);
    context.pipe = &record;
    // The store keeps the control's previous value until the kind has had the new one.
    std::uint8_t last = m_mappings.lastValue(id);
    const auto value = mapping_convert(mapping, event, last);
    // Only damaged data gives a value above 127.
    const bool hasChanged = value && *value <= 127 && kind->applyMapping(context, mapping, *value);
    m_mappings.lastValue(id) = last;
    if (hasChanged) {
        PipeGraph(m_pipes).updateRouting(mapping.pipe, record);
        checkRouting(mapping.pipe);
        if (m_appliedObserver)
            m_appliedObserver->onMappingApplied(mapping.pipe);
    }
    // Reported even when the kind changed nothing.
    if (value)
        report({.pipe = mapping.pipe, .cause = PipeActivity::Mapping, .event = event}, first);
    if (m_end != first)
        leavePipe(mapping.pipe, first);
    // Cleared only after leavePipe, since the events can come back during that call.
    mapping.setBusy(false);
}

void MidiPipeline::informClocks(const midi_event_t &event)
{
    for (const pipe_id_t id : m_pipes.portList(MidiPipes::portlessList)) {
        const pipe_t &pipe = m_pipes.pipe(id);
        // Generators stand at the front of this list, so the first other pipe ends the search.
        if (!pipe_is_generator(pipe))
            return;
        if (!pipe_is_clock(pipe) || !pipe.isActive())
            continue;
        // The clock only listens: the event does not come from the pipe's chain, nor go on there.
        const int first = m_end;
        midilib::kindOf(pipe)->process(liveContext(id), event);
        m_end = first;
    }
}

void MidiPipeline::trackSelection(const midi_event_t &event)
{
    if (event.codeIndex() == code_index::controlChange && ParamSelection::isSelector(event.data1()))
        m_host.outputPortState(event.cable(), event.channel()).select(event.data1(), event.data2());
}

void MidiPipeline::report(const PipeActivity &activity, int firstSent)
{
    if (!m_observer)
        return;
    PipeActivity complete = activity;
    // A view of the stack, good only during the call: the slots are soon used again.
    complete.sent = std::span(m_events).subspan(firstSent, m_end - firstSent);
    for (int slot = 0; slot < observedPipes; ++slot) {
        // No early exit, as the same pipe may be observed in several slots.
        if (m_observed[slot] == activity.pipe)
            m_observer->onActivity(slot, complete);
    }
}
