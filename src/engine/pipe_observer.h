#pragma once

#include "engine/midi_event.h"
#include "engine/pipe.h"

#include <span>

// What a watched pipe took in, and what it sent for it.
struct PipeActivity {
    enum Cause {
        Event,        // reached the pipe
        Tick,         // of its timer
        Mapping,      // `event` gave its value to a mapped parameter
        ParamChange,  // `param` became `value`
        SkippedEvent, // a mapping kept it from this Input pipe
    };

    pipe_id_t pipe;
    Cause cause;
    midi_event_t event{};
    ParamIndex param = 0;
    std::uint32_t value = 0;
    std::span<const midi_event_t> sent{}; // valid during the call
};

class IPipeObserver
{
public:
    virtual void onActivity(int slot, const PipeActivity &activity) = 0;

protected:
    ~IPipeObserver() = default;
};

// Hears of every pipe, watched or not, whose record a mapping has changed.
class IAppliedObserver
{
public:
    virtual void onMappingApplied(pipe_id_t pipe) = 0;

protected:
    ~IAppliedObserver() = default;
};
