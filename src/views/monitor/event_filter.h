#pragma once

#include "engine/midi_event.h"

// What the monitor hides on one side of a pipe: message types and channels, a bit each.
struct EventFilter {
    std::uint32_t messages = 0; // by filter_type
    std::uint16_t channels = 0;

    bool isEmpty() const { return messages == 0 && channels == 0; }
    bool hides(const midi_event_t &event) const;

    friend bool operator==(const EventFilter &, const EventFilter &) = default;
};
