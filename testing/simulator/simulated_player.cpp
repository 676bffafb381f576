/*
 * Keeps a MIDI pipeline running on a preset, moves its time on tick by tick and remembers the last
 * events it sends. A new pipeline knows nothing of the probes, so play() attaches the encoder and
 * observes the probed pipes again, as probe() does for new ones.
 */
#include "testing/simulator/simulated_player.h"

void SimulatedPlayer::play(HeapPipes &preset)
{
    IMidiEventTransport &outputs = *this;
    m_pipeline = std::make_unique<MidiPipeline>(preset, m_host, outputs);
    m_pipeline->setObserver(&m_encoder);
    observe();
}

void SimulatedPlayer::probe(const ProbeSlots &probes, bool isExtended)
{
    m_probes = probes;
    m_encoder.start(probes, isExtended);
    observe();
}

void SimulatedPlayer::observe()
{
    for (std::size_t slot = 0; slot < m_probes.size(); ++slot)
        m_pipeline->observe(static_cast<int>(slot), m_probes[slot].probedPipeId);
}

void SimulatedPlayer::advance(quint32 ticks)
{
    constexpr quint32 second = 3125;
    // The difference is unsigned, so going back from 100 to 50 counts as a jump too. After a jump,
    // a single tick is played in place of the gap.
    if (ticks - static_cast<quint32>(m_host.ticks) > second) // the clock was set, or slept
        m_host.ticks = ticks - 1;
    while (static_cast<quint32>(m_host.ticks) != ticks) {
        ++m_host.ticks;
        m_encoder.setTime(static_cast<quint32>(m_host.ticks));
        m_pipeline->tick(1);
    }
}

void SimulatedPlayer::send(const midi_event_t &event)
{
    constexpr std::size_t rememberedEvents = 1000;
    m_sent.push_back(event);
    if (m_sent.size() > rememberedEvents)
        m_sent.pop_front();
}
