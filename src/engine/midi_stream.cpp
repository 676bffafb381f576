/*
 * Turns a MIDI byte stream into USB-MIDI packets and packets back into bytes. The parser collects
 * data bytes under the current status and gives a packet once the message, or a SysEx piece of
 * three bytes, is complete. The spans it returns lie in m_events and hold only until the next
 * packet is given.
 */
#include "engine/midi_stream.h"

#include <utility>

namespace {

constexpr std::uint8_t sysExStart = 0xF0, sysExEnd = 0xF7, firstRealtime = 0xF8;

int dataBytes(std::uint8_t status)
{
    if (status == sysExStart)
        return 3; // as many as a packet takes
    // 0xC0 to 0xDF take one data byte: 0xD5 & 0xE0 is 0xC0, while 0x95 gives 0x80 and takes two.
    return (status & 0xE0) == 0xC0 || status == 0xF1 || status == 0xF3 ? 1 : 2;
}

} // namespace

std::span<const midi_event_t> MidiStreamParser::feed(std::uint8_t byte)
{
    // Real-time bytes may stand inside of other messages.
    if (byte >= firstRealtime)
        return give(15, {byte});
    if (byte >= 0x80)
        return feedStatus(byte);
    return m_status != 0 ? feedData(byte) : std::span<const midi_event_t>();
}

std::span<const midi_event_t> MidiStreamParser::feedStatus(std::uint8_t byte)
{
    const std::uint8_t before = std::exchange(m_status, 0);
    const int count = std::exchange(m_count, 0);
    std::array<std::uint8_t, 3> data = std::exchange(m_data, {});
    if (byte == sysExEnd && before == sysExStart) {
        // At most two bytes are held, as feedData gives them away at three, so there is room. The
        // end alone gets code index 5, after two bytes 7.
        data[count] = byte;
        return give(5 + count, data);
    }
    // m_status stays 0 here, so data bytes are ignored until the next status.
    if (byte > 0xF3)
        return give(5, {byte});

    m_status = byte;
    if (byte == sysExStart) {
        m_data[m_count++] = byte;
        return {};
    }
    // What was left incomplete goes on byte by byte.
    for (int i = 0; i < count; ++i)
        m_events[i] = {
            {static_cast<std::uint8_t>(m_cable << 4 | 15), data[i]}
        };
    return std::span(m_events).first(count);
}

std::span<const midi_event_t> MidiStreamParser::feedData(std::uint8_t byte)
{
    m_data[m_count++] = byte;
    if (m_count < dataBytes(m_status))
        return {};
    // m_status is kept, so more data bytes form another message under the same status. The zeros
    // left behind fill the unused byte of shorter messages.
    const int count = std::exchange(m_count, 0);
    const std::array<std::uint8_t, 3> data = std::exchange(m_data, {});
    if (m_status == sysExStart)
        return give(4, data);
    if (m_status < sysExStart)
        return give(m_status >> 4, {m_status, data[0], data[1]});
    // Only channel messages may leave out a status that was sent before.
    return give(count + 1, {std::exchange(m_status, 0), data[0], data[1]});
}

std::span<const midi_event_t> MidiStreamParser::give(int codeIndex,
                                                     const std::array<std::uint8_t, 3> &bytes)
{
    m_events[0] = {
        {static_cast<std::uint8_t>(m_cable << 4 | codeIndex), bytes[0], bytes[1], bytes[2]}
    };
    return std::span(m_events).first(1);
}

// The caller keeps runningStatus between calls, one for each stream. After 90 3C 64, the event 90
// 3E 64 goes out as 3E 64.
std::span<const std::uint8_t> midi_stream_encode(const midi_event_t &event,
                                                 std::uint8_t &runningStatus)
{
    const std::span<const std::uint8_t> bytes = midi_packet_get_bytes(event);
    if (bytes.empty() || midi_packet_is_realtime(event))
        return bytes;
    // A system message sets it to 0, so the next channel message carries its status again.
    const std::uint8_t status = midi_packet_is_channel_message(event) ? event.status() : 0;
    const std::uint8_t before = std::exchange(runningStatus, status);
    return status != 0 && status == before ? bytes.subspan(1) : bytes;
}
