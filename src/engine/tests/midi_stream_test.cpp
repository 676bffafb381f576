/*
 * Checks the way from a raw MIDI byte stream to four-byte event packets and back. The first byte
 * of a packet holds the cable in its upper half and the class of the message in its lower half.
 * The parser is fed one byte at a time, and the encoder leaves out repeated status bytes. Further
 * tests sort single packets by filter type, length and the channels whose notes they end.
 */
#include "engine/midi_stream.h"

#include <QtTest>

// Lets Qt Test keep events in a data column.
Q_DECLARE_METATYPE(midi_event_t)

class MidiStreamTest : public QObject
{
    Q_OBJECT

private slots:
    void parsesBytes_data();
    void parsesBytes();
    void leavesOutRunningStatus();
    void tellsMessagesApart_data();
    void tellsMessagesApart();
    void knowsWhatEndsNotes();
};

void MidiStreamTest::parsesBytes_data()
{
    QTest::addColumn<QByteArray>("bytes");
    QTest::addColumn<QByteArray>("events"); // of cable 2
    // fromHex skips the spaces, which only group the digits for the reader.
    const auto hex = &QByteArray::fromHex;
    // The second note has no status byte of its own, so the parser has to fill in 0x90. 0x29 is
    // cable 2 with class 9.
    QTest::newRow("running status") << hex("903C40 3E00") << hex("29903C40 29903E00");
    QTest::newRow("one data byte") << hex("C005 06 D107") << hex("2CC00500 2CC00600 2DD10700");
    // The clock must neither end the SysEx nor become part of its data.
    QTest::newRow("clock inside of SysEx")
        << hex("F00102 F8 03F7") << hex("24F00102 2FF80000 2603F700");
    QTest::newRow("SysEx end alone in its packet") << hex("F00102 F7") << hex("24F00102 25F70000");
    QTest::newRow("full SysEx end") << hex("F001F7") << hex("27F001F7");
    QTest::newRow("end without SysEx") << hex("F7") << hex("25F70000");
    // The unfinished note on loses its status byte, and its data byte 3C goes out alone as class
    // F.
    QTest::newRow("message cut short") << hex("903C B00701") << hex("2F3C0000 2BB00701");
    QTest::newRow("data without status") << hex("3C4001") << hex("");
    // F1 and F3 take one data byte and F2 takes two. What follows is dropped, as no status is left
    // that it could belong to.
    QTest::newRow("system common ends running status")
        << hex("F1050607080910 F2010203040506 F301020304") << hex("22F10500 23F20102 22F30100");
    // F6 discards the note on that was begun with 90 3C, so the bytes 3C 40 after it are dropped
    // too.
    QTest::newRow("tune request drops a message") << hex("903CF63C40") << hex("25F60000");
}

void MidiStreamTest::parsesBytes()
{
    QFETCH(const QByteArray, bytes);
    MidiStreamParser parser(2);
    QByteArray events;
    for (const char byte : bytes) {
        // A byte may complete no event, and then the loop adds nothing. Each event adds all four
        // bytes, with 0 in the unused ones.
        for (const midi_event_t &event : parser.feed(static_cast<std::uint8_t>(byte)))
            events.append(reinterpret_cast<const char *>(event.bytes.data()), sizeof event);
    }
    QTEST(events, "events");
}

// After 90 3C 40 the next note goes out as 3E 40 alone, with F8 in between. F1 ends the running
// status, so the note after it begins with 90 again, and 80 is written because it differs.
void MidiStreamTest::leavesOutRunningStatus()
{
    // Clock goes between without harm; other system messages end the running status, and repeat
    // their own.
    const midi_event_t events[] = {
        {{0x09, 0x90, 0x3C, 0x40}}, {{0x0F, 0xF8}},       {{0x09, 0x90, 0x3E, 0x40}},
        {{0x02, 0xF1, 0x05}},       {{0x02, 0xF1, 0x16}}, {{0x09, 0x90, 0x3E, 0x00}},
        {{0x08, 0x80, 0x3C, 0x00}},
    };
    QByteArray sent;
    // The encoder keeps the last status here from call to call; 0 means that there is none yet.
    std::uint8_t runningStatus = 0;
    for (const midi_event_t &event : events) {
        for (const std::uint8_t byte : midi_stream_encode(event, runningStatus))
            sent.append(static_cast<char>(byte));
    }
    QCOMPARE(sent.toHex(), QByteArray("903c40f83e40f105f116903e00803c00"));
}

void MidiStreamTest::tellsMessagesApart_data()
{
    QTest::addColumn<midi_event_t>("event");
    QTest::addColumn<int>("type");
    QTest::addColumn<int>("size");
    const auto row = [](const char *name, const midi_event_t &event, int type, int size) {
        QTest::newRow(name) << event << type << size;
    };
    row("no event", {}, filter_type::none, 0);
    row("quarter frame",
        {
            {0x02, 0xF1, 0x10}
    },
        filter_type::quarterFrame, 2);
    row("song position",
        {
            {0x03, 0xF2, 0x01, 0x02}
    },
        filter_type::songPosition, 3);
    row("tune request",
        {
            {0x05, 0xF6}
    },
        filter_type::tuneRequest, 1);
    // The length follows from the class even where the status does not fit it: class 5 is one
    // byte.
    row("real-time byte as system common",
        {
            {0x05, 0xF8}
    },
        filter_type::none, 1);
    row("SysEx goes on",
        {
            {0x04, 0x01, 0x02, 0x03}
    },
        filter_type::sysEx, 3);
    row("SysEx ends alone",
        {
            {0x05, 0xF7}
    },
        filter_type::sysExEnd, 1);
    row("SysEx ends with data",
        {
            {0x06, 0x01, 0xF7}
    },
        filter_type::sysExEnd, 2);
    row("note on",
        {
            {0x29, 0x90, 0x3C, 0x01}
    },
        filter_type::noteOn, 3);
    // The velocity of 0 decides the type, although both class and status are those of a note on.
    row("note on that ends a note",
        {
            {0x29, 0x90, 0x3C, 0x00}
    },
        filter_type::noteOff, 3);
    row("note off",
        {
            {0x28, 0x80, 0x3C, 0x40}
    },
        filter_type::noteOff, 3);
    row("channel pressure",
        {
            {0x0D, 0xD0, 0x3C}
    },
        filter_type::channelPressure, 2);
    row("continue",
        {
            {0x0F, 0xFB}
    },
        filter_type::resume, 1);
    row("reset",
        {
            {0x0F, 0xFF}
    },
        filter_type::systemReset, 1);
    row("undefined real-time byte",
        {
            {0x0F, 0xF9}
    },
        filter_type::none, 1);
    row("stray byte",
        {
            {0x0F, 0x3C}
    },
        filter_type::none, 1);
}

void MidiStreamTest::tellsMessagesApart()
{
    QFETCH(const midi_event_t, event);
    QTEST(midi_packet_get_filter_type(event), "type");
    QTEST(midi_packet_get_size(event), "size");
}

void MidiStreamTest::knowsWhatEndsNotes()
{
    const midi_event_t controller{
        {0x0B, 0xB4, 123, 0}
    },
        channel{{0x00, 0x85, 0, 0}}, everything{{0x00, 0x80, 0, 1}}, noteOff{{0x08, 0x85, 0, 0}};
    // Controller 123 silences a channel but does not count as releasing it. In the mask, bit 0 is
    // the first channel, so status 0xB4 gives 1 << 4.
    QVERIFY(!midi_packet_get_released_channels(controller));
    QCOMPARE(midi_packet_get_silenced_channels(controller), 1 << 4);
    // In a packet of class 0 with status 0x8n, a last byte of 0 silences channel n alone and 1
    // silences all sixteen. An ordinary note off has class 8 and ends a single note, so its mask
    // is empty.
    QCOMPARE(midi_packet_get_silenced_channels(channel), 1 << 5);
    QCOMPARE(midi_packet_get_silenced_channels(everything), 0xFFFF);
    QVERIFY(!midi_packet_get_silenced_channels(noteOff));
}

QTEST_GUILESS_MAIN(MidiStreamTest)
#include "midi_stream_test.moc"
