/*
 * Tests the rules for port names without a dialog: which ports clash because they share a name,
 * and how a finished edit is summed up in numbers.
 */
#include "views/dialogs/port_name_rules.h"

#include <QTest>

class PortNameRulesTest : public QObject
{
    Q_OBJECT

private slots:
    void findsConflicts_data();
    void findsConflicts();
    void countsChanges();
};

namespace {

constexpr int midiIn = 0, usbIn = 4, virtualIn = 8, midiOut = 16, virtualOut = 24;

} // namespace

void PortNameRulesTest::findsConflicts_data()
{
    QTest::addColumn<int>("port");
    QTest::addColumn<int>("other");
    QTest::addColumn<bool>("isConflict");

    // A clash needs the same kind and the same direction. USB ports 4 and 7 clash, while 3 and 4
    // are neighbours but MIDI and USB, and 0 and 16 are input and output.
    QTest::newRow("same kind") << usbIn << usbIn + 3 << true;
    QTest::newRow("virtual") << virtualOut << virtualOut + 7 << true;
    QTest::newRow("another kind") << midiIn + 3 << usbIn << false;
    QTest::newRow("another direction") << midiIn << midiOut << false;
}

void PortNameRulesTest::findsConflicts()
{
    QFETCH(int, port);
    QFETCH(int, other);
    QFETCH(bool, isConflict);

    PortNames names;
    names[port] = names[other] = "KEYS";
    std::bitset<namedPortCount> expected;
    expected[port] = expected[other] = isConflict;
    // The whole set is compared, so a mark on an uninvolved port fails as well.
    QVERIFY(conflictingPorts(names) == expected);
}

void PortNameRulesTest::countsChanges()
{
    PortNames before, incoming, result;
    before[midiIn] = result[midiIn] = "LEAD";
    incoming[usbIn] = result[usbIn] = "BASS LINE";
    result[virtualOut] = "AB";
    before[virtualIn] = "GONE";

    // Each port falls into one group by where its result comes from. Of 16 physical ports one took
    // BASS LINE and 15 stayed the same, LEAD included.
    const PortNameChangeStats stats = portNameChangeStats(before, incoming, result);
    QCOMPARE(stats.physical.unchanged, 15u);
    QCOMPARE(stats.physical.incoming, 1u);
    QCOMPARE(stats.physical.changed, 0u);
    QCOMPARE(stats.virtuals.unchanged, 14u);
    QCOMPARE(stats.virtuals.incoming, 1u); // now without a name, like the incoming preset
    QCOMPARE(stats.virtuals.changed, 1u);
    // Only ports with a name count: lengths 4, 9 and 2 give an average of 15 / 3 = 5.
    QCOMPARE(stats.shortest, 2u);
    QCOMPARE(stats.longest, 9u);
    QCOMPARE(stats.average, 5u);
}

// No widgets are involved, so the test runs without a GUI application.
QTEST_GUILESS_MAIN(PortNameRulesTest)
#include "port_name_rules_test.moc"
