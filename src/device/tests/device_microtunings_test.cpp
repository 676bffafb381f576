/*
 * Writes scales to a simulated device and compares what its memory then holds with hand-computed
 * values, before reading the same slot back through the sync object. Tunings that are too large,
 * or hold values with no fixed-point form, must be refused before anything goes over the line. Qt
 * Test runs each _data function first and then its partner once per row, so column names and types
 * must match the QFETCH lines.
 */
#include "testing/linked_device.h"

#include <QtTest>

#include <limits>

using Pieces = QMap<int, std::pair<quint64, quint64>>;
// The alias is needed because the commas in the template type would split the macro's argument.
Q_DECLARE_METATYPE(Pieces)
Q_DECLARE_METATYPE(Microtuning)

class DeviceMicrotuningsTest : public QObject
{
    Q_OBJECT

private slots:
    void writesMicrotuning_data();
    void writesMicrotuning();
    void refusesWhatDoesNotFit_data();
    void refusesWhatDoesNotFit();
};

void DeviceMicrotuningsTest::writesMicrotuning_data()
{
    QTest::addColumn<Microtuning>("tuning");
    QTest::addColumn<Pieces>("pieces");
    QTest::addColumn<QByteArray>("description"); // with what fills it up

    // Scale values are stored as cents times 32768, so 1.5 becomes 49152. Negative ones wrap
    // around in the unsigned type.
    constexpr quint64 cent = 32768;
    QTest::newRow("empty") << Microtuning() << Pieces{{0, {0, 0}}} << QByteArray();
    QTest::newRow("one value") << Microtuning{"Seven l", {1.5}} << Pieces{{0, {1, 49152}}}
                               << QByteArray("Seven l\0", 8);
    // Piece 0 pairs the number of values with the first value, later pieces take two values each,
    // and an unused half is 0. Eight letters fill a block of eight bytes, so the closing zero
    // needs a second one.
    QTest::newRow("two values") << Microtuning{"Eight le", {-50, 1200}}
                                << Pieces{{0, {2, -50 * cent}}, {1, {1200 * cent, 0}}}
                                << QByteArray("Eight le\0\0\0\0\0\0\0\0", 16);
    QTest::newRow("three values") << Microtuning{"", {1, 2, 3}}
                                  << Pieces{{0, {3, cent}}, {1, {2 * cent, 3 * cent}}}
                                  << QByteArray();
    QTest::newRow("longest text") << Microtuning{QString(511, 'x'), {}} << Pieces{{0, {0, 0}}}
                                  << QByteArray(511, 'x') + '\0';
}

void DeviceMicrotuningsTest::writesMicrotuning()
{
    QFETCH(const Microtuning, tuning);
    QFETCH(const Pieces, pieces);
    QFETCH(const QByteArray, description);
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    QVERIFY(zentrix.sync.writeMicrotuning(7, tuning));
    QCOMPARE(zentrix.sync.device().microtuning(7)->cents, tuning.cents);
    zentrix.device.with([&](SimulatedMemory &memory) {
        QCOMPARE(memory.microtunings[7].pieces, pieces);
        QCOMPARE(memory.microtunings[7].description, description);
        QCOMPARE(memory.values[BoxComValue::PendingMicrotuning], 255u);
    });
    QCOMPARE(zentrix.sync.readMicrotuningScale(7), std::optional(tuning.cents));
    QCOMPARE(zentrix.sync.readMicrotuningDescription(7), tuning.description);
}

void DeviceMicrotuningsTest::refusesWhatDoesNotFit_data()
{
    QTest::addColumn<int>("slot");
    QTest::addColumn<Microtuning>("tuning");

    QTest::newRow("slot") << 8 << Microtuning();
    QTest::newRow("scale") << 0 << Microtuning{"", QVector<double>(128)};
    // Two bytes per letter in UTF-8 make 512, one more than the longest text accepted above.
    QTest::newRow("description") << 0 << Microtuning{QString(256, QChar(0xFC)), {}};
    // 3e14 times 32768 is about 9.8e18, beyond the 9.2e18 of a signed 64-bit number.
    QTest::newRow("value") << 0 << Microtuning{"", {3e14}};
    QTest::newRow("infinity") << 0 << Microtuning{"", {-std::numeric_limits<double>::infinity()}};
    QTest::newRow("no number") << 0 << Microtuning{"", {std::numeric_limits<double>::quiet_NaN()}};
}

void DeviceMicrotuningsTest::refusesWhatDoesNotFit()
{
    QFETCH(const int, slot);
    QFETCH(const Microtuning, tuning);
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    // Drops the requests of connecting, so that the last check sees only what the refused write
    // has sent.
    zentrix.device.takeRequests();
    QVERIFY(!zentrix.sync.writeMicrotuning(slot, tuning));
    QVERIFY(zentrix.device.takeRequests().empty());
}

QTEST_GUILESS_MAIN(DeviceMicrotuningsTest)
#include "device_microtunings_test.moc"
