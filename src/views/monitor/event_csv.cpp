#include "views/monitor/event_csv.h"

#include "views/monitor/event_model.h"

#include <QTextStream>

#include <algorithm>

namespace {

void writeLine(QTextStream &file, QStringList fields)
{
    for (QString &field : fields) {
        const auto isSpecial = [](QChar letter) {
            return QStringView(u", \"\r\n").contains(letter);
        };
        if (std::any_of(field.begin(), field.end(), isSpecial))
            field = '"' + field.replace('"', "\"\"") + '"';
    }
    file << fields.join(',') << '\n';
}

// The fields for the channel and the bytes of an event; empty where the event has none.
QStringList midiFields(const midi_event_t &event)
{
    constexpr int count = 4;
    const int channel = midi_packet_get_channel(event);
    QStringList fields{channel < 0 ? QString() : QString::number(channel + 1)};
    for (const quint8 byte : midi_packet_get_bytes(event))
        fields << QString("%1").arg(byte, 2, 16, QChar('0'));
    while (fields.size() < count)
        fields << QString();
    return fields;
}

} // namespace

void writeEventsCsv(QTextStream &file, const EventModel &events,
                    const std::function<void(int)> &showProgress)
{
    constexpr int linesPerStep = 2000;
    writeLine(file, {"Timestamp", "Event Type", "Incoming", "Outgoing", "Incoming Channel",
                     "Incoming Data 0", "Incoming Data 1", "Incoming Data 2", "Outgoing Channel",
                     "Outgoing Data 0", "Outgoing Data 1", "Outgoing Data 2"});
    for (int row = 0; row < events.rowCount(); ++row) {
        const EventLine &line = events.line(row);
        QStringList fields{events.groupTimeText(row)};
        for (const int column : {EventModel::Type, EventModel::Incoming, EventModel::Outgoing})
            fields << events.text(line, column, true);
        writeLine(file, fields + midiFields(line.incoming()) + midiFields(line.outgoing()));
        if ((row + 1) % linesPerStep == 0)
            showProgress(row + 1);
    }
}
