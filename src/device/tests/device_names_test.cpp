/*
 * Covers the texts a device keeps: preset names, port names, the device's name and comments. The
 * tests fill or inspect the simulated memory and use the sync object on the other side, so
 * lengths, padding and slot numbers are checked against raw bytes. Port names lie in one list of
 * 32, inputs first, so output n is at 16 + n. A null name means that it could not be read, an
 * empty one that there is none.
 */
#include "engine/kinds/io_pipes.h"
#include "testing/linked_device.h"

#include <QtTest>

using Fault = SimulatedDevice::Fault;
using V = BoxComValue;
Q_DECLARE_METATYPE(version_info_t)

class DeviceNamesTest : public QObject
{
    Q_OBJECT

private slots:
    void readsPresetName_data();
    void readsPresetName();
    void keepsNameThatCannotBeRead();
    void savesNamesTogether_data();
    void savesNamesTogether();
    void writesPresetNameInPieces();
    void writesPortNames();
    void readsStoredSlotBesideActivePreset();
    void carriesComments();
};

namespace {

// A preset is stored there.
void fill(SimulatedPreset &preset) { preset.store.setPipe(1, make_input_pipe(0)); }

} // namespace

void DeviceNamesTest::readsPresetName_data()
{
    QTest::addColumn<QByteArray>("stored");
    QTest::addColumn<QString>("name");

    QTest::newRow("short") << QByteArray("Sülze") << "Sülze";
    // 1024 bytes is the longest name accepted; the row with 1025 gives an empty name rather than a
    // shortened one.
    QTest::newRow("in pieces") << QByteArray(1024, 'x') << QString(1024, 'x');
    QTest::newRow("ends at a zero byte") << QByteArray("AB\0CD", 5) << "AB";
    QTest::newRow("none") << QByteArray() << "";
    QTest::newRow("length makes no sense") << QByteArray(1025, 'x') << "";
    // 0x8000 is -32768 when read as a signed 16-bit number, so a check against the upper limit
    // alone would let it pass.
    QTest::newRow("length is negative") << QByteArray(0x8000, 'x') << "";
}

void DeviceNamesTest::readsPresetName()
{
    QFETCH(const QByteArray, stored);
    LinkedDevice zentrix;
    zentrix.device.with([&stored](SimulatedMemory &memory) {
        fill(memory.stored(2));
        memory.stored(2).name = stored;
    });
    QVERIFY(zentrix.connect());
    QTEST(zentrix.sync.presetName(2), "name");
    // QCOMPARE treats null and empty strings alike, so the difference needs a check of its own.
    QVERIFY(!zentrix.sync.presetName(2).isNull());
    QCOMPARE(zentrix.sync.presetName(3), "");
    QVERIFY(!zentrix.sync.presetName(3).isNull()); // the slot is empty
    // Reading another slot must not leave the device pointed at it.
    zentrix.device.with([](auto &memory) { QCOMPARE(memory.values[V::PresetContext], 255u); });
}

void DeviceNamesTest::keepsNameThatCannotBeRead()
{
    LinkedDevice zentrix;
    zentrix.device.with([](SimulatedMemory &memory) {
        fill(memory.stored(0));
        memory.stored(0).name = "Precious";
    });
    QVERIFY(zentrix.connect());
    // Saving port names also involves reading from the device. If that fails, the save has to
    // stop, or the stored name could be replaced by an empty one.
    zentrix.device.fail(Opcode::ReadBlock, Fault::Refused, 3);
    QVERIFY(!zentrix.sync.saveDevicePortNames({}));
    QCOMPARE(zentrix.errors, {int(Opcode::ReadBlock)});
    // Null tells callers that the name is unknown, so they do not take the preset for a nameless
    // one.
    QVERIFY(zentrix.sync.presetName(0).isNull());
    // A new connection reads the name afresh and proves that the device still has it.
    QVERIFY(zentrix.connect());
    QCOMPARE(zentrix.sync.presetName(0), "Precious");
}

void DeviceNamesTest::savesNamesTogether_data()
{
    QTest::addColumn<version_info_t>("firmware");
    QTest::addColumn<QString>("deviceName");
    QTest::addColumn<quint32>("usbId");

    QTest::newRow("1.16.9") << version_info_t{1, 16, 9} << "Stage" << 0x16D00C9Du;
    QTest::newRow("1.13.0 has port names only") << version_info_t{1, 13, 0} << "" << 0u;
    QTest::newRow("1.11.5 tells no names") << version_info_t{1, 11, 5} << "" << 0u;
}

void DeviceNamesTest::savesNamesTogether()
{
    QFETCH(const version_info_t, firmware);
    QFETCH(const QString, deviceName);
    QFETCH(const quint32, usbId);
    LinkedDevice zentrix;
    zentrix.device.with([&firmware](SimulatedMemory &memory) {
        memory.firmware = firmware;
        // The name is expected in the slot stored last. Firmware before 1.11.11 is given 0 here,
        // so slot 0 is checked for it.
        memory.values[V::LastStoredPreset] = firmware >= version_info_t{1, 11, 11} ? 4 : 0;
    });
    QVERIFY(zentrix.connect());

    PortNames names;
    names.of(PortDir::Input, 0) = "KEYS";
    // 31 letters and a two-byte one make 33 bytes, but 32 fit. Cutting at 32 would leave half a
    // letter, so the whole letter goes and 31 bytes remain.
    names.of(PortDir::Output, 15) = QString(31, 'x') + "ü"; // one byte too many
    QVERIFY(zentrix.sync.saveExtendedInfo("My preset", "Stage", 0x16D00C9D, names));
    zentrix.device.with([&](SimulatedMemory &memory) {
        QCOMPARE(memory.stored(memory.values[V::LastStoredPreset]).name, "My preset");
        // Firmware without a device name or USB id still lets the call succeed; those two just
        // stay unset.
        QCOMPARE(memory.bytes[V::DeviceName], deviceName.toUtf8());
        QCOMPARE(memory.values[V::UsbIdOverride], usbId);
        QCOMPARE(memory.portNames[0], "KEYS");
        QCOMPARE(memory.portNames[1], "");
        QCOMPARE(memory.portNames[31], QByteArray(31, 'x'));
    });
    QCOMPARE(zentrix.sync.device().deviceName, deviceName);
    QCOMPARE(zentrix.sync.device().usbIdOverride, usbId);
    // They belong to the device, whatever preset it runs.
    const bool tellsNames = firmware >= version_info_t{1, 12, 1};
    // Port names reach the memory with each firmware tested, but one before 1.12.1 does not tell
    // them, so the editor shows none.
    QCOMPARE(zentrix.sync.devicePortName(PortDir::Input, 0), tellsNames ? "KEYS" : "");
}

void DeviceNamesTest::writesPresetNameInPieces()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    // Saving writes other things too, so only block writes aimed at the preset name are collected,
    // after dropping earlier requests.
    const auto piecesOf = [&zentrix](const QString &name) {
        zentrix.device.takeRequests();
        zentrix.sync.saveExtendedInfo(name, "", 0, {});
        QByteArrayList pieces;
        for (const BoxComMessage &request : zentrix.device.takeRequests()) {
            if (request.opcode == Opcode::WriteBlock &&
                std::get<0>(request.read<V>()) == V::PresetName)
                pieces << request.data;
        }
        return pieces;
    };
    QCOMPARE(piecesOf(""), QByteArrayList());
    // A name that fills its last block of eight gets no end mark. With 17 letters the third block
    // holds one letter and is filled up with 0xFF, unlike microtuning texts, which are filled with
    // zeros.
    QCOMPARE(piecesOf("Sixteen letters!"), (QByteArrayList{"Sixteen ", "letters!"}));
    QCOMPARE(piecesOf("Seventeen letters"),
             (QByteArrayList{"Seventee", "n letter", "s\xFF\xFF\xFF\xFF\xFF\xFF\xFF"}));
}

void DeviceNamesTest::writesPortNames()
{
    LinkedDevice zentrix;
    ZentrixSync &sync = zentrix.sync;
    QVERIFY(zentrix.connect());
    // 16 letters of two bytes each fill the 32 bytes exactly. One more byte is refused here,
    // whereas saveExtendedInfo() shortens the name.
    const QString longest = QString("ü").repeated(16);
    QVERIFY(sync.setPortName(PortDir::Output, 2, longest));
    QVERIFY(!sync.setPortName(PortDir::Output, 2, longest + "x"));
    QVERIFY(!sync.setPortName(PortDir::Output, 16, "NO PORT"));
    zentrix.device.with(
        [&](SimulatedMemory &memory) { QCOMPARE(memory.live().portNames[18], longest.toUtf8()); });

    QCOMPARE(sync.portName(PortDir::Output, 2), ""); // that is another preset than the open one
    PresetContent preset;
    preset.portNames[PresetNames].of(PortDir::Output, 2) = longest;
    // Sending the preset makes it the one on the device, so its port names can now be shown.
    QVERIFY(sync.sendPreset(preset));
    QCOMPARE(sync.portName(PortDir::Output, 2), longest);
    QCOMPARE(sync.portName(PortDir::Output, 16), "");
}

void DeviceNamesTest::readsStoredSlotBesideActivePreset()
{
    LinkedDevice zentrix;
    zentrix.device.with([](SimulatedMemory &memory) {
        memory.live().portNames[0] = "LIVE";
        memory.live().comments.replace(0, 10,
                                       encodeAnnotations({
                                           {255, "active"}
        }));
        fill(memory.stored(6));
        memory.stored(6).portNames[0] = "KEYS";
        memory.stored(6).portNames[31] = "SYNTH";
        memory.stored(6).comments.replace(0, 10,
                                          encodeAnnotations({
                                              {255, "stored"}
        }));
        // Extra bytes after the last comment must neither spoil the ones before nor cause an
        // error.
        memory.stored(6).comments += "more than there can be";
    });
    QVERIFY(zentrix.connect());
    QVERIFY(zentrix.sync.download(activePreset));

    PortNames names;
    QVERIFY(zentrix.sync.downloadPresetPortNames(names, 6));
    QCOMPARE(names.of(PortDir::Input, 0), "KEYS");
    QCOMPARE(names.of(PortDir::Output, 15), "SYNTH");
    QCOMPARE(zentrix.sync.downloadAnnotations(6), (Annotations{
                                                      {255, "stored"}
    }));
    // Slot 5 is empty. Port names report that as a failure, comments as an empty set, and neither
    // counts as a device error.
    QVERIFY(!zentrix.sync.downloadPresetPortNames(names, 5));
    QCOMPARE(zentrix.sync.downloadAnnotations(5), Annotations());

    // Looking into slot 6 must not replace what the editor knows of the active preset.
    QCOMPARE(zentrix.sync.portName(PortDir::Input, 0), "LIVE");
    QCOMPARE(zentrix.sync.annotations(), (Annotations{
                                             {255, "active"}
    }));
    QVERIFY(zentrix.errors.empty());
}

void DeviceNamesTest::carriesComments()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    const Annotations comments{
        {255, QString(150, 'a')},
        {511, QString(100, 'b')}
    };
    QVERIFY(zentrix.sync.setAnnotations(comments));
    QCOMPARE(zentrix.sync.annotations(), comments);
    // annotations() gives what the editor holds; the download asks the device, so both ends are
    // compared.
    QCOMPARE(zentrix.sync.downloadAnnotations(activePreset), comments);
    // An empty set has to erase the old comments on the device, not merely write nothing.
    QVERIFY(zentrix.sync.setAnnotations({}));
    QCOMPARE(zentrix.sync.downloadAnnotations(activePreset), Annotations());
}

QTEST_GUILESS_MAIN(DeviceNamesTest)
#include "device_names_test.moc"
