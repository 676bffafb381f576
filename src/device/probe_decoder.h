#pragma once

#include "engine/midi_stream.h"

#include <QtEndian>

#include <optional>
#include <vector>

// Decodes the byte stream in which the device reports the events at its probe points.
class ProbeDecoder
{
public:
    struct event_t {
        enum Type : qint16 {
            MidiEvent,
            Tick,
            MappedEvent,
            ParamSet,
            Overflow,
            MappedEventDropped,
            OverflowSummary
        };
        enum Direction : qint16 { None, Input, Output };

        static constexpr quint32 ticksPerSecond = 3125;
        quint32 ticks;
        qint16 type, direction;
        // Low half, high half. For most types a midi_event_t and 0; for an incoming ParamSet the
        // ParamIndex and the value; for an OverflowSummary the counts of lost inputs and outputs.
        quint64 data;

        midi_event_t midiEvent() const
        {
            midi_event_t event;
            qToLittleEndian(firstNumber(), event.bytes.data());
            return event;
        }
        quint32 firstNumber() const { return static_cast<quint32>(data); }
        quint32 secondNumber() const { return static_cast<quint32>(data >> 32); }

        friend bool operator==(const event_t &, const event_t &) = default;
    };
    static_assert(sizeof(event_t) == 16);

    // Neighbouring events of one probe slot.
    struct Group {
        quint8 slot;
        std::vector<event_t> events;
    };

    // In the extended format, runs of events carry their count.
    explicit ProbeDecoder(bool isExtended = false) : m_isExtended(isExtended) {}

    // Gives the number of bytes that it consumed. The rest is incomplete: it goes in front of the
    // bytes that follow.
    int feed(std::span<const quint8> bytes);
    std::vector<Group> takeGroups(); // the events that are complete by now
    quint32 ticks() const { return m_ticks; }

private:
    // What the next bytes are. probe_decoder.cpp shows the layout of a block.
    enum State { Outside, SingleTime, RunTime, Single, Run, RunCount };
    struct SlotEvent {
        quint8 slot;
        event_t event;
    };

    int takeNext(std::span<const quint8> bytes);
    int takeControl(std::span<const quint8> bytes);
    int takeData(std::span<const quint8> bytes);
    int takeParamSet(std::span<const quint8> bytes);
    int takeRunCount(std::span<const quint8> bytes);
    void follow(int control, std::span<const quint8> arguments);
    void takePackets(std::span<const midi_event_t> packets);

    // A block has one event that came in, then a run of those that went out for it. Blocks of ticks
    // have the run alone.
    bool startsWithSingle() const;
    void takeSingle(quint64 data);
    void startRun(quint32 count);
    void takeRun(std::span<const midi_event_t> packets);
    void endRun();
    void leaveBlock();

    void setTime(quint8 high, quint8 low);
    void append(qint16 type, qint16 direction, quint64 data);
    void commit() { m_complete = m_events.size(); }
    State runState() const { return m_isExtended ? RunCount : Run; }

    bool m_isExtended;
    State m_state = Outside;
    int m_marker = 0;                        // of the block; 0: none
    quint32 m_announced = 0, m_received = 0; // events of the run
    std::optional<quint64> m_lastSingle;
    bool m_repeatsSingle = false;
    MidiStreamParser m_singleParser, m_runParser;

    quint32 m_ticks = 0;
    quint8 m_slot = 0;
    std::vector<SlotEvent> m_events;
    std::size_t m_complete = 0; // how many of m_events, from the front, takeGroups may hand out
};
