/*
 * Runs the editor's document, the sync object and a simulated device through one long session. Qt
 * Test calls the slots in the order of their declaration, and later ones need what earlier ones
 * left: slot 5 and microtuning 3 are filled midway and looked for again after the restore. Most
 * steps end by checking that both sides still hold the same preset. A new step therefore has to
 * leave them in step, and moving one may break those after it.
 */
#include "device/zentrix_finder.h"
#include "engine/pipe_kind.h"
#include "testing/event_text.h"
#include "testing/open_preset.h"
#include "testing/preset_rows.h"
#include "testing/random_edits.h"

#include <QtTest>

using Status = ZentrixSync::Status;
using V = BoxComValue;

// One session with a Zentrix, from the first scan to the restored memory: each step goes on with
// what the last one left on the device, in the editor and on the line between them.
class DeviceSessionTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase();
    void connectsToFoundDevice();
    void opensPresetOfDevice();
    void followsEdits();
    void followsKnobs();
    void storesAndLoadsSlots();
    void savesNamesAndSettings();
    void tunes();
    void showsProbedEvents();
    void learnsMidiEvent();
    void restoresMemory();
    void flashesFirmware();
    void cleanupTestCase();

private:
    // The editor and the device hold the same preset, and both know that.
    bool isInStep() { return m_sync.status() == Status::InStep && m_preset.difference().isEmpty(); }

    // Has to stay first: the references below are bound to its parts, and members are initialized
    // in the order of declaration.
    OpenPreset m_preset;
    SimulatedDevice &m_device = m_preset.zentrix.device;
    ZentrixSync &m_sync = m_preset.zentrix.sync;
    PipelineModel &m_document = m_preset.document;
};

void DeviceSessionTest::initTestCase()
{
    // What the last session has left on the device
    QVERIFY(m_preset.connect());
    RandomEdits edits(m_document, 5);
    for (int i = 0; i < 100; ++i)
        edits.makeOne();
    QVERIFY(m_sync.setPortName(PortDir::Input, 0, "KEYS"));
    // Disconnecting comes before emptying the document, so that the device keeps the edited preset
    // and the editor has to fetch it later.
    m_sync.disconnectPorts();
    m_document.load(PresetContent());

    // From here on, changes made on the device reach the document.
    connect(&m_sync, &ZentrixSync::pipeChanged, &m_document, &PipelineModel::onPipeChanged);
    connect(&m_sync, &ZentrixSync::pipelineChanged, &m_document, &PipelineModel::onPipelineChanged);
}

void DeviceSessionTest::connectsToFoundDevice()
{
    ZentrixFinder finder(m_preset.zentrix.ports);
    // A busy machine may keep the device from answering in time.
    QTRY_VERIFY((finder.refresh(true), !finder.devices().empty()));
    const ZentrixFinder::Zentrix found = finder.devices().front();
    QCOMPARE(found.label, "Zentrix v1.16.9 ZX-0000001");
    const auto result =
        m_sync.connectPorts(ZentrixSync::ConnectPurpose::Editor, found.input, found.output);
    QCOMPARE(result.code, ZentrixSync::ConnectResult::Connected);
    QCOMPARE(m_sync.device().serialNumber, found.serial);
}

void DeviceSessionTest::opensPresetOfDevice()
{
    QVERIFY(m_preset.bench.takeDevicePreset());
    QVERIFY(isInStep());
    // Two empty presets would also be equal, so this makes sure that the random edits have left
    // something to compare.
    QVERIFY(m_document.getPipes().usedCount() > 10);
    QCOMPARE(m_sync.portName(PortDir::Input, 0), "KEYS");
}

void DeviceSessionTest::followsEdits()
{
    RandomEdits edits(m_document, 6);
    for (int i = 0; i < 30; ++i)
        edits.makeOne();
    QVERIFY(isInStep());
    // Undoing all of it sends the device many changes at once, and it must end up where the
    // document does.
    m_preset.undo.setIndex(0);
    QVERIFY(isInStep());
}

void DeviceSessionTest::followsKnobs()
{
    addRows(m_document, {"Input > Transpose"});
    const pipe_id_t transpose = m_document.getPipeIdAt(m_document.index(0, 1));
    const pipe_t before = m_document.getPipeById(transpose);
    m_device.with([transpose](SimulatedMemory &memory) { memory.turnKnob(transpose, 1, 7); });
    // The poll brings the change in, so it takes a moment. Passing it on to the document must not
    // put the two out of step.
    QTRY_VERIFY(m_document.getPipeById(transpose) != before);
    QVERIFY(isInStep());
}

void DeviceSessionTest::storesAndLoadsSlots()
{
    QVERIFY(m_sync.saveDevice(5, false));
    QVERIFY(m_sync.loadDevice(5));
    QTRY_COMPARE(m_sync.currentPreset(), 5);
    // The slot holds the same pipes as the document, but the sync object cannot know that after a
    // load and waits for a download.
    QCOMPARE(m_sync.status(), Status::OutOfStep);
    const auto pipes = m_sync.download(activePreset);
    QVERIFY(pipes);
    // The document has not changed since saving, so it can vouch for what came back from slot 5.
    QCOMPARE(difference(**pipes, m_document.content().store), "");
    QVERIFY(isInStep());
}

void DeviceSessionTest::savesNamesAndSettings()
{
    PortNames names;
    names.of(PortDir::Output, 15) = "SYNTH";
    // The name goes to the slot stored last, which is 5 since the step before.
    QVERIFY(m_sync.saveExtendedInfo("Encore", "Stage", 0, names));
    QVERIFY(m_sync.setPortName(PortDir::Input, 1, "PADS"));
    QVERIFY(m_sync.setAnnotations({
        {255, "Last song"}
    }));
    // Port names and comments were set in the running preset only. Saving it to slot 5 must come
    // last, or the reads below would miss them.
    QVERIFY(m_sync.setButtonMask(5) && m_sync.saveSettings() && m_sync.saveDevice(5, false));

    PortNames presetNames;
    QCOMPARE(m_sync.presetName(5), "Encore");
    QVERIFY(m_sync.downloadPresetPortNames(presetNames, 5));
    QCOMPARE(presetNames.of(PortDir::Input, 1), "PADS");
    QCOMPARE(m_sync.downloadAnnotations(5).size(), 1);
}

void DeviceSessionTest::tunes()
{
    const Microtuning slendro{
        "Slendro", {0, 228.5, 484, 728, 960}
    };
    // The restore looks for this tuning in slot 3 again.
    QVERIFY(m_sync.writeMicrotuning(3, slendro));
    QCOMPARE(m_sync.readMicrotuningScale(3), std::optional(slendro.cents));
}

void DeviceSessionTest::showsProbedEvents()
{
    QStringList events;
    const auto connection = connect(&m_sync, &ZentrixSync::probedEvents, [&](const auto &batch) {
        for (const ProbeDecoder::event_t &event : batch)
            events << event_text::print(event.midiEvent());
    });
    QVERIFY(m_sync.setProbedPipeId(0, 1));
    m_device.with([](SimulatedMemory &memory) {
        memory.probeStream += QByteArray::fromHex("ff8800 ff81 0005 903c64 01 904064");
    });
    QTRY_COMPARE(events, (QStringList{"on 60", "on 64"}));
    // Pipe 0 stands for no pipe and ends the probing. The handler writes to a local list, so it
    // must not outlive this function.
    QVERIFY(m_sync.setProbedPipeId(0, 0));
    disconnect(connection);
}

void DeviceSessionTest::learnsMidiEvent()
{
    // Scheduled first, because the call below does not return before an event arrives or the wait
    // ends otherwise.
    QTimer::singleShot(30, &m_sync, [this] {
        m_device.with([](auto &memory) { memory.values[V::CapturedEvent] = 0x643C9009; });
    });
    const std::optional<midi_event_t> event = m_sync.sniffMidiEvent();
    QVERIFY(event);
    QCOMPARE(event_text::print(*event), "on 60");
    QVERIFY(isInStep());
}

void DeviceSessionTest::restoresMemory()
{
    const ZentrixDump dump = m_sync.exportDump();
    QVERIFY(dump.valid);
    QVERIFY(isInStep());
    // Wiped behind the editor's back, after the export, so that the pipes and tunings can only
    // come back from the dump.
    m_device.with([](SimulatedMemory &memory) {
        for (int slot = 0; slot < 8; ++slot)
            memory.stored(slot).store.MidiPipes::clear();
        memory.microtunings = {};
    });
    std::set<int> failedPresets, failedMicrotunings;
    QCOMPARE(m_sync.importDump(failedPresets, failedMicrotunings, dump), 0);
    // The import has written to the device without the document, so the preset must be uploaded
    // before both agree again.
    QCOMPARE(m_sync.status(), Status::OutOfStep);
    m_device.with([](SimulatedMemory &memory) {
        QCOMPARE(memory.stored(5).name, "Encore");
        // Compared as a C string, which ends at the first zero and so ignores the bytes that fill
        // up the block.
        QCOMPARE(memory.microtunings[3].description.constData(), "Slendro");
    });
    QVERIFY(m_preset.upload());
    QVERIFY(isInStep());
}

void DeviceSessionTest::flashesFirmware()
{
    // The simulated device reports this version once it has been flashed, which is how the end of
    // this step can tell that the new firmware runs.
    m_device.with([](auto &memory) { memory.flashedFirmware = {1, 16, 10}; });
    const QByteArray header = QByteArray::fromHex("56465700 01000000 01000000 00000000");
    QVERIFY(m_sync.restartDevice(ZentrixSync::RestartInto::Bootloader));
    // Flashing needs a connection of its own kind, made after the restart and tried until the
    // bootloader answers. Erasing comes before writing.
    QTRY_VERIFY(m_preset.zentrix.connect(ZentrixSync::ConnectPurpose::Flasher));
    QVERIFY(m_sync.eraseFirmware());
    QVERIFY(m_sync.flashFirmware(header + QByteArray(1000, 'x')));
    QTRY_VERIFY(m_preset.connect());
    QCOMPARE(m_sync.device().firmwareVersion, (version_info_t{1, 16, 10}));
    QVERIFY(isInStep());
}

// The list has been collecting since the first connection, so an error in any step shows up here
// even if that step passed.
void DeviceSessionTest::cleanupTestCase() { QVERIFY(m_preset.zentrix.errors.empty()); }

QTEST_MAIN(DeviceSessionTest)
#include "device_session_test.moc"
