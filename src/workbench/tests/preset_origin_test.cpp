/*
 * Checks what the editor believes about the origin of its preset: a file, a slot, or nothing that
 * is kept. The tests let the editor and the simulated device act in turn, where requests answered
 * directly by the simulated memory stand for what somebody does at the device. Then they ask the
 * bench whether the document belongs in a slot, and what it would offer to save before an action.
 * A lost link becomes known only by a failing request, and a store at the device by a poll, a
 * question or the next connection, so the order of the steps is part of each test.
 */
#include "testing/persian_desktop.h"
#include "workbench/tests/bench.h"

#include <QtTest>

Q_DECLARE_METATYPE(std::function<void(Bench &)>)

// Whose preset the device plays, and what may replace it unasked
class PresetOriginTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsFileAfterLostLink();
    void knowsWhichSlotIsItsOwn();
    void offersToSaveWhatWouldBeLost_data();
    void offersToSaveWhatWouldBeLost();
    void describesNoUnstoredPreset();
    void knowsWhichSlotWasStoredAtTheDevice();
    void knowsPresetLoadedAfterStoreAtTheDevice();
    void noticesStoreAtTheDevice();
    void noticesALoadBeforeASave();
    void knowsPresetStoredAtTheDeviceAfterRestart();
    void namesNoOtherSlotAfterLostLink();
};

void PresetOriginTest::keepsFileAfterLostLink()
{
    // The file has to survive both when the slot holds something else and when the same preset was
    // also stored there.
    for (const bool isInSlot : {false, true}) {
        Bench at;
        QVERIFY(at.takeOver());
        PresetContent song = at.document.content();
        // The slot is called "Lead", so the description at the end tells whether the open document
        // was kept or a new one was made from the slot.
        song.description = "Song";
        at.bench.installDocument(song, "song.zxp");
        QVERIFY(at.bench.uploadDocument());
        if (isInSlot)
            QVERIFY(at.bench.deviceStore(1));
        at.zentrix.device.unplug();
        // The failing request has to come before the device is plugged in again, or the loss would
        // pass unnoticed.
        QVERIFY(!at.bench.sync().requestValue(BoxComValue::Model)); // as a poll does
        at.zentrix.device.plug();
        QVERIFY(at.takeOver());
        QVERIFY(at.bench.hasFile() && !at.bench.isModified());
        QCOMPARE(at.bench.fileName(), "song.zxp");
        QCOMPARE(at.document.getDescription(), "Song");

        // The same slot is loaded once more, so its number doesn't change. It must still count as
        // a switch, and the preset taken over no longer belongs to the file.
        at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(1); });
        QVERIFY(at.bench.sync().noticesPresetSwitch() && at.bench.takeDevicePreset());
        QVERIFY(!at.bench.hasFile());
    }
}

void PresetOriginTest::knowsWhichSlotIsItsOwn()
{
    Bench at;
    QVERIFY(at.takeOver());
    QVERIFY(at.bench.belongsInActiveSlot());
    QVERIFY(at.bench.deviceStore(7)); // The device stays at its slot.
    QVERIFY(!at.bench.belongsInActiveSlot());
    QVERIFY(at.bench.deviceStore(1));
    QVERIFY(at.bench.belongsInActiveSlot());
    // Saving gives the preset a file as its home, although slot 1 holds the same content.
    at.bench.markSaved("song.zxp");
    QVERIFY(!at.bench.belongsInActiveSlot());

    // An AI client replaces the preset of the file, and the user takes that back.
    at.document.toggleBypass(at.document.index(0, 1));
    QVERIFY(at.bench.sync().loadDevice(1));
    // The replacement is a step on the undo stack, between two bypass changes. The first undo
    // below takes back the later change and stays in the slot's preset; the second takes back the
    // replacement and returns to that of the file.
    at.bench.adoptDevicePreset(*at.bench.downloadDevicePreset(), false);
    at.document.toggleBypass(at.document.index(0, 1));
    at.undo.undo();
    QVERIFY(at.bench.belongsInActiveSlot());
    at.undo.undo();
    QVERIFY(!at.bench.belongsInActiveSlot());
    QCOMPARE(at.bench.fileName(), QString("song.zxp"));
    // What the slot gets now must not be replaced by the preset that the next step brings back.
    at.bench.markSaved({});
    // Slot 1 now gets the preset from before the replacement. The redo brings back the one that
    // was loaded from this slot earlier, and that one has lost its place there.
    QVERIFY(at.bench.deviceStore(1));
    QVERIFY(at.bench.belongsInActiveSlot());
    at.undo.redo();
    QVERIFY(!at.bench.belongsInActiveSlot() && at.bench.initialName());

    // The device goes on playing the preset of a file, and the editor comes back.
    const auto returns = [&at] {
        at.bench.leaveDevice();
        return at.takeOver();
    };
    at.bench.installDocument(at.document.content(), "song.zxp");
    QVERIFY(at.bench.uploadDocument() && returns());
    QVERIFY(!at.bench.belongsInActiveSlot());
    QVERIFY(at.bench.deviceStore(7) && returns()); // The active slot still holds another one.
    QVERIFY(!at.bench.belongsInActiveSlot());
    QVERIFY(at.bench.deviceStore(1) && returns());
    // A preset can have both homes: the slot that holds it and the name of its file.
    QVERIFY(at.bench.belongsInSlot(1) && at.bench.fileName() == "song.zxp");
}

void PresetOriginTest::offersToSaveWhatWouldBeLost_data()
{
    using Story = std::function<void(Bench &)>; // since the device was connected
    QTest::addColumn<Story>("story");
    // In a slot or a file, before each EditorAction: new, close, connect, leave, open, upgrade,
    // load, reload
    QTest::addColumn<QString>("offers");
    // Each entry of `offers` is "s" for a slot, "f" for a file, "sf" for both or "-" for neither.
    // The order of the entries is that of the enumerators, so a new EditorAction before ReloadSlot
    // shifts them in all rows.
    const auto row = [](const char *name, const QString &offers, const Story &story) {
        QTest::newRow(name) << story << offers;
    };
    // Makes one undo step, so a single undo leads back to the preset as it was.
    const auto edit = [](Bench &at) { at.document.toggleBypass(at.document.index(0, 1)); };
    const auto restart = [](Bench &at) {
        at.bench.leaveDevice();
        at.bench.installDocument(PresetContent(), {});
        QVERIFY(at.takeOver());
    };
    // With no device to store in, a file is all that can be offered, and leaving the device costs
    // nothing.
    const QString nothing = "- - - - - - - -", inWindowOnly = "f f f - f f f f";
    // The device keeps playing the preset, so closing, connecting and leaving lose nothing; only
    // what replaces it there needs a question.
    const QString onDeviceOnly = "sf - - - sf sf sf f";
    row("untouched", nothing, [](Bench &) {});
    row("edited", "sf sf f s sf sf sf f", edit);
    // The device stores what it is playing, without a request from the editor.
    const auto store = [](Bench &at, int slot) {
        at.zentrix.device.with(
            [slot](SimulatedMemory &memory) { memory.answer(request::storePreset(slot)); });
    };
    const auto storeAtDevice = [=](Bench &at, int slot) {
        edit(at);
        store(at, slot);
    };
    const auto loseLink = [](Bench &at) {
        at.zentrix.device.unplug();
        QVERIFY(!at.bench.sync().requestValue(BoxComValue::Model)); // as a poll does
    };
    // Slot 1 has the edited preset now, so the undo brings back one that no slot holds any more.
    row("stored at the device, and undone", "sf sf f s sf sf sf f", [=](Bench &at) {
        storeAtDevice(at, 1);
        at.bench.undo();
    });
    // The first preset has its home in slot 7, until the edited one replaces it there behind the
    // editor's back.
    row("replaced in another slot, and undone", "sf sf f s sf sf sf f", [=](Bench &at) {
        QVERIFY(at.bench.deviceStore(7));
        storeAtDevice(at, 7);
        at.bench.undo();
    });
    // Slot 5 gets the edited preset, and later slot 1 does, too. That one held the original, so
    // the undo brings back something that is kept nowhere.
    row("replaced, stored elsewhere, and undone", "sf sf f s sf sf sf f", [=](Bench &at) {
        storeAtDevice(at, 5);
        at.bench.noticeStoreAtDevice(); // as a question does that the user cancels
        store(at, 1);
        store(at, 5);
        at.bench.undo();
    });
    // The undo returns to the row that was added offline, and the store puts that in slot 1. The
    // redo then shows the device's former preset, which its slot has just lost.
    row("replaced by that of an undone connect, and redone", "sf sf f s sf sf sf f",
        [=](Bench &at) {
            at.bench.leaveDevice();
            addRows(at.document, {"Input > Output"});
            QVERIFY(at.zentrix.connect());
            at.bench.adoptDevicePreset(*at.bench.downloadDevicePreset(), false);
            at.bench.undo();
            store(at, 1);
            at.bench.redo();
        });
    // As in the first of these rows, but the device is gone before the undo, so no slot can be
    // offered.
    row("stored at the device, left, and undone", inWindowOnly, [=](Bench &at) {
        storeAtDevice(at, 1);
        at.bench.leaveDevice();
        at.bench.undo();
    });
    row("stored at the device, lost with it, and undone", inWindowOnly, [=](Bench &at) {
        storeAtDevice(at, 1);
        loseLink(at);
        at.bench.undo();
    });
    // The device has gone on to slot 0 by itself, so the undone preset is in the window alone.
    row("kept when the device loaded another one, and undone", inWindowOnly, [=](Bench &at) {
        storeAtDevice(at, 1);
        at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(0); });
        QVERIFY(at.bench.sync().noticesPresetSwitch());
        at.bench.leaveDevice();
        at.bench.undo();
    });
    row("stored at an old device, and undone", inWindowOnly, [=](Bench &at) {
        at.bench.leaveDevice();
        // The firmware is changed while the editor is away, because takeOver() is what meets the
        // device anew.
        at.zentrix.device.with([](SimulatedMemory &memory) { memory.firmware = {1, 15, 9}; });
        QVERIFY(at.takeOver());
        storeAtDevice(at, 1);
        at.bench.undo();
    });
    row("stored without its comments, and undone", "sf sf f s sf sf sf f", [=](Bench &at) {
        at.bench.leaveDevice();
        at.zentrix.device.with([](SimulatedMemory &memory) { memory.firmware = {1, 15, 9}; });
        QVERIFY(at.takeOver());
        edit(at);
        at.document.addComment(at.document.index(0, 0), "Lead", false);
        QVERIFY(at.bench.deviceStore(1));
        // Two undos, one for the comment and one for the bypass, lead back to the preset that slot
        // 1 held before the store.
        at.bench.undo();
        at.bench.undo();
    });
    // The undo returns to what slot 1 still holds, so even a lost link leaves nothing to save.
    row("edited and undone", nothing, [=](Bench &at) {
        edit(at);
        at.bench.undo();
        loseLink(at);
    });
    row("new after a store at the device", nothing, [=](Bench &at) {
        storeAtDevice(at, 1);
        at.bench.installDocument(PresetContent(), {});
        QVERIFY(at.bench.uploadDocument());
        addRows(at.document, {"Input > Output"});
        // Leaves one step to undo, however many addRows() has made, so that the undo below ends at
        // the empty document.
        at.undo.setIndex(1);
        at.bench.undo();
    });
    // The copy in slot 7 is enough: nothing is offered, although the active slot still has the
    // version before the edit.
    row("stored in another slot", nothing, [=](Bench &at) {
        edit(at);
        QVERIFY(at.bench.deviceStore(7));
    });
    row("saved in a file", nothing, [=](Bench &at) {
        edit(at);
        at.bench.markSaved("song.zxp");
    });
    const auto connectAgain = [](Bench &at) { // as AI clients do
        at.bench.leaveDevice();
        QVERIFY(at.zentrix.connect());
        at.bench.adoptDevicePreset(*at.bench.downloadDevicePreset(), true);
    };
    row("of a file, and connected again", nothing, [=](Bench &at) {
        at.bench.installDocument(at.document.content(), "song.zxp");
        QVERIFY(at.bench.uploadDocument());
        connectAgain(at);
    });
    // The same preset comes back from the device, but that doesn't make it a stored one.
    row("edited, and connected again", "sf sf f s sf sf sf f", [=](Bench &at) {
        edit(at);
        connectAgain(at);
    });
    // The edit is gone from the window and from all slots, and only the playing preset still has
    // it.
    const auto discard = [=](Bench &at) {
        edit(at);
        restart(at);
    };
    row("discarded before a restart", onDeviceOnly, discard);
    // The undo leads back to what was taken over, and that was itself never stored.
    row("discarded, and edited and undone before a restart", onDeviceOnly, [=](Bench &at) {
        discard(at);
        edit(at);
        at.bench.undo();
        restart(at);
    });
    row("edited and undone before a restart", nothing, [=](Bench &at) {
        edit(at);
        at.bench.undo();
        restart(at);
        QVERIFY(at.bench.belongsInActiveSlot());
    });
    // The file's name is lost with the restart, yet the preset must neither count as unsaved nor
    // be taken for that of the slot.
    row("of a file, edited and undone before a restart", nothing, [=](Bench &at) {
        at.bench.installDocument(at.document.content(), "song.zxp");
        QVERIFY(at.bench.uploadDocument());
        edit(at);
        at.bench.undo();
        restart(at);
        QVERIFY(!at.bench.belongsInActiveSlot());
    });
    row("saved in a file before a restart", nothing, [=](Bench &at) {
        edit(at);
        at.bench.markSaved("song.zxp");
        restart(at);
    });
    row("stored without the mark, before a restart", nothing, [=](Bench &at) {
        // Runs before each answer from here on and sets 12 bytes in the comments of slot 1 to
        // zero, so no mark survives there. The replacement is as long as what it replaces, which
        // keeps the size of the block.
        at.zentrix.device.interfere([](SimulatedMemory &memory, const BoxComMessage &) {
            memory.stored(1).comments.replace(PresetMark::place, 12, QByteArray(12, '\0'));
        });
        edit(at);
        QVERIFY(at.bench.deviceStore(1));
        restart(at);
    });
    row("new before a restart", nothing, [=](Bench &at) {
        at.bench.installDocument(PresetContent(), {});
        QVERIFY(at.bench.uploadDocument());
        restart(at);
    });
    // Compare the next row: after an orderly leave the device still has the preset, so nothing is
    // lost with the window. When the link breaks, the window counts as the only place.
    row("left on the device", nothing, [=](Bench &at) {
        discard(at);
        at.bench.leaveDevice();
    });
    row("lost with the device", inWindowOnly, [=](Bench &at) {
        discard(at);
        loseLink(at);
    });
    row("replaced at the device", inWindowOnly, [=](Bench &at) {
        discard(at);
        // The load has overwritten the playing preset, which was its last place outside the
        // window.
        at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(0); });
        QVERIFY(at.bench.sync().noticesPresetSwitch());
    });
}

void PresetOriginTest::offersToSaveWhatWouldBeLost()
{
    QFETCH(const std::function<void(Bench &)>, story);
    Bench at;
    QVERIFY(at.takeOver());
    // A failing QVERIFY in a story returns from the story alone, so the offers below are still
    // gathered and compared.
    story(at);
    QStringList offers;
    for (int action = 0; action <= static_cast<int>(EditorAction::ReloadSlot); ++action) {
        const auto [inSlot, inFile] =
            at.bench.connectConfirmations(static_cast<EditorAction>(action));
        // Both answers together give "sf", the file alone gives "f". QTEST compares the joined
        // list with the column of the row.
        offers << (inSlot || inFile ? QString(inSlot ? "s" : "") + (inFile ? "f" : "") : "-");
    }
    QTEST(offers.join(' '), "offers");
}

// The device has only the name of its slot.
void PresetOriginTest::describesNoUnstoredPreset()
{
    Bench at;
    // An empty document takes the place of the open one, so any description afterwards was found
    // by way of the device.
    const auto restart = [&at] {
        at.bench.leaveDevice();
        at.bench.installDocument(PresetContent(), {});
        return at.takeOver();
    };
    QVERIFY(at.takeOver());
    QVERIFY(at.bench.deviceStore(7) && restart());
    QCOMPARE(at.document.getDescription(), "Lead"); // The active slot holds it, too.
    at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(1); }); // right before a store
    QVERIFY(at.bench.deviceStore(7) && restart());
    QCOMPARE(at.document.getDescription(), "Lead");
    at.document.toggleBypass(at.document.index(0, 1));
    // Here the document stays open, unlike in restart().
    at.bench.leaveDevice();
    QVERIFY(at.takeOver());
    QCOMPARE(at.document.getDescription(), "Lead"); // The open preset is the same.
    QVERIFY(restart());
    QCOMPARE(at.document.getDescription(), "Lead"); // It is still that of the slot.
    at.bench.markSaved("song.zxp");
    QVERIFY(restart());
    QCOMPARE(at.document.getDescription(), "Lead");
    // The device now plays an empty preset that is in no slot, so the name of the active slot must
    // not be given to it.
    at.bench.installDocument(PresetContent(), {});
    QVERIFY(at.bench.uploadDocument() && restart());
    QCOMPARE(at.document.getDescription(), "");
}

// Which clears the value Modified.
void PresetOriginTest::knowsWhichSlotWasStoredAtTheDevice()
{
    // Each combination gets a new Bench, because firmware and slots would otherwise carry over.
    for (const quint8 minor : {16, 15}) { // The older firmware keeps no mark.
        for (const int slot : {1, 5}) {
            Bench at;
            at.zentrix.device.with([minor](SimulatedMemory &memory) {
                memory.firmware = {1, minor, 9};
            });
            QVERIFY(at.takeOver());
            at.bench.installDocument(at.document.content(), "song.zxp");
            QVERIFY(at.bench.uploadDocument());
            // With the newer firmware, the store happens while the editor is away, and the next
            // connection has to recognize it. With the older one, the editor stays connected and
            // takes the preset again.
            if (minor == 16)
                at.bench.leaveDevice();
            at.zentrix.device.with(
                [slot](SimulatedMemory &memory) { memory.answer(request::storePreset(slot)); });
            if (minor == 16)
                QVERIFY(at.takeOver());
            else
                QVERIFY(at.bench.takeDevicePreset()); // It passes for a load.
            // The second round repeats the check after another store and another connection, so an
            // answer that is right only once fails. The document belongs in slot 1 only if that is
            // the slot that was stored.
            for (int time = 0; time < 2; ++time) {
                QCOMPARE(at.bench.belongsInSlot(1), slot == 1);
                at.bench.leaveDevice();
                at.zentrix.device.with(
                    [slot](SimulatedMemory &memory) { memory.answer(request::storePreset(slot)); });
                QVERIFY(at.takeOver());
            }
        }
    }
}

void PresetOriginTest::knowsPresetLoadedAfterStoreAtTheDevice()
{
    for (const quint8 minor : {16, 15}) { // The older firmware keeps no mark.
        for (const bool isLoadedAtDevice : {false, true}) {
            Bench at;
            at.zentrix.device.with([minor](SimulatedMemory &memory) {
                memory.firmware = {1, minor, 9};
                // Slot 4 gets a copy of what is playing, and the name "Bass" is what tells later
                // that this slot was loaded.
                memory.answer(request::storePreset(4));
                memory.stored(4).name = "Bass";
            });
            QVERIFY(at.takeOver());
            at.document.toggleBypass(at.document.index(0, 1));
            // Store and load follow each other without a request of the editor between them, so it
            // sees just the result of both.
            at.zentrix.device.with([isLoadedAtDevice](SimulatedMemory &memory) {
                memory.answer(request::storePreset(1));
                if (isLoadedAtDevice)
                    memory.load(4);
            });
            // Asked in both cases, but the answer counts only when the device itself has loaded
            // slot 4; otherwise the editor loads it below.
            const bool isNoticed = at.bench.sync().noticesPresetSwitch();
            if (isLoadedAtDevice)
                QVERIFY(isNoticed && at.bench.takeDevicePreset());
            else
                QVERIFY(at.bench.deviceLoad(4));
            QCOMPARE(at.document.getDescription(), "Bass");
            // The edit was stored before the load, so nothing unsaved may be left over from it.
            QVERIFY(!at.bench.sync().device().modified);
        }
    }
}

void PresetOriginTest::noticesALoadBeforeASave()
{
    for (const quint8 minor : {16, 15}) { // The older firmware keeps no mark.
        Bench at;
        at.zentrix.device.with([minor](SimulatedMemory &memory) {
            memory.firmware = {1, minor, 9};
        });
        QVERIFY(at.takeOver());
        at.document.toggleBypass(at.document.index(0, 1));
        // Loads the slot that is already active, which throws away the edit on the device without
        // changing the slot number. Saving the window's version must not hide that.
        at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(1); });
        at.bench.markSaved("song.zxp");
        QVERIFY(at.bench.sync().noticesPresetSwitch());
    }
}

// While the editor is connected. Enter at Exit replaced the preset of the active slot.
void PresetOriginTest::noticesStoreAtTheDevice()
{
    for (const int slot : {1, 5}) {
        Bench at;
        QVERIFY(at.takeOver());
        const auto edit = [&at] { at.document.toggleBypass(at.document.index(0, 1)); };
        // Edits, lets the device store, runs `then`, and only after that lets the editor notice
        // the store. What happens in between must not change the answer.
        const auto belongsAfterStore = [&](const std::function<void()> &then) {
            edit();
            at.zentrix.device.with(
                [slot](SimulatedMemory &memory) { memory.answer(request::storePreset(slot)); });
            then();
            at.bench.noticeStoreAtDevice();
            return at.bench.belongsInActiveSlot();
        };
        QCOMPARE(belongsAfterStore([] {}), slot == 1);
        // Gives the preset its home in slot 1 again, which the store in slot 5 has taken away.
        QVERIFY(at.bench.deviceStore(1) && at.bench.belongsInActiveSlot());
        // Another edit after the store: the document differs from the slot again, but still has
        // its home there.
        QCOMPARE(belongsAfterStore(edit), slot == 1);
        // What was stored before a load is another preset.
        QVERIFY(at.bench.deviceStore(1));
        // True for both slots: the preset taken over after the load comes from slot 1, so a store
        // in slot 5 before it says nothing about it.
        QVERIFY(belongsAfterStore([&] {
            at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(1); });
            QVERIFY(at.bench.takeDevicePreset());
            edit();
        }));
        // Somebody may keep all attempts in the same slot.
        QCOMPARE(belongsAfterStore(edit), slot == 1);
        // A control makes another preset of it, too.
        QVERIFY(at.bench.deviceStore(1));
        at.zentrix.device.with([slot](SimulatedMemory &memory) {
            // The change is made at the device and not in the document, so the device stores
            // something that the window has not shown yet.
            memory.turnKnob(transpose, 1, 5);
            memory.answer(request::storePreset(slot));
        });
        at.bench.noticeStoreAtDevice();
        QCOMPARE(at.bench.belongsInActiveSlot(), slot == 1);
        // Long comments take the place of the mark.
        QVERIFY(at.bench.deviceStore(1));
        // The long text arrives after the store but before the editor notices it, so the store has
        // to be recognized without the mark in the current comments.
        QCOMPARE(belongsAfterStore([&at] {
                     PresetContent preset = at.document.content();
                     preset.comments = {
                         {0, QString(1015, 'x')}
                     };
                     at.document.changePreset(preset);
                 }),
                 slot == 1);
    }
}

// Whoever is asked at Exit then may well discard what the slot holds.
void PresetOriginTest::knowsPresetStoredAtTheDeviceAfterRestart()
{
    Bench at;
    QVERIFY(at.takeOver());
    at.document.toggleBypass(at.document.index(0, 1));
    at.zentrix.device.with([](SimulatedMemory &memory) { memory.answer(request::storePreset(1)); });
    // The store is noticed before the editor leaves, and that must not spoil what the next
    // connection finds out.
    at.bench.noticeStoreAtDevice();
    at.bench.leaveDevice();
    at.bench.installDocument(PresetContent(), {});
    QVERIFY(at.takeOver());
    // The document was emptied in between, so its link to the slot has to come from the device,
    // and with it a version that says it is known.
    QVERIFY(at.bench.belongsInActiveSlot());
    QVERIFY(at.bench.documentVersion() != Workbench::noVersion);
}

void PresetOriginTest::namesNoOtherSlotAfterLostLink()
{
    Bench at;
    QVERIFY(at.takeOver());
    at.document.setDescription("Pad");
    // The link breaks at the moment when the names are to be written, so the store in slot 3 ends
    // halfway and has to report a failure.
    at.zentrix.device.fail(request::writeValue(BoxComValue::NamesBatch, 0),
                           SimulatedDevice::Fault::Unplugged);
    QVERIFY(!at.bench.deviceStore(3));
    at.zentrix.device.plug();
    QVERIFY(at.takeOver());
    // The device is still at slot 1. Had the new connection finished the interrupted naming there,
    // the slot would be called "Pad".
    at.zentrix.device.with(
        [](SimulatedMemory &memory) { QCOMPARE(memory.stored(1).name, "Lead"); });
}

QTEST_MAIN(PresetOriginTest)
#include "preset_origin_test.moc"
