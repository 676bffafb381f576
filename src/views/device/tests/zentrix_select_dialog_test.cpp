/*
 * Checks how a device is found and chosen, with simulated devices that are plugged and unplugged
 * while the dialog searches. Each test looks at two things: what the dialog shows, and which
 * serial ports are open in SerialAPI afterwards. The port of the chosen device has to stay open
 * for the caller, and the others must be closed again. The search goes on in the event loop, so
 * its results are awaited with the QTRY macros or EVENTUALLY.
 */
#include "views/device/zentrix_select_dialog.h"

#include "device/serial_api.h"
#include "testing/eventually.h"
#include "testing/modal_dialog.h"
#include "testing/simulator/simulated_device.h"
#include "views/device/device_commands.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QTest>

class ZentrixSelectDialogTest : public QObject
{
    Q_OBJECT

private slots:
    void waitsForTheOnlyDevice();
    void tellsOfDeviceThatIsInUse();
    void offersSeveralDevices();
    void cancelClosesOtherPorts();
};

namespace {

const QString firstLabel = "Zentrix v1.16.9 ZX-0000001", secondLabel = "Zentrix v1.16.9 ZX-0000002";

QPushButton &okButton(const QWidget &dialog)
{
    return *dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok);
}

// Comparing this list with a single name proves that this port is open and no other is.
QStringList openPorts(SerialAPI &ports)
{
    QStringList names;
    for (const CommHandle &port : ports.handles()) {
        if (ports.isOpen(port.port))
            names << ports.portName(port.port);
    }
    return names;
}

} // namespace

// The device appears only after the dialog has opened. The answer presses no button: the dialog
// has to end by itself once it finds the device.
void ZentrixSelectDialogTest::waitsForTheOnlyDevice()
{
    SimulatedDevice device;
    device.unplug();
    SerialAPI ports;
    answerDialog([&device](QWidget &dialog) {
        device.plug();
        QCOMPARE(dialog.findChild<QLabel *>("statusText")->text(),
                 QString("Looking for Zentrix devices..."));
        QVERIFY(!okButton(dialog).isEnabled());
    });
    const std::optional<ZentrixFinder::Zentrix> found = selectDevice(ports, nullptr);
    QVERIFY(found);
    QCOMPARE(found->label, firstLabel);
    QVERIFY(ports.isOpen(found->input.port));
}

void ZentrixSelectDialogTest::tellsOfDeviceThatIsInUse()
{
    const SimulatedDevice device;
    SerialAPI ports, otherPorts;
    otherPorts.refresh();
    // front() needs a handle in the list, hence the refresh before it.
    const quint64 port = otherPorts.handles().front().port;
    QVERIFY(otherPorts.open(port));
    const ZentrixSelectDialog dialog(ports, {}, true, nullptr);
    QCOMPARE(dialog.findChild<QLabel *>("statusText")->text(),
             "Zentrix ZX-0000001 can't be used: Another editor is connected to it.");
    // Once the port is free, the dialog has to try again and accept without a click.
    otherPorts.close(port);
    QTRY_COMPARE(dialog.result(), int(QDialog::Accepted));
}

void ZentrixSelectDialogTest::offersSeveralDevices()
{
    SimulatedDevice first("ZX-0000001"), second("ZX-0000002");
    SerialAPI ports;
    ZentrixSelectDialog dialog(ports, {}, false, nullptr);
    dialog.show();
    auto &list = *dialog.findChild<QListWidget *>("zentrixList");
    // Looks the row up anew at each use, so no item pointer is kept while the search updates the
    // list. An unknown label gives null.
    const auto row = [&list](const QString &label) {
        return list.findItems(label, Qt::MatchExactly).value(0);
    };
    QTRY_COMPARE(list.count(), 2);
    QVERIFY(!okButton(dialog).isEnabled());
    row(secondLabel)->setSelected(true);
    QVERIFY(okButton(dialog).isEnabled());

    second.unplug();
    QTRY_VERIFY(!(row(secondLabel)->flags() & Qt::ItemIsEnabled));
    QVERIFY(!okButton(dialog).isEnabled());
    second.plug();
    QTRY_VERIFY(row(secondLabel)->flags() & Qt::ItemIsEnabled);
    // The device that came back has taken its old row again and has not added a third.
    QCOMPARE(list.count(), 2);

    const QPoint place = list.visualItemRect(row(secondLabel)).center();
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, place);
    // With Ctrl, the first click takes the selection away.
    QTest::mouseClick(list.viewport(), Qt::LeftButton, Qt::ControlModifier, place);
    QTest::mouseDClick(list.viewport(), Qt::LeftButton, Qt::ControlModifier, place);
    QCOMPARE(dialog.result(), int(QDialog::Accepted));
    const std::optional<ZentrixFinder::Zentrix> chosen = dialog.getSelectedDevice();
    QVERIFY(chosen);
    QCOMPARE(chosen->label, secondLabel);
    QCOMPARE(openPorts(ports), QStringList(ports.portName(chosen->input.port)));
}

void ZentrixSelectDialogTest::cancelClosesOtherPorts()
{
    SimulatedDevice first("ZX-0000001"), second("ZX-0000002");
    SerialAPI ports;
    // An optional, because each attempt below needs a new dialog: emplace destroys the old one
    // before it builds the next.
    std::optional<ZentrixSelectDialog> dialog;
    // A busy machine may miss a device in the first search.
    EVENTUALLY((dialog.emplace(ports, secondLabel, false, nullptr),
                okButton(*dialog).isEnabled() && dialog->findChild<QListWidget *>()->count() == 2));
    // The dialog was given the label of the second device, so cancelling keeps that device and its
    // open port.
    dialog->reject();
    QCOMPARE(openPorts(ports),
             QStringList(ports.portName(dialog->getSelectedDevice()->input.port)));

    // With no label given there is nothing to go back to, so cancelling has to leave no port open
    // and no device selected.
    EVENTUALLY((dialog.emplace(ports, QString(), false, nullptr),
                dialog->findChild<QListWidget *>()->count() == 2));
    dialog->reject();
    QVERIFY(openPorts(ports).isEmpty());
    QVERIFY(!dialog->getSelectedDevice());

    // What keeps silent may be no Zentrix at all.
    first.fail(Opcode::SequenceSync, SimulatedDevice::Fault::Silent, 100);
    // Checked right after the constructor, while the search still holds ports open; cancelling in
    // the midst of it has to close them as well.
    dialog.emplace(ports, QString(), false, nullptr);
    QVERIFY(!openPorts(ports).isEmpty());
    dialog->reject();
    QVERIFY(openPorts(ports).isEmpty());
}

QTEST_MAIN(ZentrixSelectDialogTest)
#include "zentrix_select_dialog_test.moc"
