/*
 * Drives ZentrixSync against a simulated device and checks what it returns, what it keeps and what
 * it sends. LinkedDevice holds both ends: a test changes the device's memory inside device.with,
 * connects, calls the sync and then compares the memory or the recorded requests. Taking the
 * requests empties the record, so a test does that once after connecting to leave out what the
 * connect itself sent. Qt Test runs a test once for each row that its _data function adds.
 */
#include "engine/kinds/value_pipes.h"
#include "engine/pipe_kind.h"
#include "testing/linked_device.h"

#include <QtTest>

using Setter = bool (*)(ZentrixSync &);
using Requests = std::vector<BoxComMessage>;
using V = BoxComValue;
Q_DECLARE_METATYPE(BoxComMessage)
Q_DECLARE_METATYPE(Setter)
Q_DECLARE_METATYPE(version_info_t)

class DeviceSettingsTest : public QObject
{
    Q_OBJECT

private slots:
    void writesOnlyWhatTheDeviceLacks_data();
    void writesOnlyWhatTheDeviceLacks();
    void refusesWhatCannotBeSent();
    void keepsTheLinkToADeviceThatLacksAValue();
    void storesAndLoadsPresets();
    void readsLiveParam_data();
    void readsLiveParam();
};

void DeviceSettingsTest::writesOnlyWhatTheDeviceLacks_data()
{
    QTest::addColumn<Setter>("set");
    QTest::addColumn<BoxComMessage>("request");

    // The values go in the order of the columns, the setter before the request. The lambdas below
    // capture nothing, so they convert to the plain function pointer Setter.
    const auto row = [](const char *name, const BoxComMessage &request, Setter set) {
        QTest::newRow(name) << set << request;
    };
    row("button mode", request::writeValue(V::ButtonMode, 2),
        [](ZentrixSync &sync) { return sync.setButtonMode(BoxComButtonMode::AllNotesOff); });
    row("button mask", request::writeValue(V::ButtonMask, 0xFF),
        [](ZentrixSync &sync) { return sync.setButtonMask(0xFF); });
    row("flags", request::writeValue(V::Flags0, 0x81),
        [](ZentrixSync &sync) { return sync.setFlags0(0x81); });
    row("preset change", request::writeValue(V::PresetChangePortAndChannel, 0x1F),
        [](ZentrixSync &sync) { return sync.setPresetChangePortAndChannel(0x1F); });
    // 214 bytes must pass here and 215 are refused in refusesWhatCannotBeSent, so the two tests
    // pin the limit from both sides.
    row("button message", request::writeBytes(V::CustomButtonMessage, QByteArray(214, '\x7F')),
        [](ZentrixSync &sync) { return sync.setCustomButtonMessage(QByteArray(214, '\x7F')); });
    // The result of setModified is not used. The flag that the sync keeps tells instead whether
    // the call took effect, and it has to stay false while there is no device.
    row("modified", request::writeValue(V::Modified, 1), [](ZentrixSync &sync) {
        sync.setModified(true);
        return sync.device().modified;
    });
}

void DeviceSettingsTest::writesOnlyWhatTheDeviceLacks()
{
    QFETCH(const Setter, set);
    QFETCH(const BoxComMessage, request);
    LinkedDevice zentrix;
    QVERIFY(!set(zentrix.sync)); // there is no device yet
    QVERIFY(zentrix.connect());
    zentrix.device.takeRequests();
    QVERIFY(set(zentrix.sync));
    // The second call finds the value already in place. It must succeed as well but send nothing,
    // so two calls leave one request.
    QVERIFY(set(zentrix.sync));
    QCOMPARE(zentrix.device.takeRequests(), Requests{request});
}

void DeviceSettingsTest::refusesWhatCannotBeSent()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    zentrix.device.takeRequests();
    // The cast gets a number past the enum that the sync must turn down before it sends anything.
    QVERIFY(!zentrix.sync.setButtonMode(BoxComButtonMode(4)));
    QVERIFY(!zentrix.sync.setCustomButtonMessage(QByteArray(215, '\x7F')));
    QCOMPARE(zentrix.device.takeRequests(), Requests());
}

// The menus ask for this one whenever they open.
void DeviceSettingsTest::keepsTheLinkToADeviceThatLacksAValue()
{
    for (const BoxComMode mode : {BoxComMode::Application, BoxComMode::Bootloader}) {
        LinkedDevice zentrix;
        zentrix.device.with([mode](SimulatedMemory &memory) {
            memory.firmware = {1, 11, 5};
            memory.mode = mode;
        });
        QVERIFY(zentrix.connect());
        // The request fails in both modes with this firmware. That is an answer about one value
        // and must not end the link.
        QVERIFY(!zentrix.sync.requestValue(V::StoredPresetMask));
        QVERIFY(zentrix.sync.status() != DeviceStatus::Disconnected);
    }
}

void DeviceSettingsTest::storesAndLoadsPresets()
{
    LinkedDevice zentrix;
    ZentrixSync &sync = zentrix.sync;
    zentrix.device.with(
        [](auto &memory) { memory.live().store.setPipe(1, make_transpose_pipe(5)); });
    QVERIFY(zentrix.connect());
    // Each stored preset sets the bit of its index: 1 << 3 is 0x08 and 1 << 7 is 0x80, together
    // 0x88.
    QVERIFY(sync.saveDevice(3, false) && sync.saveDevice(7, false));
    QCOMPARE(sync.storedPresetMask(), 0x88u);
    QCOMPARE(sync.device().lastStoredPreset, 7);

    zentrix.device.with([](auto &memory) { memory.live().store.MidiPipes::clear(); });
    // Storing the emptied pipes takes bit 7 away again, and 0x88 becomes 0x08. The next lines
    // check the mask that the sync keeps, then the one it fetches anew.
    QVERIFY(sync.saveDevice(7, true));
    QCOMPARE(sync.storedPresetMask(), 0x08u);
    QVERIFY(sync.requestValue(V::StoredPresetMask));
    QCOMPARE(sync.storedPresetMask(), 0x08u); // as the device sees it

    // The live pipes were cleared above, so pipe 1 can be there again only because preset 3 was
    // loaded.
    QVERIFY(sync.loadDevice(3));
    QVERIFY(sync.saveSettings());
    // A failing QCOMPARE returns from the lambda alone. The test still counts as failed.
    zentrix.device.with([](auto &memory) {
        QCOMPARE(memory.live().store.pipe(1), make_transpose_pipe(5));
        QCOMPARE(memory.settingsStored, 1);
    });
}

void DeviceSettingsTest::readsLiveParam_data()
{
    QTest::addColumn<version_info_t>("firmware");
    QTest::addColumn<int>("param");
    QTest::addColumn<quint32>("value");

    const quint32 semitones = pipe_get_param(make_transpose_pipe(5), 1);
    QTest::newRow("new firmware") << version_info_t{1, 16, 4} << 1 << semitones;
    QTest::newRow("old firmware") << version_info_t{1, 16, 3} << 1 << semitones;
    // This number stands for a parameter that cannot be had. An unplugged device gives 0xFFFFFFFF
    // instead, so callers can tell the two apart.
    QTest::newRow("no such parameter") << version_info_t{1, 16, 4} << 69 << 0x0C0FFEFEu;
    QTest::newRow("too high for old firmware") << version_info_t{1, 16, 3} << 33 << 0x0C0FFEFEu;
}

void DeviceSettingsTest::readsLiveParam()
{
    QFETCH(const version_info_t, firmware);
    QFETCH(const int, param);
    LinkedDevice zentrix;
    zentrix.device.with([&firmware](SimulatedMemory &memory) {
        memory.firmware = firmware;
        memory.live().store.setPipe(9, make_transpose_pipe(5));
    });
    QVERIFY(zentrix.connect());
    QTEST(zentrix.sync.fetchPipeParam(9, param), "value");
    zentrix.device.unplug();
    // Just the rows that could read the parameter before are asked again without the device.
    if (param == 1)
        QCOMPARE(zentrix.sync.fetchPipeParam(9, param), 0xFFFFFFFFu);
}

QTEST_GUILESS_MAIN(DeviceSettingsTest)
#include "device_settings_test.moc"
