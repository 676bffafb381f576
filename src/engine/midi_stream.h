#pragma once

#include "engine/midi_event.h"

// Turns the bytes of one MIDI cable into events.
class MidiStreamParser
{
public:
    explicit MidiStreamParser(int cable = 0) : m_cable(cable) {}

    // The events that the byte completes, up to three; valid until the next byte.
    std::span<const midi_event_t> feed(std::uint8_t byte);
    void reset() { *this = MidiStreamParser(m_cable); } // drops a message in progress

private:
    std::span<const midi_event_t> feedStatus(std::uint8_t byte);
    std::span<const midi_event_t> feedData(std::uint8_t byte);
    std::span<const midi_event_t> give(int codeIndex, const std::array<std::uint8_t, 3> &bytes);

    int m_cable;
    std::uint8_t m_status = 0; // stays for the next message, which may leave it out
    int m_count = 0;
    std::array<std::uint8_t, 3> m_data{};
    std::array<midi_event_t, 3> m_events{};
};

// The bytes that send an event. Its status is left out when it is the running one, which the caller
// keeps for each cable (0 at first).
std::span<const std::uint8_t> midi_stream_encode(const midi_event_t &event,
                                                 std::uint8_t &runningStatus);
