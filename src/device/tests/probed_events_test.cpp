/*
 * Feeds short event scripts to the event store and checks which groups come out, how a reader goes
 * on from a sequence number and what gets forgotten. Groups are numbered from 1, and the newest
 * stays hidden from readSince until another begins or publishGroups is called, because more events
 * may still join it. The tests of EventGroupStore publish by hand where they need the last group,
 * while a test of ProbedEvents waits for the event loop to do it.
 */
#include "device/probed_events.h"

#include "testing/probed_events.h"

#include <QTest>

class ProbedEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void groupsEvents_data();
    void groupsEvents();
    void readsOn_data();
    void readsOn();
    void forgetsAndCountsAnew();
    void keepsTheSlotsApart();
    void keepsTheLatestEvents();
};

namespace {

// Each event begins a group of its own and thereby completes the one before. After a count of 5,
// groups 1 to 4 can be read, and 5 once it is published.
void addNotes(EventGroupStore &store, int count)
{
    for (int note = 0; note < count; ++note)
        store.addEvents(probedEvents("0 in on 60"));
}

QList<quint64> numbers(const EventGroupStore::ReadResult &result)
{
    QList<quint64> numbers;
    for (const EventGroup &group : result.groups)
        numbers << group.seq;
    return numbers;
}

} // namespace

void ProbedEventsTest::groupsEvents_data()
{
    QTest::addColumn<QString>("events");
    QTest::addColumn<QList<int>>("sizes"); // of the groups

    using Sizes = QList<int>;
    // Sizes include the source: the first three events make a group of 3, although the last of
    // them comes a tick later.
    QTest::newRow("what was sent for an event")
        << "0 in on 60, 0 out on 60, 1 out on 64, 2 in off 60, 2 out off 60" << Sizes{3, 2};
    // Without a source before it, an output has no group to join and is dropped.
    QTest::newRow("what was sent for an event unknown") << "0 out on 60" << Sizes{};
    QTest::newRow("timed events of a tick")
        << "5 tick on 60, 5 tick on 64, 6 tick off 60" << Sizes{2, 1};
    // A timed event joins a group that began at its own tick, here that of an input; at a new tick
    // it begins another, as in the row above.
    QTest::newRow("timed events at the tick of another event")
        << "5 in on 60, 5 tick on 64" << Sizes{2};
    QTest::newRow("notices") << "5 in on 60, 5 behind, 5 caughtup 3 4" << Sizes{1, 1, 1};
}

void ProbedEventsTest::groupsEvents()
{
    QFETCH(QString, events);
    QFETCH(QList<int>, sizes);
    const auto all = probedEvents(events);

    // Where one batch ends and the next begins makes no difference.
    for (std::size_t split = 0; split < all.size(); ++split) {
        EventGroupStore store;
        const auto middle = all.begin() + static_cast<std::ptrdiff_t>(split);
        // A split of 0 makes the first batch empty, which must change nothing.
        store.addEvents({all.begin(), middle});
        store.addEvents({middle, all.end()});
        store.publishGroups();

        QList<int> found;
        std::vector<ProbeDecoder::event_t> kept;
        for (const EventGroup &group : store.readSince(0).groups) {
            found << static_cast<int>(group.children.size()) + 1;
            kept.push_back(group.source);
            kept.insert(kept.end(), group.children.begin(), group.children.end());
        }
        QCOMPARE(found, sizes);
        // Sources and children laid end to end must give back the input in its order, with nothing
        // lost or doubled.
        QCOMPARE(kept, sizes.isEmpty() ? decltype(kept)() : all);
    }
}

void ProbedEventsTest::readsOn_data()
{
    QTest::addColumn<int>("capacity"); // -1: none
    QTest::addColumn<bool>("isPublished");
    QTest::addColumn<quint64>("since");
    QTest::addColumn<int>("maxGroups");
    QTest::addColumn<QList<quint64>>("read");
    QTest::addColumn<QList<quint64>>("oldestLatestResume");
    QTest::addColumn<bool>("isTruncated");

    using Numbers = QList<quint64>;
    constexpr quint64 beyond = ~quint64(0);
    QTest::newRow("all") << -1 << true << quint64(0) << 0 << Numbers{1, 2, 3, 4, 5}
                         << Numbers{1, 5, 5} << false;
    // Group 5 is still open, so 4 counts as the latest; a reader sent on to 5 would miss that
    // group.
    QTest::newRow("newest may still grow")
        << -1 << false << quint64(2) << 0 << Numbers{3, 4} << Numbers{1, 4, 4} << false;
    // The limit cuts the reading short, so the reader resumes after 3, the last group it got. A
    // limit of 0 means none.
    QTest::newRow("a few") << -1 << true << quint64(2) << 1 << Numbers{3} << Numbers{1, 5, 3}
                           << false;
    QTest::newRow("nothing new") << -1 << true << quint64(5) << 0 << Numbers{} << Numbers{1, 5, 5}
                                 << false;
    QTest::newRow("after a clear")
        << -1 << true << beyond << 0 << Numbers{} << Numbers{1, 5, beyond} << false;
    // With room for 3, groups 3, 4 and the open 5 remain. A reader that stopped at 1 has missed 2,
    // hence truncated; one that stopped at 2 has missed nothing.
    QTest::newRow("some are gone")
        << 3 << false << quint64(1) << 0 << Numbers{3, 4} << Numbers{3, 4, 4} << true;
    QTest::newRow("just not gone")
        << 3 << false << quint64(2) << 0 << Numbers{3, 4} << Numbers{3, 4, 4} << false;
    // The newest group outlives even a capacity of 0.
    QTest::newRow("room for none")
        << 0 << true << quint64(4) << 0 << Numbers{5} << Numbers{5, 5, 5} << false;
}

void ProbedEventsTest::readsOn()
{
    QFETCH(int, capacity);
    QFETCH(bool, isPublished);
    QFETCH(quint64, since);
    QFETCH(int, maxGroups);
    EventGroupStore store(capacity < 0 ? std::nullopt : std::optional<std::size_t>(capacity));
    addNotes(store, 5);
    if (isPublished)
        store.publishGroups();

    const EventGroupStore::ReadResult result = store.readSince(since, maxGroups);
    QTEST(numbers(result), "read");
    QTEST((QList<quint64>{result.oldestSeq, result.latestSeq, result.resumeAfterSeq}),
          "oldestLatestResume");
    QTEST(result.truncated, "isTruncated");
}

void ProbedEventsTest::forgetsAndCountsAnew()
{
    EventGroupStore store;
    addNotes(store, 3);
    store.publishGroups();
    store.clear();
    QCOMPARE(store.readSince(7).latestSeq, 0u);
    // With nothing to read, the reader gets its own position back.
    QCOMPARE(store.readSince(7).resumeAfterSeq, 7u);

    // Numbers start at 1 again, and the second group is still open.
    addNotes(store, 2);
    QCOMPARE(numbers(store.readSince(0)), {1});
}

void ProbedEventsTest::keepsTheSlotsApart()
{
    ProbedEvents events;
    const auto read = [&events](int slot) { return numbers(events.slot(slot).readSince(0)); };
    for (const quint8 slot : {0, 3, 4}) // There is no slot 4.
        events.addBatch({1, 1, slot, 7}, probedEvents("0 in on 60"));
    QCOMPARE(read(0) + read(3), {}); // More may belong to them.
    QTRY_COMPARE(read(0), QList<quint64>{1});
    // Checked without another wait: slot 3 must have been published by the time slot 0 was.
    QCOMPARE(read(3), {1});

    events.release(0);
    QCOMPARE(read(0), {});
    QCOMPARE(read(3), {1});
}

void ProbedEventsTest::keepsTheLatestEvents()
{
    ProbedEvents events;
    for (int note = 0; note < 100'002; ++note)
        events.addBatch({}, probedEvents("0 in on 60"));
    // Groups 3 to 100,002 remain, which is 100,000 of them. A reader that stopped at 1 has missed
    // group 2.
    const EventGroupStore::ReadResult result = events.slot(0).readSince(1);
    QCOMPARE(result.oldestSeq, 3u);
    QVERIFY(result.truncated);
}

QTEST_MAIN(ProbedEventsTest)
#include "probed_events_test.moc"
