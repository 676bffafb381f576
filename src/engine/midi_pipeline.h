#pragma once

#include "engine/midi_pipes.h"

// Checks whether the structure of a store is sound, so that events could run through it.
class MidiPipeline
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

    MidiPipeline() = default;
    explicit MidiPipeline(const MidiPipes &pipes) : m_pipes(&pipes) { validate(); }

    Status validate(); // again, after the store has changed
    Status status() const { return m_status; }

private:
    const MidiPipes *m_pipes = nullptr;
    Status m_status = Unbound;
};

// "ok", or what is wrong.
const char *pipeline_status_text(std::uint32_t status);
