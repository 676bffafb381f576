#pragma once

#include "engine/heap_pipes.h"
#include "engine/pipe_observer.h"

// Runs events through the pipes of a preset, at once and to the end: they come in at a port, from
// the timer or from a changed parameter, and leave through the output. It allocates nothing while
// they run. A preset whose structure is not sound runs none.
class MidiPipeline final : private IMidiEventTransport
{
public:
    enum Status : std::uint32_t {
        Ok,
        Unbound,
        NoStorage,
        OutOfBounds,
        NullPipeInvalid,
        InputInvalid,
        OutputInvalid,
        ListLoop,
        ChainLoop,
        CyclicRouting
    };
    static constexpr int observedPipes = 4;

    static Status check(const MidiPipes &pipes);

    MidiPipeline(HeapPipes &preset, IPipeHost &host, IMidiEventTransport &output);

    Status status() const { return m_status; }
    Status validate(); // to be called after others have changed the preset

    void processEvent(const midi_event_t &event); // comes in at the port of its cable
    void tick(std::uint8_t elapsed);              // in 320 microseconds
    void setParam(pipe_id_t id, ParamIndex param, std::uint32_t value);
    std::uint32_t getParam(pipe_id_t id, ParamIndex param);

    void setObserver(IPipeObserver *observer) { m_observer = observer; }
    void observe(int slot, pipe_id_t pipe) { m_observed[slot] = pipe; } // 0: none
    void setAppliedObserver(IAppliedObserver *observer) { m_appliedObserver = observer; }

private:
    void send(const midi_event_t &event) override;

    // m_events is a stack. Each of these takes the events from `first` to its end, and the events
    // that a pipe sends for them are put on top.
    void runChain(pipe_id_t pipe, int first);
    int runPipe(pipe_id_t pipe, int first); // gives the index of the first event that the pipe sent
    void leavePipe(pipe_id_t pipe, int first);
    void deliver(int first);

    void enterPort(const midi_event_t &event);
    // Applies the mappings. True: one of them keeps the event from the pipes.
    bool isTaken(const midi_event_t &event);
    void applyMapping(std::uint16_t id, const midi_event_t &event);
    void checkRouting(pipe_id_t changed);
    void informClocks(const midi_event_t &event);
    void trackSelection(const midi_event_t &event);
    void report(const PipeActivity &activity, int firstSent);

    midilib::PipeContext liveContext(pipe_id_t pipe);

    static constexpr int maxEvents = 1 << 16;

    MidiPipes &m_pipes;
    MidiMappings &m_mappings;
    IPipeHost &m_host;
    IMidiEventTransport &m_output;
    Status m_status;

    IPipeObserver *m_observer = nullptr;
    std::array<pipe_id_t, observedPipes> m_observed{};
    IAppliedObserver *m_appliedObserver = nullptr;

    std::array<midi_event_t, maxEvents> m_events; // the events on their way, the newest last
    int m_end = 0;
    int m_eventsLeft = 0; // how many more the present call may make: chains can multiply them
};

// "ok", or what is wrong.
const char *pipeline_status_text(std::uint32_t status);
