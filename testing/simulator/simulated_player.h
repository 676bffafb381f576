#pragma once

#include "engine/midi_pipeline.h"
#include "testing/engine_host.h"
#include "testing/simulator/probe_encoder.h"

#include <memory>

// Runs MIDI through the live preset of a simulated Zentrix.
class SimulatedPlayer final : private IMidiEventTransport
{
public:
    SimulatedPlayer(HeapPipes &preset, QByteArray &probeStream) : m_encoder(probeStream)
    {
        play(preset);
    }

    void play(HeapPipes &preset); // in place of the one before
    void probe(const ProbeSlots &probes, bool isExtended);
    void advance(quint32 ticks); // step by step to this time, of 320 microseconds each

    MidiPipeline &pipeline() { return *m_pipeline; }
    EngineHost &host() { return m_host; }
    const std::deque<midi_event_t> &sent() const { return m_sent; } // the last ones

private:
    void send(const midi_event_t &event) override;
    void observe();

    EngineHost m_host;
    ProbeSlots m_probes;
    ProbeEncoder m_encoder;
    std::unique_ptr<MidiPipeline> m_pipeline;
    std::deque<midi_event_t> m_sent;
};
