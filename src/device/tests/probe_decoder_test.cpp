/*
 * Feeds streams of probe bytes, written as hex, to a ProbeDecoder and compares the events it makes
 * of them with a short text. The decoder returns how many bytes it has used; the caller keeps the
 * others and offers them again in front of the next ones. Finished events are then fetched with
 * takeGroups(), sorted into groups by slot. A second test follows how the short times in the
 * stream grow into a full tick count.
 */
#include "device/probe_decoder.h"
#include "testing/event_text.h"

#include <QtEndian>
#include <QtTest>

class ProbeDecoderTest : public QObject
{
    Q_OBJECT

private slots:
    void decodes_data();
    void decodes();
    void timeNeverGoesBack();
};

namespace {

// "slot: ticks event, ..."; what came in and went out is marked by < and >.
QString print(const std::vector<ProbeDecoder::Group> &groups)
{
    QStringList texts;
    for (const ProbeDecoder::Group &group : groups) {
        QStringList events;
        for (const ProbeDecoder::event_t &event : group.events) {
            midi_event_t midi;
            // The lowest byte of the data is the first one of the message, so 0x643c90 becomes 90
            // 3c 64, which prints as "on 60". The cast drops everything above 32 bits.
            qToLittleEndian(static_cast<quint32>(event.data), midi.bytes.data());
            // Depends on the order of the enumerators: the types up to MappedEvent carry MIDI, and
            // so does MappedEventDropped further on. The others are printed as a hex number.
            const bool isMidi = event.type <= ProbeDecoder::event_t::MappedEvent ||
                                event.type == ProbeDecoder::event_t::MappedEventDropped;
            const QString data = isMidi ? event_text::print(midi) : QString::number(event.data, 16);
            // The direction picks its sign by position, so it must be 0, 1 or 2. In "5<0 on 60"
            // the event came in at tick 5 and has type 0.
            events << QString("%1%2%3 %4")
                          .arg(event.ticks)
                          .arg(QStringView(u"!<>").at(event.direction))
                          .arg(event.type)
                          .arg(data);
        }
        texts << QString("%1: %2").arg(group.slot).arg(events.join(", "));
    }
    return texts.join("; ");
}

} // namespace

void ProbeDecoderTest::decodes_data()
{
    QTest::addColumn<bool>("isExtended");
    QTest::addColumn<QByteArray>("stream");
    QTest::addColumn<QString>("events");

    // fromHex() skips the spaces, so they just make the streams easier to read.
    const auto row = [](const char *name, bool isExtended, const char *stream, const char *events) {
        QTest::newRow(name) << isExtended << QByteArray::fromHex(stream) << QString(events);
    };
    row("one event", false, "ff8801 ff81 0005 903c64", "1: 5<0 on 60");
    // The first event after a time is the one that came in, and those behind it went out. The
    // bytes ff0006 set a new time, so the last event is an incoming one again.
    row("event with what it became", false, "ff8801 ff81 0005 903c64 904064 904364 ff0006 804300",
        "1: 5<0 on 60, 5>0 on 64, 5>0 on 67, 6<0 off 67");
    row("two slots", false, "ff8800 ff81 0005 f8 ff8803 ff83 0006 fa",
        "0: 5<0 clock; 3: 6<2 start");
    // ff86 moves the time from 7 to 9 and leaves direction and type as ff82 has set them.
    row("ticks", false, "ff82 0007 903c64 ff86 0009 f8", "0: 7>1 on 60, 9>1 clock");
    row("goes on without a new time", false, "ff81 0005 f8 fa ff85 fa",
        "0: 5<0 clock, 5>0 start, 5<0 start");
    row("parameter", false, "ff84 0005 000000ff 0c", "0: 5<3 ff0000000c");
    row("escaped byte", false, "ff81 0005 903c ffff 64", "0: 5<0 0fff0000");
    row("raw packet", false, "ff81 0005 ff87 09903c64 ff87 19903c64",
        "0: 5<0 on 60, 5>0 on 60 port1");
    row("raw packet outside of a block", false, "ff87 09903c64 ff81 0005 f8", "0: 5<0 clock");
    row("overflow", false, "ff8f ff8e 0009 00000002 00000003", "0: 0!4 0, 9!6 300000002");
    row("dropped event, end of block", false, "ff80 0005 f8 ff89 0102", "0: 5<5 clock");
    row("counted run", true, "ff82 0005 02 903c64 904064", "0: 5>1 on 60, 5>1 on 64");
    // 02 announces two events and one has come. Nothing is given out until the run is complete.
    row("counted run, one missing", true, "ff82 0005 02 903c64", "");
    row("single event waits for its run", true, "ff81 0005 903c64", "");
    row("single event without a run", true, "ff81 0005 903c64 00", "0: 5<0 on 60");
    // After an incoming event comes the count of its results. Here 00 ends the first one without
    // any, and 01 repeats the same incoming event, now with one result, 804000.
    row("same event again", true, "ff81 0005 903c64 00 01 804000",
        "0: 5<0 on 60, 5<0 on 60, 5>0 off 64");
    // The block that does not match its count is dropped as a whole, and the next marker starts
    // afresh, so just the clock at tick 6 is left.
    row("more than announced", true, "ff82 0005 01 f001 90 ff81 0006 f8 00", "0: 6<0 clock");
    row("text between blocks", false, "1234 ff8805 5678", "");
}

// However the stream is cut into pieces, the events are the same.
void ProbeDecoderTest::decodes()
{
    QFETCH(const bool, isExtended);
    QFETCH(const QByteArray, stream);
    // Pieces of one byte cut through every marker, time and event; the last size hands over the
    // stream at once.
    for (const int pieceSize : {1, 2, 3, 5, stream.size()}) {
        ProbeDecoder decoder(isExtended);
        QByteArray waiting;
        std::vector<ProbeDecoder::Group> groups;
        for (int i = 0; i < stream.size(); i += pieceSize) {
            waiting += stream.mid(i, pieceSize);
            const auto *const bytes = reinterpret_cast<const quint8 *>(waiting.constData());
            const int consumed = decoder.feed({bytes, static_cast<std::size_t>(waiting.size())});
            // What the decoder has not used stays in front, so a marker cut in two is offered
            // again together with its second half.
            waiting.remove(0, consumed);
            for (const ProbeDecoder::Group &group : decoder.takeGroups()) {
                // Small pieces spread the events of a slot over several groups. Joining neighbours
                // of the same slot makes the text independent of the cutting.
                if (groups.empty() || groups.back().slot != group.slot)
                    groups.push_back({group.slot, {}});
                auto &events = groups.back().events;
                events.insert(events.end(), group.events.begin(), group.events.end());
            }
        }
        QTEST(print(groups), "events");
        // Holds for the incomplete runs too: the decoder takes their bytes and keeps them itself,
        // so they are not offered twice.
        QVERIFY(waiting.isEmpty());
    }
}

void ProbeDecoderTest::timeNeverGoesBack()
{
    ProbeDecoder decoder;
    // The times have 15 bits, and one that is lower than the last means that they began anew.
    // After 0x7FFF a 0 is thus 32768; after 1 another 0 is 65536, one more round of 0x8000 ahead.
    for (const auto &[sent, ticks] : {
             std::pair(0x7FFF, 32767), {0, 32768},
               {1, 32769},
               {0, 65536}
    }) {
        const quint8 bytes[] = {0xFF, 0x81, quint8(sent >> 8), quint8(sent), 0xF8};
        decoder.feed(bytes);
        QCOMPARE(decoder.ticks(), quint32(ticks));
    }
}

QTEST_GUILESS_MAIN(ProbeDecoderTest)
#include "probe_decoder_test.moc"
