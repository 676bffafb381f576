/*
 * Checks what ProbeStream adds to the decoded events: full ticks worked out from a clock value, a
 * running number for the events, and a new start after lost or senseless bytes. feed() returns
 * batches of events with the slot and the numbers of the first and last one, and keeps an
 * incomplete event for the next call. After rubbish the stream needs ticks again, which the caller
 * has to supply with setTicks() before times can be completed.
 */
#include "device/probe_stream.h"

#include <QtTest>

class ProbeStreamTest : public QObject
{
    Q_OBJECT

private slots:
    void completesTicks_data();
    void completesTicks();
    void keepsTimeWithoutEvents();
    void numbersEvents();
    void startsAnewAfterRubbish();
};

namespace {

// A MIDI clock came in at that time.
QByteArray clockEvent(int ticks = 5)
{
    // Four hex digits are needed for the two bytes of the time: 5 becomes "0005" and the whole
    // event ff 81 00 05 f8.
    return QByteArray::fromHex("ff81" + QByteArray::number(ticks, 16).rightJustified(4, '0') +
                               "f8");
}

} // namespace

void ProbeStreamTest::completesTicks_data()
{
    QTest::addColumn<quint32>("clock");
    QTest::addColumn<int>("sent");
    QTest::addColumn<quint32>("ticks");

    QTest::newRow("a little later") << 0x12345678u << 0x5680 << 0x12345680u;
    QTest::newRow("a little earlier") << 0x12345678u << 0x5670 << 0x12345670u;
    // The first time is placed as near to the clock as possible. Here 0x12348010 is 0x2998 ahead,
    // while 0x12340010 would be 0x5668 behind.
    QTest::newRow("the low bits began anew") << 0x12345678u << 0x0010 << 0x12348010u;
    QTest::newRow("the clock was faster") << 0x12348010u << 0x7FF0 << 0x12347FF0u;
}

void ProbeStreamTest::completesTicks()
{
    QFETCH(const quint32, clock);
    QFETCH(const int, sent);
    QFETCH(const quint32, ticks);
    ProbeStream stream(false, clock);
    QCOMPARE(stream.feed(clockEvent(sent)).at(0).events.at(0).ticks, ticks);
    // From then on the time only goes forward.
    constexpr int pause = 0x6000;
    // The pause is longer than half of the 0x8000 range, so the nearest time would be the wrong
    // one. From 0x5680 the stream sends 0x3680, which must be read as 0x6000 later and not as
    // 0x2000 earlier.
    stream.feed(clockEvent((sent + pause) % 0x8000));
    QCOMPARE(stream.ticks(), ticks + pause);
}

void ProbeStreamTest::keepsTimeWithoutEvents()
{
    ProbeStream stream(false, 0x12340000);
    // These blocks carry times and no events. The last one starts a new round at 0x12348000; if
    // they were ignored, the event below would end up at 0x12340005.
    for (const char *const time : {"ff862000", "ff864000", "ff866000", "ff860000"})
        QVERIFY(stream.feed(QByteArray::fromHex(time)).empty());
    QCOMPARE(stream.feed(clockEvent()).at(0).events.at(0).ticks, 0x12348005u);
}

void ProbeStreamTest::numbersEvents()
{
    ProbeStream stream;
    const auto numbers = [&stream](const QByteArray &bytes) {
        QList<int> numbers;
        for (const auto &[metadata, events] : stream.feed(bytes))
            numbers << metadata.slot << metadata.firstSequence << metadata.lastSequence;
        return numbers;
    };
    const QByteArray otherSlot = QByteArray::fromHex("ff8803");
    QCOMPARE(numbers(clockEvent() + clockEvent() + clockEvent()), QList({0, 1, 3}));
    // The numbers run on across feeds and slots: 4 goes to slot 0 and 5 to slot 3. The three bytes
    // at the end are a piece of an event and get no number yet.
    QCOMPARE(numbers(clockEvent() + otherSlot + clockEvent() + clockEvent().left(3)),
             QList({0, 4, 4, 3, 5, 5}));
    // The missing bytes complete that event, still in slot 3 as the last marker said.
    QCOMPARE(numbers(clockEvent().mid(3)), QList({3, 6, 6}));
}

void ProbeStreamTest::startsAnewAfterRubbish()
{
    ProbeStream stream(true, 0x12345678);
    const QByteArray counted = clockEvent() + '\0';
    const QByteArray lostEvents = QByteArray::fromHex("ff8e 5680 00000002 00000003");
    // The report of lost events has 12 bytes. With one of them missing, just the counted event
    // comes out and the ticks are still good.
    QCOMPARE(stream.feed(counted + lostEvents.left(11)).size(), 1u);
    QVERIFY(!stream.needsTicks());
    QCOMPARE(stream.feed(lostEvents.mid(11)).size(), 1u);
    QVERIFY(stream.needsTicks());
    stream.setTicks(0x20000000);

    // A count that goes on and on can never be completed, so the stream has to give it up instead
    // of waiting for more.
    const QByteArray endlessCount = QByteArray::fromHex("ff82 0005") + QByteArray(12, '\x81');
    // The sound event in front of the rubbish is still delivered, and only then are new ticks
    // asked for.
    QCOMPARE(stream.feed(counted + endlessCount).size(), 1u);
    QVERIFY(stream.needsTicks());
    stream.setTicks(0x20006000);
    QVERIFY(stream.feed({}).empty());
    const auto batches = stream.feed(clockEvent(0x6005) + '\0');
    QCOMPARE(batches.size(), 1u);
    // Neither the rubbish nor setTicks() resets the numbers: two counted events and the report of
    // lost ones took 1 to 3.
    QCOMPARE(batches[0].metadata.firstSequence, 4u);
    QCOMPARE(batches[0].events[0].ticks, 0x20006005u);
}

QTEST_GUILESS_MAIN(ProbeStreamTest)
#include "probe_stream_test.moc"
