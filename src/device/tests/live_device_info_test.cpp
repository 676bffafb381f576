/*
 * Asks one LiveDeviceInfo the same questions before the link is made, while it is up and after the
 * device is unplugged, and expects equal defaults in the first and the last case.
 */
#include "device/live_device_info.h"

#include "engine/kinds/value_pipes.h"
#include "engine/pipe_kind.h"
#include "testing/linked_device.h"

#include <QTest>

class LiveDeviceInfoTest : public QObject
{
    Q_OBJECT

private slots:
    void tellsWhatTheDeviceHolds();
};

void LiveDeviceInfoTest::tellsWhatTheDeviceHolds()
{
    constexpr ParamIndex semitones = 1, unknown = 69;
    LinkedDevice zentrix;
    const LiveDeviceInfo info(zentrix.sync);
    // Without a link the count is 8, so index 7 gives an empty microtuning and index 8 gives none.
    const auto hasNothing = [&info] {
        return info.microtuningCount() == 8 && info.microtuning(7) &&
               info.microtuning(7)->isEmpty() && !info.microtuning(8) &&
               info.liveValue(9, semitones) == 0;
    };
    QVERIFY(hasNothing());

    const pipe_t pipe = make_transpose_pipe(5);
    zentrix.device.with([&pipe](SimulatedMemory &memory) {
        // A count of 2 leaves the indices 0 and 1, so index 2 must give nothing below, though 7
        // was still accepted before the connection.
        memory.values[BoxComValue::MicrotuningCount] = 2;
        memory.live().store.setPipe(9, pipe);
    });
    QVERIFY(zentrix.connect());
    QVERIFY(zentrix.sync.writeMicrotuning(1, {"Octave", {1200}}));
    QCOMPARE(info.microtuningCount(), 2);
    QCOMPARE(info.microtuning(1)->description, QString("Octave"));
    QVERIFY(!info.microtuning(2));
    QCOMPARE(info.liveValue(9, semitones), pipe_get_param(pipe, semitones));
    QCOMPARE(info.liveValue(9, unknown), 0u);

    zentrix.device.unplug();
    QCOMPARE(info.liveValue(9, semitones), 0u); // no answer
    QVERIFY(hasNothing());
}

QTEST_GUILESS_MAIN(LiveDeviceInfoTest)
#include "live_device_info_test.moc"
