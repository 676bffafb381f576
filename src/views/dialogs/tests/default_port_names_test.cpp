/*
 * Checks that default port names, whether edited in the dialog or imported from a preset, end up
 * on the device and leave the undo history alone. Both tests start from the same simulated device
 * and a loaded preset with different names, prepare the answer to a dialog, run the command that
 * opens it and then compare the names in the device's memory.
 */
#include "model/document/pipeline_model.h"
#include "testing/linked_device.h"
#include "testing/modal_dialog.h"
#include "views/dialogs/port_name_commands.h"
#include "views/dialogs/port_name_rules.h"

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

class DefaultPortNamesTest : public QObject
{
    Q_OBJECT

private slots:
    void editsThem();
    void importsThem();
};

namespace {

// Indices into PortNames, where the 16 inputs come first: 17 is output 1, the second MIDI output.
constexpr int midiInA = 0, usbInA = 4, virtualInA = 8, midiOutB = 17;

// A connected device with names, and a preset that knows others from its file.
struct NamedPorts {
    NamedPorts()
    {
        // The file below gives other names to the same set, so the tests can tell which source was
        // used. "KEPT" belongs to a virtual port, which the dialog does not show.
        zentrix.device.with([](SimulatedMemory &memory) {
            memory.portNames[midiInA] = "SYNTH";
            memory.portNames[virtualInA] = "KEPT";
        });
        PresetContent file;
        file.portNames[DeviceNames][midiInA] = "FILE";
        file.portNames[DeviceNames][usbInA] = "FILE TOO";
        document.load(file);
    }
    // Lists the named ports alone, so comparing the maps also catches a name written to a port
    // that should have none.
    QMap<int, QString> namesOnDevice()
    {
        return zentrix.device.with([](SimulatedMemory &memory) {
            QMap<int, QString> names;
            for (int port = 0; port < namedPortCount; ++port) {
                if (!memory.portNames[port].isEmpty())
                    names[port] = memory.portNames[port];
            }
            return names;
        });
    }

    // Declared before the document, which is built on the undo stack and the sync and must be
    // destroyed before them.
    LinkedDevice zentrix;
    QUndoStack undo;
    PipelineModel document{undo, zentrix.sync};
};

void press(QWidget &dialog, const char *button)
{
    QTest::mouseClick(dialog.findChild<QPushButton *>(button), Qt::LeftButton);
}

} // namespace

// While the device plays another preset
void DefaultPortNamesTest::editsThem()
{
    NamedPorts ports;
    QVERIFY(ports.zentrix.connect());
    // The names must reach the device even though its preset is not the one being edited.
    QVERIFY(!ports.zentrix.sync.isSynced());
    PortNames own;
    own[midiOutB] = "LEAD";
    ports.document.setPortNames(PresetNames, own, false);
    // Set up before editPortNames(), because the dialog opens within that call.
    answerAndClose([](QWidget &dialog) {
        const auto box = [&dialog](const char *name) {
            return dialog.findChild<QLineEdit *>(name);
        };
        QCOMPARE(box("txtMidiInA")->text(), QString("SYNTH"));
        // The file had "FILE TOO" here. The device has no name for the port, so the box is empty.
        QCOMPARE(box("txtUsbInA")->text(), QString());
        QVERIFY(!box("txtVirtualInA")->isVisible());
        QLineEdit &midiB = *box("txtMidiOutB");
        QCOMPARE(midiB.placeholderText(), QString("TO B"));
        // The preset's "LEAD" overrides this default, which has to show in the colour and the tool
        // tip.
        QCOMPARE(midiB.palette().color(QPalette::Base), QColor(205, 204, 255));
        QCOMPARE(midiB.toolTip(), QString("Name in Preset: LEAD"));
        QVERIFY(dialog.findChild<QLabel *>("lblStatus")
                    ->text()
                    .endsWith("Default name edits are not stored in undo history."));
        // Takes over "LEAD" from the preset, without a separate press of Ctrl.
        QTest::mouseClick(&midiB, Qt::LeftButton, Qt::ControlModifier);
        press(dialog, "btnOK");
    });
    editPortNames(ports.document, nullptr, 0, DeviceNames);

    // "KEPT" must survive although its box was hidden, and neither name from the file may appear.
    const QMap<int, QString> names{
        {midiInA,    "SYNTH"},
        {virtualInA, "KEPT" },
        {midiOutB,   "LEAD" }
    };
    QCOMPARE(ports.namesOnDevice(), names);
    QCOMPARE(ports.document.getPortName(DeviceNames, PortDir::Output, 1), QString("LEAD"));
    QCOMPARE(ports.undo.count(), 0);
}

void DefaultPortNamesTest::importsThem()
{
    NamedPorts ports;
    ZentrixSync &sync = ports.zentrix.sync;
    QVERIFY(ports.zentrix.connect());
    // Unlike in the other test, the device now plays the open preset.
    QVERIFY(sync.sendPreset(ports.document.content()));

    PresetContent file;
    // A name from the preset set of the file is to become a default name.
    file.portNames[PresetNames][midiOutB] = "PAD";
    answerAndClose([](QWidget &dialog) {
        QCOMPARE(dialog.findChildren<QLabel *>("lblPlaceholderPort").size(), 2);
        // Accepts the proposed result: "PAD" fills a port without a name, while the names that the
        // file lacks stay. This button is "btnOk", not "btnOK", and findChild() is case-sensitive.
        press(dialog, "btnOk");
    });
    importPortNames(ports.document, file, nullptr, DeviceNames);
    const QMap<int, QString> names{
        {midiInA,    "SYNTH"},
        {virtualInA, "KEPT" },
        {midiOutB,   "PAD"  }
    };
    QCOMPARE(ports.namesOnDevice(), names);
    QCOMPARE(ports.undo.count(), 0);
}

QTEST_MAIN(DefaultPortNamesTest)
#include "default_port_names_test.moc"
