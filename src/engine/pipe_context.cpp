/*
 * Sends release events down the pipeline and reports changed records to the store; sending needs a
 * live context.
 */
#include "engine/pipe_context.h"

#include "engine/midi_pipes.h"

namespace midilib {

void PipeContext::releaseChannels(ChannelSet channels) const
{
    for (int channel = 0; channel < 16; ++channel) {
        if (channels >> channel & 1)
            send(midi_event_t::release(channel));
    }
}

void PipeContext::releaseAllChannels() const { send(midi_event_t::releaseAll()); }

void PipeContext::releaseHeldNotes() const
{
    auto &notes = stateAs<HeldNotes>();
    // The channels come from the held notes, so they are read before the clear.
    releaseChannels(notes.channels());
    notes.clear();
}

void PipeContext::recordChanged() const { pipes->markDirty(id); }

} // namespace midilib
