/*
 * Runs the editor's everyday work against a simulated device whose habits vary from row to row.
 * One test goes through a whole day of loading, storing, restarting, uploading and restoring, and
 * checks at each station that the window and the device agree. The other tells short stories that
 * end with a foreign preset in the window, and checks that it is not taken for the one in slot 1.
 * Both build on a Bench, whose device holds "Lead" in slot 1 before the editor connects.
 */
#include "testing/persian_desktop.h"
#include "workbench/tests/bench.h"

#include <QtTest>

Q_DECLARE_METATYPE(SimulatedHabits)
Q_DECLARE_METATYPE(std::function<void(Bench &)>)

class DeviceHabitsTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsWorkOfADay_data();
    void keepsWorkOfADay();
    void leavesActiveSlotAlone_data();
    void leavesActiveSlotAlone();
};

void DeviceHabitsTest::keepsWorkOfADay_data()
{
    QTest::addColumn<SimulatedHabits>("habits");
    const auto row = [](const char *name, const SimulatedHabits &habits) {
        QTest::newRow(name) << habits;
    };
    row("none", {});
    row("refuses empty slots", {.refusesEmptySlots = true});
    row("counts texts as edits", {.countsTextsAsEdits = true});
    row("clears place 0 alone", {.clearsPlace0Alone = true});
    row("stores comments alone", {.storesCommentsAlone = true});
    row("keeps comments alone", {.keepsCommentsAlone = true});
    row("empties behind pieces", {.emptiesBehindPieces = true});
    row("batches only records", {.batchesOnlyRecords = true});
    // The values go by position, so they must follow the order of the fields in SimulatedHabits; a
    // field after the seventh would keep its default here.
    row("all", {true, true, true, true, true, true, true});
}

// The slots 1 and 3 get presets; the others stay empty.
void DeviceHabitsTest::keepsWorkOfADay()
{
    QFETCH(const SimulatedHabits, habits);
    Bench at;
    SimulatedDevice &device = at.zentrix.device;
    ZentrixSync &sync = at.bench.sync();
    // The empty slot 5 is loaded before the habits are set, so that a device that refuses empty
    // slots can start there, too.
    device.with([&habits](SimulatedMemory &memory) {
        memory.load(5);
        memory.habits = habits;
    });
    // The document is replaced by an empty one before the device is taken over, so whatever the
    // window shows afterwards has come from the device.
    const auto restart = [&at] {
        at.bench.leaveDevice();
        at.bench.installDocument(PresetContent(), {});
        return at.takeOver();
    };
    // The value Modified is requested anew before device().modified is read; the order of the &&
    // chain matters, or an old value would be judged.
    const auto isUntouched = [&] {
        const auto [inSlot, inFile] = at.bench.connectConfirmations(EditorAction::NewPreset);
        return at.bench.isInStep() && !inSlot && !inFile && at.difference().isEmpty() &&
               sync.requestValue(BoxComValue::Modified) && !sync.device().modified;
    };
    QVERIFY(at.takeOver() && isUntouched());
    QVERIFY(at.bench.deviceLoad(1) && isUntouched());
    QVERIFY(at.document.addComment({}, "Second verse", true));
    QVERIFY(at.bench.deviceStore(1) && isUntouched() && restart());
    at.document.toggleBypass(at.document.index(0, 1));
    at.document.setDescription("Solo");
    at.bench.markSaved("solo.zxp");
    QVERIFY(at.bench.deviceStore(3));
    // This change comes after the store in slot 3, so it lives on the device alone and the restart
    // must offer to keep it.
    at.document.toggleBypass(at.document.index(0, 1));
    QVERIFY(restart() && at.bench.connectConfirmations(EditorAction::NewPreset).onDevice);
    QVERIFY(at.bench.deviceLoad(3) && isUntouched());
    device.with([](SimulatedMemory &memory) { memory.load(5); });
    QVERIFY(restart() && isUntouched());
    at.document.addComment({}, "Sketch", true);
    at.bench.markSaved("sketch.zxp");
    at.bench.installDocument(at.document.content(), {});
    QVERIFY(at.bench.uploadDocument());
    at.document.addComment({}, "Only here", true);
    QVERIFY(restart() && at.bench.connectConfirmations(EditorAction::NewPreset).onDevice);

    std::set<int> failedPresets, failedMicrotunings;
    // The device gets back its own dump, which must change nothing: no slot may fail, and the
    // active one reads as before.
    QCOMPARE(sync.importDump(failedPresets, failedMicrotunings, sync.exportDump()), 0);
    QVERIFY(at.bench.reloadActiveSlot() && isUntouched());
    QVERIFY(sync.requestValue(BoxComValue::StoredPresetMask));
    // One bit for each slot: 2 for slot 1 and 8 for slot 3 make 0b1010.
    QCOMPARE(sync.storedPresetMask(), 0b1010u);
    device.with([](SimulatedMemory &memory) {
        // "Sketch" and "Only here" were written while slot 5 was active, so neither may turn up in
        // the comments of these two slots.
        for (const auto &[slot, name] : {std::pair(1, "Lead"), std::pair(3, "Solo")}) {
            const SimulatedPreset &preset = memory.stored(slot);
            QCOMPARE(preset.store.usedCount(), 4);
            QCOMPARE(preset.name, name);
            QCOMPARE(decodeAnnotations(preset.comments).comments.values(), {"Second verse"});
        }
    });
}

void DeviceHabitsTest::leavesActiveSlotAlone_data()
{
    using Story = std::function<void(Bench &)>;
    QTest::addColumn<Story>("story");
    // The wrapper sets the habits before the first connection. It copies its captures, because the
    // story runs long after this function has returned.
    const auto row = [](const char *name, const SimulatedHabits &habits, const Story &story) {
        QTest::newRow(name) << Story([=](Bench &at) {
            at.zentrix.device.with([&habits](SimulatedMemory &memory) { memory.habits = habits; });
            QVERIFY(at.takeOver());
            story(at);
        });
    };
    // The simulator answers the store request directly, so the editor has not sent it and has to
    // find out by itself.
    const auto storeFileInOtherSlot = [](Bench &at) {
        at.bench.installDocument(at.document.content(), "song.zxp");
        QVERIFY(at.bench.uploadDocument() && !at.bench.sync().noticesPresetSwitch());
        at.zentrix.device.with(
            [](SimulatedMemory &memory) { memory.answer(request::storePreset(5)); });
    };
    // Slot 5 is empty and the device refuses such slots, yet deviceLoad() must succeed, while the
    // device is still expected at slot 1 afterwards.
    row("loads an empty slot without a mark", {.refusesEmptySlots = true}, [](Bench &at) {
        at.bench.leaveDevice();
        at.zentrix.device.with([](SimulatedMemory &memory) {
            memory.firmware = {1, 15, 9};
            memory.answer(request::storePreset(1));
        });
        QVERIFY(at.takeOver() && at.bench.deviceLoad(5));
    });
    row("takes no mark during an upload", {.batchesOnlyRecords = true}, [=](Bench &at) {
        storeFileInOtherSlot(at);
        at.bench.leaveDevice();
        at.bench.installDocument(PresetContent(), {});
        QVERIFY(at.takeOver());
    });
}

// The window has a preset from elsewhere, which Store must not put there unasked.
void DeviceHabitsTest::leavesActiveSlotAlone()
{
    QFETCH(const std::function<void(Bench &)>, story);
    Bench at;
    story(at);
    QCOMPARE(at.bench.sync().currentPreset(), 1);
    QVERIFY(!at.bench.belongsInSlot(1));
}

QTEST_MAIN(DeviceHabitsTest)
#include "device_habits_test.moc"
