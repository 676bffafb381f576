/*
 * Turns what probed pipes do into a byte stream of markers, times and MIDI data. start() sets the
 * slots and their filters, setTime() supplies the clock that later entries carry, and onActivity()
 * adds an entry unless the filters leave nothing to tell. When the stream is full, events are only
 * counted, and the counts are put in once enough has been read.
 */
#include "testing/simulator/probe_encoder.h"

#include "engine/midi_stream.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int capacity = 1 << 15;

constexpr int escape = 0xFF;
enum Control : int { Time = 0x86, RawPacket = 0x87, Slot = 0x88, CaughtUp = 0x8E, Behind = 0x8F };

int markerOf(PipeActivity::Cause cause)
{
    switch (cause) {
    case PipeActivity::SkippedEvent:
        return 0x80;
    case PipeActivity::Event:
        return 0x81;
    case PipeActivity::Tick:
        return 0x82;
    case PipeActivity::Mapping:
        return 0x83;
    case PipeActivity::ParamChange:
        return 0x84;
    }
    return 0;
}

// Filters name what is left out.
bool isLeftOut(const midi_event_t &event, quint32 types, quint16 channels)
{
    const int type = midi_packet_get_filter_type(event);
    const int channel = midi_packet_get_channel(event);
    // Types outside 0 to 31 cannot be filtered. A channel mask of 0x0200 leaves out channel 9,
    // counted from 0.
    return (type >= 0 && type < 32 && (types >> type & 1)) ||
           (channel >= 0 && (channels >> channel & 1));
}

// Not all packets can be told by their MIDI bytes alone.
bool isMidiMessage(const midi_event_t &event)
{
    MidiStreamParser parser;
    midi_event_t parsed;
    for (const std::uint8_t byte : midi_packet_get_bytes(event)) {
        for (const midi_event_t &complete : parser.feed(byte))
            parsed = complete;
    }
    // Parsing the bytes again must give the same packet, apart from the cable, which the bytes do
    // not hold.
    return parsed == event.withCable(0);
}

} // namespace

void ProbeEncoder::start(const ProbeSlots &probes, bool isExtended)
{
    m_stream.clear();
    m_probes = probes;
    m_isRunning = std::ranges::any_of(probes, &ProbeSlot::probedPipeId);
    m_isExtended = isExtended;
    m_lost.reset();
    m_ticksInStream = m_ticks;
}

void ProbeEncoder::setTime(quint32 ticks)
{
    constexpr quint32 longestSilence = 0x2000; // a quarter of what the stream can tell
    m_ticks = ticks;
    // The unsigned difference stays right when the tick counter wraps.
    if (!m_isRunning || m_ticks - m_ticksInStream < longestSilence || !hasRoom())
        return;
    put({escape, Time});
    putTime();
}

void ProbeEncoder::onActivity(int slot, const PipeActivity &activity)
{
    const pipe_probe_filter_t &filter = m_probes[slot].filter;
    const bool hasEvent = activity.event != midi_event_t();
    if (hasEvent && isLeftOut(activity.event, filter.incomingMask, filter.incomingChannelMask))
        return;
    std::vector<midi_event_t> sent;
    std::ranges::copy_if(activity.sent, std::back_inserter(sent), [&filter](const auto &event) {
        return !isLeftOut(event, filter.outgoingMask, filter.outgoingChannelMask);
    });
    // Ticks are frequent, so one that sends nothing is not told.
    if (activity.cause == PipeActivity::Tick && sent.empty())
        return;
    if (!hasRoom()) {
        m_lost->received += hasEvent;
        m_lost->sent += sent.size();
        return;
    }

    chooseSlot(slot);
    put({escape, markerOf(activity.cause)});
    putTime();
    if (activity.cause == PipeActivity::ParamChange) {
        putNumber(activity.value);
        put({activity.param});
    } else if (hasEvent) {
        putEvent(activity.event);
    }
    if (m_isExtended)
        putCount(static_cast<quint32>(sent.size()));
    for (const midi_event_t &event : sent)
        putEvent(event);
}

// Once the stream is full, it goes on when half of it has been read.
bool ProbeEncoder::hasRoom()
{
    // m_lost doubles as the state: it exists from 32768 bytes on until 16384 or fewer are left.
    // The gap keeps the stream from switching at every event.
    if (!m_lost && m_stream.size() >= capacity) {
        put({escape, Behind});
        m_lost.emplace();
    } else if (m_lost && m_stream.size() <= capacity / 2) {
        put({escape, CaughtUp});
        putTime();
        putNumber(m_lost->received);
        putNumber(m_lost->sent);
        m_lost.reset();
    }
    return !m_lost;
}

// Who reads a new piece of the stream may have lost the one before.
void ProbeEncoder::chooseSlot(int slot)
{
    if (slot != m_slot || m_stream.isEmpty())
        put({escape, Slot, slot});
    m_slot = slot;
}

void ProbeEncoder::putTime()
{
    // Sends the lower 15 bits, so 0x9234 goes out as 12 34. The reader must add up the
    // differences, which is why long silences get a time too.
    put({static_cast<int>(m_ticks >> 8 & 0x7F), static_cast<int>(m_ticks & 0xFF)});
    m_ticksInStream = m_ticks;
}

void ProbeEncoder::putNumber(quint32 number)
{
    for (int shift = 24; shift >= 0; shift -= 8)
        put({static_cast<int>(number >> shift & 0xFF)});
}

// Seven bits in each byte, the highest first; bit 7 tells that more follow.
void ProbeEncoder::putCount(quint32 count)
{
    // Leading groups of zeros are skipped: 300 becomes 82 2C, and 5 a single byte.
    for (int shift = 14; shift > 0; shift -= 7) {
        if (count >> shift != 0)
            put({static_cast<int>(count >> shift & 0x7F) | 0x80});
    }
    put({static_cast<int>(count & 0x7F)});
}

void ProbeEncoder::putEvent(const midi_event_t &event)
{
    if (!isMidiMessage(event)) {
        put({escape, RawPacket, event.bytes[0], event.bytes[1], event.bytes[2], event.bytes[3]});
        return;
    }
    for (const std::uint8_t byte : midi_packet_get_bytes(event)) {
        put({byte});
        // A data byte of FF is doubled, or the reader would take it for the start of a marker. Raw
        // packets need no doubling, as their length is fixed.
        if (byte == escape)
            put({escape});
    }
}

void ProbeEncoder::put(std::initializer_list<int> bytes)
{
    for (const int byte : bytes)
        m_stream += static_cast<char>(byte);
}
