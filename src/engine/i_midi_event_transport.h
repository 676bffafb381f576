#pragma once

#include "engine/midi_event.h"

// Takes events in order.
class IMidiEventTransport
{
public:
    virtual void send(const midi_event_t &event) = 0;

protected:
    ~IMidiEventTransport() = default;
};
