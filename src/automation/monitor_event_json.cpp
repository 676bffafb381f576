/*
 * Turns one decoded probe event into a JSON object for the clients. The type and the direction are
 * looked up by number in tables, and the type then decides how the rest of the event is read: as
 * overflow counts, as a parameter with its value, or as a MIDI message that midiJson describes. A
 * number outside a table gets a fallback name, so the reply has a type and a direction in any
 * case.
 */
#include "automation/monitor_event_json.h"

#include "engine/midi_event.h"

#include <QJsonArray>

namespace {

using Event = ProbeDecoder::event_t;

// The rows are the event's type and its direction.
constexpr const char *eventTypes[] = {"midi_event_processed",
                                      "ticks_event_processed",
                                      "mapping_event_processed",
                                      "set_param_event_processed",
                                      "overflow",
                                      "mapped_event_dropped",
                                      "overflow_summary"};
constexpr const char *directions[] = {"unknown", "input", "output"};

struct MessageKind {
    const char *name;
    const char *data1 = nullptr, *data2 = nullptr; // what the data bytes are called
};

// The row is the filter type.
// clang-format off
constexpr MessageKind messageKinds[] = {
    {"note_on",          "note",     "velocity"},
    {"note_off",         "note",     "velocity"},
    {"channel_pressure", "pressure"            },
    {"control_change",   "cc",       "value"   },
    {"program_change",   "program"             },
    {"pitch_bend"                              },
    {"poly_aftertouch",  "note",     "pressure"},
    {"sysex"}, {"midi_timecode"}, {"song_pos_pointer"}, {"song_select"}, {"tune_request"},
    {"clock"}, {"start"}, {"continue"}, {"stop"}, {"active_sensing"}, {"reset"},
};
// clang-format on

template <typename Row, std::size_t count> Row rowOr(const Row (&rows)[count], int row, Row other)
{
    // With the three directions, rows 0 to 2 give a name, while -1 and 3 give `other`. The cast
    // keeps the comparison signed.
    return row >= 0 && row < static_cast<int>(count) ? rows[row] : other;
}

QJsonObject midiJson(const midi_event_t &event)
{
    const int type = midi_packet_get_filter_type(event);
    const MessageKind kind =
        rowOr(messageKinds, type, {type == filter_type::sysExEnd ? "sysex_end" : "unknown"});
    QJsonObject json;
    json["type"] = kind.name;
    json["event"] = event.bytes[0];
    json["status"] = event.status();
    // The raw data bytes go out for every kind of message; the named members below repeat them
    // where the table has a name.
    json["data"] = QJsonArray{event.data1(), event.data2()};
    if (filter_type_is_channel_message(type))
        json["channel"] = event.channel();
    if (kind.data1)
        json[kind.data1] = event.data1();
    // A program change names its first byte only, so it gets "program" and no second member.
    if (kind.data2)
        json[kind.data2] = event.data2();
    if (type == filter_type::pitchBend)
        json["value"] = event.data14();
    return json;
}

} // namespace

QJsonObject apiMonitorEventJson(const Event &event)
{
    QJsonObject json;
    json["ticks"] = QString::number(event.ticks);
    json["type"] = rowOr(eventTypes, event.type, "invalid");
    json["direction"] = rowOr(directions, event.direction, "unknown");
    if (event.type == Event::OverflowSummary) {
        json["overflowInEvents"] = qint64(event.firstNumber());
        json["overflowOutEvents"] = qint64(event.secondNumber());
    } else if (event.type == Event::ParamSet) {
        json["paramIndex"] = qint64(event.firstNumber());
        json["value"] = QString::number(event.secondNumber());
    } else if (event.type != Event::Overflow) {
        // Every type not singled out above is read as a MIDI message. A new type that carries
        // something else needs its own branch before this one.
        json["midi"] = midiJson(event.midiEvent());
    }
    return json;
}
