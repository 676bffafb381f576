#include "device/probe_decoder.h"

#include <QtEndian>

#include <algorithm>

namespace {

constexpr quint8 escape = 0xFF;

// The stream is MIDI bytes with controls between them. A control is the escape byte and one of the
// numbers below; the escape byte twice is a MIDI byte 0xFF. A block reads:
//
//     FF marker   time (15 bits in 2 bytes)   single   [count]   run
//
// The single is the event that came into the pipe, the run the events that the pipe sent for it. A
// block of ticks has no single, and that of a set parameter is the value (4 bytes) and the number
// of the parameter. Only the extended format has the count. After the escape, a byte below the
// markers begins the time of the block's next single.
enum Control : int {
    MappedDroppedMarker = 0x80, // Markers start a block. They tell the type of its events.
    MidiMarker = 0x81,
    TickMarker = 0x82,
    MappedMarker = 0x83,
    ParamSetMarker = 0x84,
    Continue = 0x85, // with the next single of the block, at the same time
    NextRun = 0x86,
    RawPacket = 0x87, // in place of MIDI bytes
    ChooseSlot = 0x88,
    OverflowSummary = 0x8E,
    Overflow = 0x8F
};

using event_t = ProbeDecoder::event_t;

// The type of the events in a block; the row is its marker, from MappedDroppedMarker on.
constexpr event_t::Type types[] = {event_t::MappedEventDropped, event_t::MidiEvent, event_t::Tick,
                                   event_t::MappedEvent, event_t::ParamSet};

std::size_t lengthOf(int control)
{
    switch (control) {
    case RawPacket:
        return 6;
    case ChooseSlot:
        return 3;
    case OverflowSummary:
        return 12;
    default:
        return 2;
    }
}

quint64 dataOf(const midi_event_t &event) { return qFromLittleEndian<quint32>(event.bytes.data()); }

} // namespace

int ProbeDecoder::feed(std::span<const quint8> bytes)
{
    int consumed = 0;
    while (const int count = takeNext(bytes.subspan(consumed)))
        consumed += count;
    return consumed;
}

std::vector<ProbeDecoder::Group> ProbeDecoder::takeGroups()
{
    std::vector<Group> groups;
    const auto end = m_events.begin() + static_cast<std::ptrdiff_t>(m_complete);
    for (auto entry = m_events.begin(); entry != end; ++entry) {
        if (groups.empty() || groups.back().slot != entry->slot)
            groups.push_back({entry->slot, {}});
        groups.back().events.push_back(entry->event);
    }
    m_events.erase(m_events.begin(), end);
    m_complete = 0;
    return groups;
}

// Each take function that gets bytes decodes the element at their front and gives its length, or
// 0 when the element is incomplete.
int ProbeDecoder::takeNext(std::span<const quint8> bytes)
{
    if (bytes.empty())
        return 0;
    const bool isBinary = m_state == SingleTime || m_state == RunTime ||
                          (m_state == Single && m_marker == ParamSetMarker);
    return bytes[0] == escape && !isBinary ? takeControl(bytes) : takeData(bytes);
}

int ProbeDecoder::takeControl(std::span<const quint8> bytes)
{
    if (bytes.size() < 2)
        return 0;
    const int control = bytes[1];
    if (control == escape) { // stands for itself
        const int length = takeData(bytes.subspan(1));
        return length == 0 ? 0 : 1 + length;
    }
    if (control < MappedDroppedMarker) {
        m_state = startsWithSingle() ? SingleTime : RunTime;
        return 1;
    }
    const std::size_t length = lengthOf(control);
    if (bytes.size() < length)
        return 0;
    follow(control, bytes.subspan(2, length - 2));
    return static_cast<int>(length);
}

void ProbeDecoder::follow(int control, std::span<const quint8> arguments)
{
    switch (control) {
    case MappedDroppedMarker:
    case MidiMarker:
    case TickMarker:
    case MappedMarker:
    case ParamSetMarker:
        m_marker = control;
        m_state = startsWithSingle() ? SingleTime : RunTime;
        return;
    case Continue:
        m_announced = m_received = 0;
        if (m_marker != 0)
            m_state = startsWithSingle() ? Single : runState();
        return;
    case NextRun:
        m_state = RunTime;
        return;
    case RawPacket: {
        const midi_event_t packet{
            {arguments[0], arguments[1], arguments[2], arguments[3]}
        };
        takePackets({&packet, 1});
        return;
    }
    case ChooseSlot:
        m_slot = arguments[0];
        break;
    case OverflowSummary:
        setTime(arguments[0], arguments[1]);
        append(event_t::OverflowSummary, event_t::None,
               qFromBigEndian<quint32>(&arguments[2]) |
                   quint64(qFromBigEndian<quint32>(&arguments[6])) << 32);
        commit();
        break;
    case Overflow:
        append(event_t::Overflow, event_t::None, 0);
        commit();
        break;
    }
    leaveBlock();
}

int ProbeDecoder::takeData(std::span<const quint8> bytes)
{
    switch (m_state) {
    case SingleTime:
    case RunTime:
        if (bytes.size() < 2)
            return 0;
        setTime(bytes[0], bytes[1]);
        if (m_marker == 0)
            m_state = Outside;
        else
            m_state = m_state == SingleTime ? Single : runState();
        return 2;
    case Single:
        if (m_marker == ParamSetMarker)
            return takeParamSet(bytes);
        takePackets(m_singleParser.feed(bytes[0]));
        return 1;
    case Run:
        takePackets(m_runParser.feed(bytes[0]));
        return 1;
    case RunCount:
        return takeRunCount(bytes);
    case Outside:
        break;
    }
    return 1;
}

int ProbeDecoder::takeParamSet(std::span<const quint8> bytes)
{
    constexpr int length = 5;
    if (bytes.size() < length)
        return 0;
    const quint64 value = qFromBigEndian<quint32>(bytes.data());
    takeSingle(value << 32 | bytes[4]);
    return length;
}

// Seven bits in each byte, the highest first; bit 7 tells that more follow.
int ProbeDecoder::takeRunCount(std::span<const quint8> bytes)
{
    constexpr std::size_t longestCount = 5;
    quint32 count = 0;
    for (std::size_t i = 0; i < std::min(bytes.size(), longestCount); ++i) {
        count = count << 7 | (bytes[i] & 0x7F);
        if (bytes[i] & 0x80)
            continue;
        startRun(count);
        return static_cast<int>(i) + 1;
    }
    return 0;
}

void ProbeDecoder::takePackets(std::span<const midi_event_t> packets)
{
    if (m_state == Single && !packets.empty())
        takeSingle(dataOf(packets[0]));
    else if (m_state == Run || m_state == RunCount)
        takeRun(packets);
}

void ProbeDecoder::takeSingle(quint64 data)
{
    append(types[m_marker - MappedDroppedMarker], event_t::Input, data);
    if (!m_isExtended)
        commit();
    m_lastSingle = data;
    m_repeatsSingle = false;
    m_state = runState();
}

void ProbeDecoder::startRun(quint32 count)
{
    // Another run in a row: the same event came in again.
    if (m_repeatsSingle && m_lastSingle && startsWithSingle()) {
        append(types[m_marker - MappedDroppedMarker], event_t::Input, *m_lastSingle);
        m_repeatsSingle = false;
    }
    m_received = 0;
    m_announced = count;
    m_state = Run;
    if (count == 0)
        endRun();
}

void ProbeDecoder::takeRun(std::span<const midi_event_t> packets)
{
    m_received += packets.size();
    if (m_announced != 0 &&
        m_received > m_announced) { // more than the count: the stream is damaged
        leaveBlock();
        return;
    }
    for (const midi_event_t &packet : packets)
        append(types[m_marker - MappedDroppedMarker], event_t::Output, dataOf(packet));
    if (m_announced == 0)
        commit();
    else if (m_received == m_announced)
        endRun();
}

void ProbeDecoder::endRun()
{
    m_announced = m_received = 0;
    m_repeatsSingle = true;
    m_state = RunCount;
    commit();
}

void ProbeDecoder::leaveBlock()
{
    m_marker = 0;
    m_state = Outside;
    m_announced = m_received = 0;
}

void ProbeDecoder::setTime(quint8 high, quint8 low)
{
    // Only the low bits are sent. The time never goes back, so lower bits mean that they wrapped.
    constexpr quint32 sentBits = 0x7FFF;
    m_ticks += ((high << 8 | low) - m_ticks) & sentBits;
}

void ProbeDecoder::append(qint16 type, qint16 direction, quint64 data)
{
    m_events.push_back({
        m_slot, {m_ticks, type, direction, data}
    });
}

bool ProbeDecoder::startsWithSingle() const { return m_marker != 0 && m_marker != TickMarker; }
