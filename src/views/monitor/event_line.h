#pragma once

#include "device/probe_decoder.h"

// One line of the monitor. An event that came in shares its line with the first one that the pipe
// sent for it; further ones have lines of their own below.
struct EventLine {
    using event_t = ProbeDecoder::event_t;

    event_t event;
    int place = 0;         // among the lines of one incoming event, from 0
    midi_event_t answer{}; // the first event that the pipe sent for `event`

    // All zero where the line has no MIDI event
    midi_event_t incoming() const
    {
        const bool isMidi = event.direction == event_t::Input && event.type != event_t::ParamSet;
        return isMidi ? event.midiEvent() : midi_event_t();
    }
    midi_event_t outgoing() const
    {
        return event.direction == event_t::Output ? event.midiEvent() : answer;
    }
};
