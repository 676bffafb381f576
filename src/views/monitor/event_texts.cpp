/*
 * Turns times, event types and MIDI events into the short texts of the monitor. midiEventText goes
 * from the special to the general: the engine's release of notes, channel messages, single bytes,
 * system common messages, and at last the plain bytes, marked as SysEx where the code index says
 * so. A null string from systemCommonText means that the event is none of its kinds, and the next
 * step takes over.
 */
#include "views/monitor/event_texts.h"

#include "device/probe_decoder.h"
#include "model/pipes/value_texts.h"

#include <QLocale>
#include <QTime>

#include <algorithm>

namespace {

QString channelMessageText(const midi_event_t &event)
{
    const int data1 = event.data1(), data2 = event.data2();
    const QString note = fullNoteText(std::min(data1, 127));
    switch (event.codeIndex()) {
    case code_index::noteOff:
        return QString("Note Off %1 %2").arg(note).arg(data2);
    case code_index::noteOn:
        return QString("Note On %1 %2").arg(note).arg(data2);
    case code_index::polyPressure:
        return QString("Aftertouch %1 %2").arg(note).arg(data2);
    case code_index::controlChange:
        return QString("CC %1 %2").arg(data1).arg(data2);
    case code_index::programChange:
        return QString("PgmChg %1").arg(data1);
    case code_index::channelPressure:
        return QString("Pressure %1").arg(data1);
    default:
        return QString("Pitch Bend %1").arg(event.data14() - midi_event_t::pitchBendCentre);
    }
}

// Null for other events. Each case is a code index and a status byte.
QString systemCommonText(const midi_event_t &event)
{
    switch (event.codeIndex() << 8 | event.status()) {
    case 0x2F1:
        // A data byte of 35 (hex) shows as MTC 3 5: the number of the piece, then its value.
        return QString("MTC %1 %2").arg(event.data1() >> 4 & 7).arg(event.data1() & 0x0F);
    case 0x2F3:
        return QString("SongSel. %1").arg(event.data1());
    case 0x3F2: {
        // Position 22 shows as 2:2, bar and beat from 1 with four beats to a bar: 22 / 16 + 1 = 2,
        // and 22 / 4 % 4 + 1 = 2.
        const int sixteenths = event.data14();
        return QString("SongPosPtr. %1 (%2:%3)")
            .arg(sixteenths)
            .arg(sixteenths / 16 + 1)
            .arg(sixteenths / 4 % 4 + 1);
    }
    case 0x5F6:
        return "Tune Req.";
    default:
        return {};
    }
}

QString realtimeText(int status)
{
    constexpr int first = 0xF8;
    constexpr const char *texts[] = {"Clock", nullptr, "Start",          "Continue",
                                     "Stop",  nullptr, "Active Sensing", "Reset"};
    // FA is entry 2, Start. F9 and FD have no name, and a status below F8 has no entry; they show
    // as Unknown with two hex digits.
    const char *const text = status >= first ? texts[status - first] : nullptr;
    return text ? text : QString("Unknown %1").arg(status, 2, 16, QChar('0'));
}

// Null for any event but the engine's release of notes.
QString releaseText(const midi_event_t &event)
{
    const ChannelSet channels = midi_packet_get_released_channels(event);
    if (channels == 0)
        return {};
    return channels == allChannels ? "All notes off on all Ch."
                                   : QString("All notes off on Ch. %1").arg(event.channel() + 1);
}

} // namespace

QString eventTimeText(quint32 ticks)
{
    constexpr qint64 day = 24 * 60 * 60 * 1000;
    // The product needs 64 bits, as 5000000 ticks times 1000 no longer fit into 32.
    const qint64 milliseconds = ticks * qint64(1000) / ProbeDecoder::event_t::ticksPerSecond;
    // QTime takes less than a day, hence the remainder. Hours are left out: 3725500 ms show as
    // 02:05.500.
    return QLocale::c().toString(QTime::fromMSecsSinceStartOfDay(int(milliseconds % day)),
                                 "mm:ss.zzz");
}

QString eventTypeText(int type)
{
    // Indexed by the event's type, so the order must follow that of event_t.
    constexpr const char *texts[] = {"Event",
                                     "Timed",
                                     "Mapping",
                                     "Param Chg.",
                                     "Monitor behind",
                                     "Mapped Event Drop",
                                     "Monitor caught up"};
    return type >= 0 && type < int(std::size(texts)) ? texts[type] : QString();
}

QString midiEventText(const midi_event_t &event)
{
    if (midi_packet_get_released_channels(event))
        return releaseText(event);
    if (midi_packet_is_channel_message(event))
        return QString("Ch. %1 ").arg(event.channel() + 1) + channelMessageText(event);
    if (event.codeIndex() == code_index::singleByte)
        return realtimeText(event.status());

    // This has to come before the test for SysEx: a tune request has the code index 5 and would
    // otherwise show as SysEx f6.
    const QString text = systemCommonText(event);
    if (!text.isNull())
        return text;
    constexpr int firstOfSysEx = 4;
    return event.codeIndex() < firstOfSysEx ? midiBytesText(event)
                                            : "SysEx " + midiBytesText(event);
}

QString midiBytesText(const midi_event_t &event)
{
    if (midi_packet_get_released_channels(event))
        return releaseText(event);
    const auto bytes = midi_packet_get_bytes(event);
    return QByteArray(reinterpret_cast<const char *>(bytes.data()), int(bytes.size())).toHex(' ');
}
