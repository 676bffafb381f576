/*
 * Drives the settings dialog and the USB ids dialog through their widgets, then checks what they
 * show and what reaches a simulated device. Tests of the form alone build a dialog from a
 * DeviceState; tests of the writing connect a LinkedDevice and run the whole configureTheButton
 * command. Modal dialogs and message boxes block their caller until they close, so the answer to
 * one is registered before the call that opens it. After the command, the tests read the device's
 * memory, where settingsStored tells one store from none.
 */
#include "engine/kinds/value_pipes.h"
#include "testing/linked_device.h"
#include "testing/modal_dialog.h"
#include "views/device/device_commands.h"
#include "views/device/the_button_config_dialog.h"
#include "views/device/usb_overrides_dialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTest>

using V = BoxComValue;

// Qt Test runs these slots in the order of their declaration. A slot whose name ends in _data is
// no test: it fills the table for the slot named before the ending, which then runs once for each
// row.
class SettingsDialogTest : public QObject
{
    Q_OBJECT

private slots:
    void writesWhatChanged();
    void leavesTheRestAlone();
    void checksCustomMessage_data();
    void checksCustomMessage();
    void overridesUsbIds();
    void completesUsbIds_data();
    void completesUsbIds();
    void disablesWhatTheFirmwareLacks();
    void reachesEveryPortByTab();
    void fitsOnASmallScreen();
    void tellsOfFailedWrites();
    void outlivesTheLink();
};

namespace {

// Type and object name both have to match a child: findChild gives null otherwise, and the result
// is dereferenced unchecked. So a widget renamed in a dialog must be renamed here too. A base
// class will do as the type: the channel's NumberSpinBox<QSpinBox> is found as a QSpinBox.
template <typename Widget> Widget &field(QWidget &dialog, const char *name)
{
    return *dialog.findChild<Widget *>(name);
}

// Goes through the real OK button, so that its connection and the check in done() are part of the
// test.
void accept(QWidget &dialog)
{
    dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->click();
}

// The numbers that the device keeps
quint32 value(LinkedDevice &zentrix, V id)
{
    return zentrix.device.with([id](SimulatedMemory &memory) { return memory.values[id]; });
}

QByteArray bytes(LinkedDevice &zentrix, V id)
{
    return zentrix.device.with([id](SimulatedMemory &memory) { return memory.bytes[id]; });
}

} // namespace

void SettingsDialogTest::writesWhatChanged()
{
    LinkedDevice zentrix;
    zentrix.device.with([](SimulatedMemory &memory) {
        memory.values[V::Flags0] = 0x82;
        memory.values[V::LastStoredPreset] = 2;
        memory.stored(2).store.setPipe(1, make_transpose_pipe(5));
        memory.stored(2).name = "Third";
        memory.portNames[4] = "LEAD";
    });
    QVERIFY(zentrix.connect());
    answerAndClose([](QWidget &dialog) {
        QCOMPARE(field<QLineEdit>(dialog, "deviceName").placeholderText(),
                 QString("Zentrix ZX-0000001"));
        QVERIFY(!field<QLineEdit>(dialog, "HexData").isEnabled());
        // Has to come before the typing: the hex field is disabled until this mode is chosen, and
        // a disabled field takes no keys.
        field<QRadioButton>(dialog, "modeCustomMsg").click();
        field<QCheckBox>(dialog, "MIDI_B").click();
        field<QCheckBox>(dialog, "USB_D").click();
        QTest::keyClicks(&field<QLineEdit>(dialog, "HexData"), "F0 7e7F f7");
        QCOMPARE(field<QLineEdit>(dialog, "BytesRemaining").text(), QString("60"));
        field<QComboBox>(dialog, "inputPort").setCurrentText("USB A");
        field<QSpinBox>(dialog, "inputChannel").setValue(3);
        field<QComboBox>(dialog, "initialPreset").setCurrentIndex(1);
        QTest::keyClicks(&field<QLineEdit>(dialog, "deviceName"), "Stage left");
        accept(dialog);
    });
    QVERIFY(configureTheButton(zentrix.sync, nullptr));

    QCOMPARE(value(zentrix, V::ButtonMode), 3u);
    // MIDI B is port 1 and USB D is port 7, so the mask is 1 << 1 | 1 << 7 = 0x82.
    QCOMPARE(value(zentrix, V::ButtonMask), 0x82u);
    QCOMPARE(bytes(zentrix, V::CustomButtonMessage), QByteArray("\xF0\x7E\x7F\xF7"));
    // USB A is port 4 and goes into the upper four bits; channel 3 is kept as 2 in the lower ones:
    // 4 << 4 | 2 = 0x42.
    QCOMPARE(value(zentrix, V::PresetChangePortAndChannel), 0x42u);
    // The initial preset takes the lowest bit alone; the other bits of 0x82 have to stay.
    QCOMPARE(value(zentrix, V::Flags0), 0x83u);
    QCOMPARE(bytes(zentrix, V::DeviceName), QByteArray("Stage left"));
    QCOMPARE(value(zentrix, V::UsbIdOverride), 0u);
    zentrix.device.with([](SimulatedMemory &memory) {
        QCOMPARE(memory.stored(2).name, QByteArray("Third"));
        QCOMPARE(memory.portNames[4], QByteArray("LEAD"));
        QCOMPARE(memory.settingsStored, 1);
    });
}

// OK on an untouched form has to give back exactly the values that filled it; the command then
// returns false and stores nothing. The values lie at the edges: 0x7F is port 7 with channel 16,
// shown as index 8 and number 16, and packed again as 7 << 4 | 15.
void SettingsDialogTest::leavesTheRestAlone()
{
    LinkedDevice zentrix;
    zentrix.device.with([](SimulatedMemory &memory) {
        memory.values[V::Flags0] = 0xFF;
        memory.values[V::ButtonMode] = 2;
        memory.values[V::ButtonMask] = 0x5A;
        memory.values[V::PresetChangePortAndChannel] = 0x7F;
        memory.bytes[V::CustomButtonMessage] = "\x01\xFF";
        memory.bytes[V::DeviceName] = "Stage";
    });
    QVERIFY(zentrix.connect());
    answerAndClose(accept);
    QVERIFY(!configureTheButton(zentrix.sync, nullptr));
    QCOMPARE(zentrix.device.with([](auto &memory) { return memory.settingsStored; }), 0);
}

// The rows count on the capacity of four bytes that checksCustomMessage sets. A single odd digit
// is not counted as a byte: "F07" holds one whole byte and leaves 3, and nine digits hold four and
// leave 0, so there the odd number is the complaint, not the length.
void SettingsDialogTest::checksCustomMessage_data()
{
    QTest::addColumn<QString>("text");
    QTest::addColumn<QString>("remaining");
    QTest::addColumn<QString>("problem"); // empty: accepted
    const QString tooLong = "The maximum length was exceeded!";
    QTest::newRow("none") << " "
                          << "4"
                          << "";
    QTest::newRow("full") << "00 01 02 fF"
                          << "0"
                          << "";
    QTest::newRow("odd") << "F07"
                         << "3"
                         << "There must be an even number of characters!";
    QTest::newRow("full and odd") << "000102030"
                                  << "0"
                                  << "There must be an even number of characters!";
    QTest::newRow("no digits") << "zz"
                               << "3"
                               << "Only hex characters are allowed!";
    // Five bytes leave -1, and then the count field shows the complaint in place of a number.
    QTest::newRow("too long") << "00 01 02 03 04" << tooLong << tooLong;
}

void SettingsDialogTest::checksCustomMessage()
{
    QFETCH(QString, text);
    QFETCH(QString, remaining);
    QFETCH(QString, problem);
    DeviceState device;
    device.customButtonMessageCapacity = 4;
    TheButtonConfigDialog dialog(device, nullptr);
    dialog.show();
    field<QLineEdit>(dialog, "HexData").setText(text);
    QCOMPARE(field<QLineEdit>(dialog, "BytesRemaining").text(), remaining);

    QString message;
    // The box opens inside accept() and blocks it, so its answer has to be ready first. In the
    // accepted rows message stays empty.
    if (!problem.isEmpty())
        answerAndClose(
            [&message](QWidget &box) { message = dynamic_cast<QMessageBox &>(box).text(); });
    accept(dialog);
    QCOMPARE(message,
             problem.isEmpty() ? "" : "Invalid data in custom message detected! " + problem);
    QCOMPARE(dialog.isVisible(), !problem.isEmpty());
}

void SettingsDialogTest::overridesUsbIds()
{
    DeviceState device;
    device.capabilities = ISync::UsbOverride;
    TheButtonConfigDialog dialog(device, nullptr);
    // click() comes back only after the ids dialog has closed, so the captured reference to
    // productId stays valid for the whole answer.
    const auto edit = [&dialog](const QString &productId) {
        answerAndClose([&productId](QWidget &ids) {
            QCOMPARE(field<QLineEdit>(ids, "vid").text(), QString("0x16d0"));
            field<QLineEdit>(ids, "pid").setText(productId);
            accept(ids);
        });
        field<QPushButton>(dialog, "editUsbOverrides").click();
        return dialog.settings().usbIdOverride;
    };
    QCOMPARE(edit("0x0c9c"), 0u); // No override is needed for the ids that it has anyway.
    QCOMPARE(edit("0C9D"), 0x16D00C9Du);
}

// The keys arrive one by one. A key that would make the text invalid is dropped, and the later
// ones still count: "+16d0" loses its sign, and "1ffff" stops at "1fff", since the fifth digit
// would go beyond 16 bits.
void SettingsDialogTest::completesUsbIds_data()
{
    QTest::addColumn<QString>("typed");
    QTest::addColumn<QString>("text"); // what the field takes of it
    QTest::addColumn<bool>("isComplete");
    QTest::newRow("bare") << "16d0"
                          << "16d0" << true;
    QTest::newRow("prefix") << " 0x00A1 "
                            << "0x00A1" << true;
    QTest::newRow("prefix only") << "0x"
                                 << "0x" << false;
    QTest::newRow("short") << "16d"
                           << "16d" << false;
    QTest::newRow("short with prefix") << "0x16d"
                                       << "0x16d" << false;
    QTest::newRow("other prefix") << "1x"
                                  << "1" << false;
    QTest::newRow("sign") << "+16d0"
                          << "16d0" << true;
    QTest::newRow("too large") << "1ffff"
                               << "1fff" << true;
    QTest::newRow("too long") << "0x16d00"
                              << "0x16d0" << true;
}

void SettingsDialogTest::completesUsbIds()
{
    QFETCH(QString, typed);
    // The product id is complete from the start, so OK depends on the vendor id alone.
    UsbOverridesDialog dialog(0x00A1, 0x0C9C, nullptr);
    dialog.show();
    auto &vendorId = field<QLineEdit>(dialog, "vid");
    QCOMPARE(vendorId.text(), QString("0x00a1"));
    vendorId.selectAll();
    QTest::keyClicks(&vendorId, typed);
    QTEST(vendorId.text(), "text");
    QTEST(field<QPushButton>(dialog, "ok").isEnabled(), "isComplete");
}

void SettingsDialogTest::disablesWhatTheFirmwareLacks()
{
    TheButtonConfigDialog dialog({}, nullptr);
    QVERIFY(!field<QLineEdit>(dialog, "deviceName").isEnabled());
    QVERIFY(!field<QPushButton>(dialog, "editUsbOverrides").isEnabled());
    QVERIFY(!field<QPushButton>(dialog, "editUsbOverrides").toolTip().isEmpty());
}

void SettingsDialogTest::reachesEveryPortByTab()
{
    TheButtonConfigDialog dialog({}, nullptr);
    dialog.show();
    // A widget gets the keyboard focus only in an active window, so the test waits for that before
    // it sets the focus.
    QVERIFY(QTest::qWaitForWindowActive(&dialog));
    field<QCheckBox>(dialog, "MIDI_A").setFocus();
    for (const char *const next : {"MIDI_B", "MIDI_C", "MIDI_D", "USB_A"}) {
        QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab);
        QCOMPARE(dialog.focusWidget()->objectName(), QString(next));
    }
}

void SettingsDialogTest::fitsOnASmallScreen()
{
    const QFont usual = QApplication::font();
    QFont large = usual;
    large.setPointSizeF(3 * usual.pointSizeF());
    QApplication::setFont(large);
    TheButtonConfigDialog dialog({}, nullptr);
    dialog.show();
    // The constructor has measured with the large font by now. The usual one comes back before the
    // check, because a failing QVERIFY returns at once and would leave the large font to later
    // tests.
    QApplication::setFont(usual);
    QVERIFY(dialog.height() < dialog.screen()->availableSize().height());
}

// More than one message to the device can hold
void SettingsDialogTest::tellsOfFailedWrites()
{
    LinkedDevice zentrix;
    zentrix.device.with(
        [](SimulatedMemory &memory) { memory.values[V::CustomButtonMessageCapacity] = 300; });
    QVERIFY(zentrix.connect());
    QString message;
    // The box that tells of the failure comes up later within the same configureTheButton call, so
    // its answer is registered while the settings dialog is still open.
    answerDialog([&message](QWidget &dialog) {
        answerAndClose(
            [&message](QWidget &box) { message = dynamic_cast<QMessageBox &>(box).text(); });
        // 300 bytes fill the capacity exactly, so the dialog accepts them and the failure arises
        // only in the upload.
        field<QLineEdit>(dialog, "HexData").setText(QString("00").repeated(300));
        field<QComboBox>(dialog, "initialPreset").setCurrentIndex(1);
        accept(dialog);
    });
    QVERIFY(configureTheButton(zentrix.sync, nullptr));
    QCOMPARE(message, QString("Failed uploading to Zentrix!"));
    QCOMPARE(value(zentrix, V::Flags0), 1u); // the rest is written all the same
    QCOMPARE(zentrix.device.with([](auto &memory) { return memory.settingsStored; }), 1);
}

// The window tells that the link is lost; this command adds nothing.
void SettingsDialogTest::outlivesTheLink()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    answerAndClose([&zentrix](QWidget &dialog) {
        field<QRadioButton>(dialog, "modeNotesOff").click();
        field<QLineEdit>(dialog, "deviceName").setText("Stage");
        // Unplugged before OK, so the form is accepted with changes that can no longer be written.
        zentrix.device.unplug();
        accept(dialog);
    });
    configureTheButton(zentrix.sync, nullptr);
    QCOMPARE(zentrix.errors, std::vector<int>{-1});
}

// Supplies main() with the QApplication that widgets need. The class is declared in this source,
// so the moc output has to be included after it.
QTEST_MAIN(SettingsDialogTest)
#include "settings_dialog_test.moc"
