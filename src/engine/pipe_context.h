#pragma once

#include "engine/held_notes.h"
#include "engine/i_midi_event_transport.h"
#include "engine/i_pipe_host.h"
#include "engine/pipe_state.h"

class MidiMappings;
class MidiPipes;

namespace midilib {

// The pipe that an operation of a kind works on; it owns nothing. While a pipeline runs it is live:
// `state`, `transport`, `host` and `mappings` are set, and events can be sent. In a document they
// are null.
struct PipeContext {
    pipe_t *pipe; // the stored record, or a copy that the caller commits
    pipe_id_t id = 0;
    MidiPipes *pipes = nullptr;
    PipeState *state = nullptr;
    IMidiEventTransport *transport = nullptr;
    IPipeHost *host = nullptr;
    MidiMappings *mappings = nullptr;

    bool isLive() const { return state != nullptr; }
    template <typename State> State &stateAs() const { return state->as<State>(); }

    void send(const midi_event_t &event) const { transport->send(event); }
    // Has the pipes behind this one, and in the end the Output pipe, end the notes on some
    // channels.
    void releaseChannels(ChannelSet channels) const;
    void releaseAllChannels() const;
    // Releases the channels of the notes that this pipe tracks, and forgets the notes. Its state
    // must begin with a HeldNotes.
    void releaseHeldNotes() const;

    // To be called when events or time have changed a parameter: the editor keeps a copy of the
    // record.
    void recordChanged() const;
};

} // namespace midilib
