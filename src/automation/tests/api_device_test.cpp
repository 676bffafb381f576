/*
 * Runs the API's device handlers against a simulated device, from the search for it to connecting,
 * editing, port names and probe slots. Each test builds a Studio of its own, whose device holds a
 * known preset in slot 0, and mostly connects first. It then acts through the API, the document or
 * the device's memory, and checks the reply together with what the device holds. Ports and
 * requests are counted as well, to show what a call left open or did not send.
 */
#include "automation/device_connect.h"
#include "automation/device_scan.h"
#include "automation/port_names_api.h"
#include "automation/status_json.h"
#include "automation/tests/api_bench.h"
#include "base/finish_editing.h"
#include "testing/eventually.h"
#include "testing/preset_difference.h"
#include "testing/simulator/simulated_device.h"

using Fault = SimulatedDevice::Fault;

namespace {

constexpr pipe_id_t transpose = 3; // JSON would make it the second.

// A device that plays "Input > Transpose > Output", with other numbers than a reader would give.
struct Studio : ApiBench {
    // Builds the preset in a separate bench, so this one starts with an empty document and no undo
    // steps. Input and Output are there before Transpose is inserted between them, which is why
    // Transpose has number 3 though it stands second in the row.
    Studio()
    {
        ApiBench maker({"Input > Output"});
        maker.document.addNewPipe({*pipeFromTypeName("Transpose"), {}, {}},
                                  maker.document.index(0, 1), false);
        // Three controllers on the same parameter, given out of numerical order, so that a changed
        // order of the mappings can show up as a difference.
        for (const int controller : {74, 1, 30})
            maker.document.mapParameter(transpose, controller, {.parameter = 1});
        const HeapPipes preset = maker.document.content().store;
        device.with([&preset](SimulatedMemory &memory) {
            HeapPipes &store = memory.stored(0).store;
            // Copied id by id, so each pipe keeps the number it had in the maker.
            for (int id = 1; id < MidiPipes::maxSlots; ++id)
                store.setPipe(id, preset.pipe(id));
            store.setPortHead(0, preset.getPortHead(0));
            store.fillFrom(preset);
            memory.stored(0).name = "Lead";
            // Comes last: the slot has to be filled before it is loaded, and it is the live preset
            // that difference() compares with.
            memory.load(0);
        });
    }

    // A loaded machine can keep the device from answering a scan in time.
    ApiReply whenFound(ApiReply (*handler)(ApiEditor &, const QJsonObject &),
                       const QByteArray &body)
    {
        // Only NotFound is tried again; another status is returned at once. A test that expects a
        // 404 should therefore use call(), or it waits here for the full 30 seconds.
        const QDeadlineTimer patience(30'000);
        ApiReply reply = call(handler, body);
        while (reply.status == HttpStatus::NotFound && !patience.hasExpired())
            reply = call(handler, body);
        return reply;
    }
    ApiReply connect()
    {
        // The lower case is deliberate: the device is ZX-0000001 and must be found all the same.
        // With confirmReplace, unsaved work in the window doesn't stop the connect.
        return whenFound(apiConnect, "{'serial': 'zx-0000001', 'confirmReplace': true}");
    }
    void restartWith(version_info_t firmware)
    {
        // Changes just the number in the simulated memory, so a test has to call it before it
        // connects.
        device.with([firmware](SimulatedMemory &memory) { memory.firmware = firmware; });
    }
    QString difference()
    {
        // Compares the document with the preset the device plays, not with a stored slot. An empty
        // text means that they are the same.
        return ::difference(document.content().store, device.with([](SimulatedMemory &memory) {
            return memory.live().store;
        }));
    }
    bool wasPresetWritten()
    {
        // Takes the log away with it, so a second call sees only the requests made since the
        // first.
        return std::ranges::count(device.takeRequests(), Opcode::WritePipe, &BoxComMessage::opcode);
    }
    bool isDeviceModified()
    {
        // Goes through apiStatus(), which asks the device for the value first. The call thus sends
        // a request and can change the link's state.
        return apiStatus(editor).body["unsavedChanges"].toObject()["deviceModified"].toBool();
    }
    int openPorts()
    {
        return std::ranges::count_if(bench.ports().handles(), [](const CommHandle &port) {
            return port.api->isOpen(port.port);
        });
    }
    // 0 when the slot probes no pipe.
    pipe_id_t probed(int slot) { return bench.sync().probeSlot(slot).probedPipeId; }

    SimulatedDevice device;
};

} // namespace

// A test builds its own Studio, and so its own device and document; none relies on what an earlier
// one has done.
class ApiDeviceTest : public QObject
{
    Q_OBJECT

private slots:
    void selectsTarget();
    void tellsOfDeviceThatIsInUse();
    void takesPresetRecordForRecord();
    void takesEquivalentPresetUnasked();
    void keepsFileOfEquivalentPreset();
    void remembersStoreAtTheDevice();
    void asksForNoStoreOfARefusedPreset();
    void leavesEditsOnDeviceUnsaved();
    void asksBeforeLeavingDevice();
    void tellsWhyConnectFailed();
    void keepsOffBusyDevice();
    void writesDefaultPortNames();
    void readsProbedEvents();
    void probesStayWithTheirPipe();
    void endsLeases();
    void probesWithoutFilters();
};

void ApiDeviceTest::selectsTarget()
{
    Studio at;
    // Takes the device's full title, with spaces around it, as the name. The state is told without
    // connecting: currentDevice stays null, and the port used for the scan is closed again.
    COMPARE_REPLY(at.whenFound(apiConnectAssessment, "{'name': ' Zentrix v1.16.9 ZX-0000001 '}"),
                  200,
                  "{'state': 'ready', 'currentDevice': null, 'device': {'serial': 'ZX-0000001', "
                  "'firmwareVersion': '1.16.9', 'mode': 'firmware', 'deviceType': 'zentrix'}}");
    QCOMPARE(at.openPorts(), 0);
    // The bare label is enough to find the device, too.
    const QByteArray nameInStatus = "{'name': 'Zentrix'}";
    COMPARE_REPLY(at.whenFound(apiConnectAssessment, nameInStatus), 200, "{'state': 'ready'}");
    // From here on the window has unsaved work, which turns up in the assessment. The name 'x'
    // fits no device, yet the right serial number decides.
    at.document.setDescription("unsaved");
    COMPARE_REPLY(at.whenFound(apiConnectAssessment, "{'serial': 'ZX-0000001', 'name': 'x'}"), 200,
                  "{'requiresConfirmation': true, 'unsavedChanges': {'saveToFileRequired': true}}");
    // Uses call() since 404 is the expected answer here.
    COMPARE_REPLY(at.call(apiConnect, "{'serial': 'ZX-0000002'}"), 404,
                  "{'error': 'Requested Zentrix device was not found.'}");
    // A number, a serial number with another prefix, a blank name and a text in place of a boolean
    // are each refused as bad requests, not taken as a device that is missing.
    for (const char *const body : {"{'serial': 42}", "{'serial': 'KV-0000001'}", "{'name': ' '}",
                                   "{'serial': 'ZX-0000001', 'confirmReplace': 'true'}"})
        COMPARE_REPLY(at.call(apiConnect, body), 400, "{}");
}

void ApiDeviceTest::tellsOfDeviceThatIsInUse()
{
    Studio at;
    // A second port API plays the other editor and holds the port open until the test ends.
    SerialAPI otherPorts;
    otherPorts.refresh();
    QVERIFY(otherPorts.open(otherPorts.handles().front().port));
    // Starts without a quote but ends with one, so it can stand alone or finish a longer text. The
    // apostrophe is escaped as jsonText() would turn a plain one into a double quote.
    const QByteArray reason =
        "Zentrix ZX-0000001 can\\u0027t be used: Another editor is connected to it.'";
    // A device that is in use is left out of the list and told of as a warning.
    COMPARE_REPLY(apiAvailableDevices(at.editor), 200,
                  "{'devices': [], 'warnings': ['" + reason + "]}");
    COMPARE_REPLY(at.call(apiConnect, "{'serial': 'ZX-0000001'}"), 404,
                  "{'error': 'Requested Zentrix device was not found. " + reason + '}');
}

void ApiDeviceTest::takesPresetRecordForRecord()
{
    Studio at;
    addRows(at.document, {"Input > Delay"});
    // Without confirmation the row in the window must survive, and the connect has to let go of
    // the port.
    COMPARE_REPLY(at.whenFound(apiConnect, "{'serial': 'ZX-0000001'}"), 200,
                  "{'state': 'confirmation_required', 'connected': false, 'applied': false}");
    QCOMPARE(at.openPorts(), 0);
    QCOMPARE(at.rows(), "Input > Delay");

    QObject cell;
    int entriesEnded = 0;
    // Registered after the refused connect, so it counts only the two that follow. The second
    // finds the link already there and must not end an entry again, hence the 1 below.
    onFinishEditing(&cell, [&] { ++entriesEnded; });
    COMPARE_REPLY(
        at.connect(), 200,
        "{'state': 'applied', 'revision': 3, 'connectInProgress': false, "
        "'currentDevice': {'connected': true}, 'documentSnapshot': {'description': 'Lead'}}");
    QCOMPARE(at.difference(), "");
    // Nothing was written, so the equality comes from reading the device's preset and not from
    // sending one.
    QVERIFY(!at.wasPresetWritten() && !at.isDeviceModified() && !at.bench.isModified());
    COMPARE_REPLY(apiStatus(at.editor), 200,
                  "{'connected': true, 'syncStatusName': 'in_sync', 'initialName': true, "
                  "'currentDevice': {'serial': 'ZX-0000001'}}");
    COMPARE_REPLY(at.connect(), 200, "{'state': 'already_connected', 'connected': true}");
    QCOMPARE(entriesEnded, 1);

    // An edit in the window has to reach the connected device without a further call.
    at.document.unmapParameter(1, 2);
    QCOMPARE(at.difference(), "");
    at.patch("{'op': 'copy', 'from': '/rows/0', 'path': '/rows/-'}");
    // Of the three mappings one was removed above, and copying the row doubles the remaining two.
    QCOMPARE(at.document.getMappings().countMappings(), 4);
    QCOMPARE(at.difference(), "");
    QVERIFY(at.isDeviceModified());
    // Now the change starts at the device and arrives through the event loop, so the comparison
    // has to wait for it.
    at.device.with([](SimulatedMemory &memory) { memory.turnKnob(2, 1, 5); });
    QTRY_COMPARE(at.difference(), "");
    // Goes back past the connect itself: the window shows its earlier row again, and the device
    // must follow.
    at.undo.setIndex(0);
    QCOMPARE(at.rows(), "Input > Delay");
    QCOMPARE(at.difference(), "");
}

void ApiDeviceTest::takesEquivalentPresetUnasked()
{
    Studio at;
    at.connect();
    at.bench.disconnectDevice();
    const QByteArray unconfirmed = "{'serial': 'ZX-0000001'}";
    // No confirmReplace is given. As both sides hold the same preset, nothing would be lost, and
    // revision 1 shows that no edit was counted.
    COMPARE_REPLY(at.whenFound(apiConnect, unconfirmed), 200,
                  "{'state': 'equivalent_applied', 'equivalent': true, 'revision': 1}");
    at.bench.disconnectDevice();
    // The pipeline that stays has other numbers than the device gives it.
    at.patch("{'op': 'copy', 'from': '/rows/0', 'path': '/rows/-'}");
    at.document.removePipe(at.document.index(0, 0));
    // Makes sure that the case is a real one: the pipelines are alike, but the numbers of the
    // pipes differ.
    QVERIFY(at.difference() != "");
    COMPARE_REPLY(at.whenFound(apiConnect, unconfirmed), 200,
                  "{'equivalent': true, 'revision': 4}");
    // The difference is gone although nothing was written, so it was the document that took over
    // the device's numbers.
    QCOMPARE(at.difference(), "");
    QVERIFY(!at.wasPresetWritten());
}

void ApiDeviceTest::keepsFileOfEquivalentPreset()
{
    Studio at;
    at.connect();
    at.bench.markSaved("song.json");
    // The first round has no edits. In the second, one is stored in the device's slot but not in
    // the file, so both sides are equivalent while the file is behind.
    for (const bool isUnsaved : {false, true}) {
        if (isUnsaved) {
            at.document.toggleBypass(at.document.index(0, 1));
            QVERIFY(at.bench.deviceStore(0));
        }
        at.bench.disconnectDevice();
        COMPARE_REPLY(at.whenFound(apiConnect, "{'serial': 'ZX-0000001'}"), 200,
                      "{'state': 'equivalent_applied'}");
        QCOMPARE(at.bench.fileName(), "song.json");
        QCOMPARE(at.bench.hasFile(), true);
        // Connecting must neither clear the mark of the unsaved edit nor set one when there was
        // none.
        QCOMPARE(at.bench.isModified(), isUnsaved);
    }
}

// When a client had asked for the status, Store Preset replaced what the active slot held.
void ApiDeviceTest::remembersStoreAtTheDevice()
{
    // Slot 0 is the active one, slot 5 another.
    for (const int slot : {0, 5}) {
        Studio at;
        COMPARE_REPLY(at.connect(), 200, "{}");
        at.document.unmapParameter(1, 2);
        // Puts the store straight into the simulated memory, as if it were made at the device; the
        // editor has not asked for it.
        at.device.with(
            [slot](SimulatedMemory &memory) { memory.answer(request::storePreset(slot)); });
        // Asks for the status before the editor notices the store. In slot 5 the device clears its
        // value as well, but the active slot still lacks the edit, so refreshDeviceModified() has
        // to set it again.
        QCOMPARE(at.isDeviceModified(), slot != 0);
        at.bench.noticeStoreAtDevice();
        QCOMPARE(at.bench.belongsInActiveSlot(), slot == 0);
    }
}

// The device is left with an empty one.
void ApiDeviceTest::asksForNoStoreOfARefusedPreset()
{
    Studio at;
    at.connect();
    PresetContent preset = at.document.content();
    preset.portNames[PresetNames].of(PortDir::Input, 0) = QString(33, 'x'); // too long
    // The preset is refused, yet the link stays up, and the device must not count as holding
    // unsaved work.
    QVERIFY(!at.bench.sync().sendPreset(preset));
    QVERIFY(at.bench.sync().isConnected() && !at.isDeviceModified());
}

// After a connect that the client had not confirmed, they passed for kept.
void ApiDeviceTest::leavesEditsOnDeviceUnsaved()
{
    Studio at;
    at.connect();
    at.document.toggleBypass(at.document.index(0, 1));
    // Bypasses disconnectDevice(), so the bench gets no chance to deal with the edit on the
    // device.
    at.bench.sync().disconnectPorts(); // as after a crash
    // An empty document, as a freshly started editor would have.
    at.bench.installDocument(PresetContent(), {});
    // The device still plays the edited preset, which differs from the empty document, so
    // replacing needs consent.
    COMPARE_REPLY(at.whenFound(apiConnect, "{'serial': 'ZX-0000001'}"), 200,
                  "{'state': 'confirmation_required'}");
    at.connect();
    // The edit has reached the window, but no slot holds it: a new preset would lose it.
    QVERIFY(at.bench.connectConfirmations(EditorAction::NewPreset).onDevice);
}

void ApiDeviceTest::asksBeforeLeavingDevice()
{
    Studio at;
    at.connect();
    at.document.toggleBypass(at.document.index(0, 1));
    // Settles the window's part, so that only the device's edit is left to ask about.
    at.bench.markSaved("song.zxp");
    QVERIFY(at.isDeviceModified()); // No slot holds the edit.
    const SimulatedDevice other("ZX-0000002");
    // Lacks the closing brace so that further members can be added below. confirmReplace alone
    // must not allow leaving the present device.
    const QByteArray target = "{'serial': 'ZX-0000002', 'confirmReplace': true";
    for (const auto handler : {apiConnectAssessment, apiConnect})
        COMPARE_REPLY(at.whenFound(handler, target + '}'), 200,
                      "{'state': 'disconnect_required', 'currentDevice': {'serial': 'ZX-0000001'}, "
                      "'unsavedChanges': {'deviceModified': true, 'windowModified': false}}");
    // Not QTRY_VERIFY: it scans once more after a success, and that scan may miss the device.
    EVENTUALLY(includes(apiAvailableDevices(at.editor).body,
                        json("{'connected': true, 'deviceCount': 2, 'devices': [{'serial': "
                             "'ZX-0000001', 'connected': true}, {'connected': false}]}")));
    // Neither the refused connect nor the scans may have dropped the link.
    QVERIFY(at.bench.isInStep());
    COMPARE_REPLY(at.whenFound(apiConnect, target + ", 'confirmDisconnect': true}"), 200,
                  "{'applied': true, 'currentDevice': {'serial': 'ZX-0000002'}}");
    // The first device's port has to be closed once the second is connected.
    QCOMPARE(at.openPorts(), 1);
}

void ApiDeviceTest::tellsWhyConnectFailed()
{
    Studio at;
    // A connect that fails must not be told as the loss of a link.
    QSignalSpy losses(&at.bench, &Workbench::linkLost);
    // The device refuses to give a pipe three times, which is enough for the download to fail.
    at.device.fail(Opcode::ReadPipe, Fault::Refused, 3);
    COMPARE_REPLY(at.connect(), 502,
                  "{'ok': false, 'state': 'download_error', 'errorCode': 'download_failed'}");
    // The raised revision makes the device one that the editor can't talk to. Its version and mode
    // are known by then and belong in the reply.
    at.device.with([](SimulatedMemory &memory) { ++memory.values[BoxComValue::FormatRevision]; });
    COMPARE_REPLY(
        at.connect(), 502,
        "{'state': 'connect_error', 'errorCode': 'incompatible_api_level', 'lastCode': 0, "
        "'firmwareVersion': '1.16.9', 'mode': 'firmware', 'connected': false}");
    // Lets queued signals arrive before they are counted.
    QCoreApplication::processEvents();
    // None of the counts can be negative, so a sum of 0 means no loss told, no port open and no
    // undo step.
    QCOMPARE(losses.size() + at.openPorts() + at.undo.count(), 0);
}

void ApiDeviceTest::keepsOffBusyDevice()
{
    Studio at;
    at.connect();
    // A progress dialog lets requests in between the steps of a transfer.
    QList<HttpStatus> statuses;
    // Sends an empty patch from within the transfer, at each step of its progress.
    const auto patching = connect(&at.bench.sync(), &ZentrixSync::progressChanged,
                                  [&] { statuses << at.patch("").status; });
    at.bench.sync().exportDump();
    disconnect(patching);
    // The first check is needed because without progress both counts would be 0 and equal.
    QVERIFY(!statuses.isEmpty() && statuses.count(HttpStatus::Conflict) == statuses.size());

    {
        // Busy with a command, not with connecting: the error is the same, but connectInProgress
        // stays false. The scope ends this state before the next one begins.
        const auto asking = at.bench.beginCommand();
        COMPARE_REPLY(at.connect(), 409, "{'errorCode': 'busy', 'connectInProgress': false}");
        QCOMPARE(at.connect().body["error"], busyWithDevice().body["error"]);
    }
    // Kept to the end of the test, so the calls below all meet a device that is being connected.
    const auto flashing = at.bench.beginConnecting();
    SimulatedDevice other("ZX-0000002");
    // The new device is missing from the list, since a scan would disturb the work in progress.
    COMPARE_REPLY(apiAvailableDevices(at.editor), 200, "{'devices': [{'serial': 'ZX-0000001'}]}");
    COMPARE_REPLY(at.call(apiConnectAssessment, "{}"), 200, "{'ok': true, 'state': 'busy'}");
    COMPARE_REPLY(at.connect(), 409, "{'errorCode': 'busy', 'connectInProgress': true}");
    COMPARE_REPLY(at.call(apiSetPortNames, "{}"), 409, "{'errorCode': 'busy'}");
    COMPARE_REPLY(at.editor.probes.set({}), 409, "{'errorCode': 'busy'}");
    // The proof that none of the calls above has searched the ports.
    QVERIFY(other.takeRequests().empty());
}

void ApiDeviceTest::writesDefaultPortNames()
{
    Studio at;
    at.connect();
    // 'MIDI B' is the second input, which is why index 1 is read below.
    const auto rename = [&at](const QByteArray &name) {
        return at.call(apiSetPortNames, "{'destination': 'default', 'portNames': {'inputs': "
                                        "{'MIDI B': '" +
                                            name + "'}}}");
    };
    COMPARE_REPLY(rename("Keys"), 200, "{'revision': 1}");
    QCOMPARE(at.device.with([](SimulatedMemory &memory) { return memory.portNames[1]; }), "Keys");
    // The write fails after the name was accepted as input, so the editor must go on showing
    // "Keys", which the device still has.
    at.device.fail(Opcode::WriteValue, Fault::Refused, 3);
    COMPARE_REPLY(rename("Pads"), 502,
                  "{'error': 'Failed to update default port names on device.'}");
    QCOMPARE(at.document.getPortName(DeviceNames, PortDir::Input, 1), "Keys");
}

void ApiDeviceTest::readsProbedEvents()
{
    Studio at;
    ApiProbeSlots &probes = at.editor.probes;
    // Probing needs a link, so this comes before connect().
    COMPARE_REPLY(probes.set({}), 409,
                  "{'error': 'A connected Zentrix firmware session is required.'}");
    at.connect();
    // Slot 0 can be read but not set.
    COMPARE_REPLY(probes.set(at.body("{'slot': 0}")), 403, "{}");
    // 2147483648 is one more than a signed 32-bit integer holds.
    COMPARE_REPLY(probes.set(at.body("{'slot': 1, 'filter': {'incomingMask': 2147483648}}")), 400,
                  "{'error': 'incomingMask must be a non-negative integer.'}");
    // 65538 is 65536 + 2. Only the lower sixteen bits count, one for each MIDI channel, so the
    // reply has 2.
    COMPARE_REPLY(
        probes.set(
            at.body("{'slot': 2, 'address': [[0, 1]], 'filter': {'incomingChannelMask': 65538}}")),
        200,
        "{'operation': 'set_probe_slot', 'slots': [{'readOnly': true}, {'address': null}, "
        "{'active': true, 'address': [[0, 1]], 'filter': {'incomingChannelMask': 2}}, {}]}");
    for (const int note : {60, 62, 64})
        at.device.with(
            [note](SimulatedMemory &memory) { memory.receive(midi_event_t::noteOn(0, note, 9)); });
    // latestSeq counts all three notes even though just one group is asked for.
    QTRY_COMPARE(probes.events(2, 0, 1).body["latestSeq"].toString(), "3");

    // Empties the log, so the check below sees only what the next call sends. Naming the slot
    // without address or filter changes nothing on the device.
    at.device.takeRequests();
    probes.set(at.body("{'slot': 2}"));
    QVERIFY(at.device.takeRequests().empty());
    // Asks for one group after number 1: that is the second note, 62. The third is still waiting,
    // hence hasMore and the number to resume after.
    COMPARE_REPLY(
        probes.events(2, 1, 1), 200,
        "{'resumeAfterSeq': '2', 'hasMore': true, 'groups': [{'seq': '2', 'source': "
        "{'direction': 'input', 'midi': {'note': 62}}, 'children': [{'direction': 'output'}]}]}");
    // Ending a probe also resets its filter and drops the events it had collected.
    COMPARE_REPLY(probes.set(at.body("{'slot': 2, 'address': null}")), 200,
                  "{'slots': [{}, {}, {'filter': {'incomingChannelMask': 0}}, {}]}");
    COMPARE_REPLY(probes.events(2, 1, 1), 200, "{'active': false, 'latestSeq': '0', 'groups': []}");
}

void ApiDeviceTest::probesStayWithTheirPipe()
{
    Studio at;
    at.connect();
    at.editor.probes.set(at.body("{'slot': 1, 'address': [[0, 1]]}"));
    // Another pipe takes the place of the probed one, which moves a row down.
    at.patch("{'op': 'copy', 'from': '/rows/0', 'path': '/rows/0'}, "
             "{'op': 'replace', 'path': '/rows/0/pipes/1', 'value': {'type': 'Chance'}}");
    QCOMPARE(at.rows(), "Input > Chance > Output | Input > Transpose > Output");
    // Looks the pipe up by its number, as the probe must follow Transpose and not stay with the
    // cell where Chance is now.
    QCOMPARE(at.document.getPipeById(at.probed(1)).kind(), pipeFromTypeName("Transpose")->kind());
    at.device.with([](SimulatedMemory &memory) { memory.receive(midi_event_t::noteOn(0, 60, 9)); });
    EVENTUALLY(includes(at.editor.probes.events(1, 0, 9).body,
                        json("{'groups': [{'source': {'midi': {'note': 60}}}]}")));
    at.undo.undo();
    QCOMPARE(at.probed(1), transpose);
    // The user moves it, which gives it the free number of the removed one.
    at.patch("{'op': 'copy', 'from': '/rows/0', 'path': '/rows/-'}");
    // Frees a number that the move in the next step can take.
    at.document.removePipe(at.document.index(0, 2));
    at.document.movePipe(at.document.index(0, 1), at.document.index(1, 1));
    // The address follows to row 1, while the number behind it has changed.
    COMPARE_REPLY(at.editor.probes.list(), 200, "{'slots': [{}, {'address': [[1, 1]]}, {}, {}]}");
    QVERIFY(at.probed(1) != transpose);
    // With its pipe gone, the slot must not go on probing a number that another pipe may get.
    at.patch("{'op': 'remove', 'path': '/rows/1/pipes/1'}");
    QCOMPARE(at.probed(1), 0);
}

void ApiDeviceTest::endsLeases()
{
    Studio at;
    at.connect();
    qint64 now = 0;
    // A second set of slots beside the editor's, because this one takes its time from the test.
    ApiProbeSlots probes(at.bench, [&now] { return now; });
    for (const char *const slot : {"1", "2"})
        probes.set(at.body("{'address': [[0, 1]], 'filter': {'outgoingMask': 1}, 'slot': " +
                           QByteArray(slot) + '}'));
    // Setting slot 2 again renews its lease. At 180,000 slot 1 has been idle for 180 seconds and
    // ends, while slot 2 has only 80 behind it.
    now = 100'000;
    probes.set(at.body("{'slot': 2}"));
    now = 180'000;
    COMPARE_REPLY(probes.list(), 200,
                  "{'slots': [{}, {'active': false, 'filter': {'outgoingMask': 0}}, "
                  "{'active': true, 'filter': {'outgoingMask': 1}}, {}]}");

    // Now slot 2 has reached 180 seconds too, but ending it needs the device, which is busy. So
    // the probe has to wait until the connecting is over.
    now = 280'000;
    {
        const auto flashing = at.bench.beginConnecting();
        probes.list();
        QCOMPARE(at.probed(2), transpose);
    }
    now += 1000;
    // No call is made to probes here. The timer runs in real time while now stands still, which is
    // why the test waits.
    QTRY_COMPARE_WITH_TIMEOUT(at.probed(2), 0, 30'000); // by its timer
}

void ApiDeviceTest::probesWithoutFilters()
{
    Studio at;
    // One patch level below the 1.16.9 of the other tests; here a probe works, but a filter is
    // refused.
    at.restartWith({1, 16, 8});
    at.connect();
    COMPARE_REPLY(at.editor.probes.set(at.body("{'slot': 1, 'address': [[0, 1]]}")), 200, "{}");
    COMPARE_REPLY(at.editor.probes.set(at.body("{'slot': 1, 'filter': {'outgoingMask': 1}}")), 502,
                  "{'error': 'Failed to update probe slot filter on device.'}");
    // The failed filter must not end the probe that was set before.
    QCOMPARE(at.probed(1), transpose);
}

// Gives the tests an event loop without a display, which the waits and timers above depend on.
QTEST_GUILESS_MAIN(ApiDeviceTest)
#include "api_device_test.moc"
