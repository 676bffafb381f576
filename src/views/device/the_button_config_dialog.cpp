/*
 * Shows a copy of the device's state as a form and turns the form back into a state. The
 * constructor lays out the groups first, since showSettings fills widgets that must exist by then.
 * Nothing is sent to the device from here: settings() returns the copy with the form's values put
 * in, and whatever has no widget keeps its value. The USB ids go another way: their own dialog
 * changes m_device, from which settings() takes them. Accepting passes through done(), which keeps
 * the dialog open while the custom message is wrong.
 */
#include "views/device/the_button_config_dialog.h"

#include "base/zoom.h"
#include "model/pipes/port_names.h"
#include "views/device/usb_overrides_dialog.h"
#include "views/properties/number_spin_box.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QScrollBar>

namespace {

// The first belongs to presetChangePortAndChannel, which has the port in bits 4 to 6 and the
// channel in bits 0 to 3. The second belongs to flags0.
constexpr quint8 presetChangeOff = 0x80, startsWithPreset1 = 0x01; // bits

// The labels of all groups are equally wide.
void addField(QFormLayout &form, const QString &label, QWidget *field, const char *name)
{
    constexpr int labelWidth = 170;
    field->setObjectName(name);
    form.addRow(label, field);
    // addRow makes the label, so it can be fetched only after that call.
    form.labelForField(field)->setMinimumWidth(qRound(labelWidth * dialogScale(field)));
}

// Spaces between the digits do not count.
QByteArray digitsOf(const QString &text) { return QString(text).remove(' ').toLower().toLatin1(); }

// The bytes of "F0 7E 7F F7"; empty when the text is no such message.
QByteArray parseHexBytes(const QString &text)
{
    // Converts there and back, and trusts the bytes only if the same digits return. "zz" gives no
    // bytes and so "", and "f07" comes back as "0f07"; both differ and yield an empty array. An
    // empty text yields one too, so messageProblem compares lengths to tell the cases apart.
    const QByteArray digits = digitsOf(text), bytes = QByteArray::fromHex(digits);
    return bytes.toHex() == digits ? bytes : QByteArray(); // fromHex passes over other characters
}

} // namespace

TheButtonConfigDialog::TheButtonConfigDialog(const DeviceState &device, QWidget *parent)
    : QDialog(parent, Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint),
      m_device(device)
{
    setObjectName("TheButton");
    setWindowTitle(tr("Settings"));
    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &TheButtonConfigDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &TheButtonConfigDialog::reject);
    auto *const layout = new QVBoxLayout(this);
    QScrollArea *const groups = layOutGroups();
    layout->addWidget(groups);
    layout->addWidget(buttons);
    showSettings();

    // All groups are in sight, unless the screen is too small for them.
    const QSize scrollBar(groups->verticalScrollBar()->sizeHint().width(), 0);
    // A scroll area caps its own size hint, so that hint is replaced by the one of its content. If
    // the dialog asks for a height of 400, of which the area takes 300, and the content needs 500,
    // the whole is 600. The scroll bar's width is added so that the bar, when it appears, doesn't
    // force sideways scrolling.
    const QSize whole = sizeHint() - groups->sizeHint() + groups->widget()->sizeHint() + scrollBar;
    // The limit of the screen is applied last, so it wins over the minimum width.
    resize(whole.expandedTo(QSize(490, 0) * dialogScale(this))
               .boundedTo(screen()->availableSize() * 0.9));
}

QScrollArea *TheButtonConfigDialog::layOutGroups()
{
    auto *const groups = new QWidget;
    auto *const layout = new QVBoxLayout(groups);
    layout->setContentsMargins({});
    layout->addWidget(layOutHoldAction());
    layout->addWidget(layOutPresetChange());
    layout->addWidget(layOutGeneral());
    layout->addStretch();
    // The layOut calls above create these widgets, so the filters can't be installed earlier.
    for (QWidget *const field :
         std::initializer_list<QWidget *>{m_inputPort, m_inputChannel, m_initialPreset})
        field->installEventFilter(this);

    auto *const area = new QScrollArea;
    area->setWidget(groups);
    area->setWidgetResizable(true);
    area->setFrameShape(QFrame::NoFrame);
    // Otherwise the area itself would be a stop for the Tab key.
    area->setFocusPolicy(Qt::NoFocus);
    return area;
}

QWidget *TheButtonConfigDialog::layOutHoldAction()
{
    m_hexData = new QLineEdit;
    m_bytesRemaining = new QLineEdit;
    m_bytesRemaining->setReadOnly(true);
    auto *const message = new QFormLayout;
    addField(*message, tr("Hex Data:"), m_hexData, "HexData");
    addField(*message, tr("Bytes Remaining:"), m_bytesRemaining, "BytesRemaining");

    auto *const group = new QGroupBox(tr("The Button Hold Action"));
    auto *const layout = new QVBoxLayout(group);
    layout->addLayout(layOutModes());
    layout->addWidget(new QLabel(tr("Send to following output ports:")));
    layout->addLayout(layOutOutputPorts());
    layout->addWidget(new QLabel(tr("Custom Message:")));
    layout->addLayout(message);
    return group;
}

QLayout *TheButtonConfigDialog::layOutModes()
{
    using enum BoxComButtonMode;
    struct Mode {
        BoxComButtonMode mode;
        const char *name;
        QString text;
    };
    const Mode modes[] = {
        {AllNotesOff,      "modeNotesOff",  tr("Send All Notes Off messages.")   },
        {SystemReset,      "modeResetSys",  tr("Send System Reset messages.")    },
        {ResetControllers, "modeResetCtrl", tr("Send Reset Controller messages.")},
        {CustomMessage,    "modeCustomMsg", tr("Send Custom MIDI messages.")     },
    };
    auto *const layout = new QVBoxLayout;
    m_modes = new QButtonGroup(this);
    for (const auto &[mode, name, text] : modes) {
        auto *const button = new QRadioButton(text);
        button->setObjectName(name);
        // The id is the number of the mode, so settings() can cast checkedId() straight back.
        m_modes->addButton(button, static_cast<int>(mode));
        layout->addWidget(button);
    }
    return layout;
}

QLayout *TheButtonConfigDialog::layOutOutputPorts()
{
    constexpr int portsPerRow = 4;
    auto *const layout = new QGridLayout;
    // The place in m_outputPorts is the port's number and also its bit in buttonMask. Port 5 lands
    // in row 1, column 1.
    for (int port = 0; port < firstVirtualPort; ++port) {
        auto *const box = new QCheckBox(defaultPortName(port));
        box->setObjectName(box->text().replace(' ', '_'));
        m_outputPorts.push_back(box);
        layout->addWidget(box, port / portsPerRow, port % portsPerRow);
    }
    return layout;
}

QWidget *TheButtonConfigDialog::layOutPresetChange()
{
    m_inputPort = new QComboBox;
    // Takes index 0, so the index of a port is its number plus one.
    m_inputPort->addItem(tr("Disabled"));
    for (int port = 0; port < firstVirtualPort; ++port)
        m_inputPort->addItem(defaultPortName(port));
    m_inputChannel = new NumberSpinBox<QSpinBox>;
    m_inputChannel->setRange(1, 16);

    auto *const group = new QGroupBox(tr("Program Change Port For Preset Change"));
    auto *const form = new QFormLayout(group);
    addField(*form, tr("Input Port:"), m_inputPort, "inputPort");
    addField(*form, tr("Channel:"), m_inputChannel, "inputChannel");
    return group;
}

QWidget *TheButtonConfigDialog::layOutGeneral()
{
    m_deviceName = new QLineEdit;
    m_deviceName->setValidator(&m_nameValidator);
    m_deviceName->setPlaceholderText(tr("Zentrix %1").arg(QString(m_device.serialNumber.text)));
    m_deviceName->setEnabled(m_device.capabilities & ISync::DeviceName);
    m_initialPreset = new QComboBox;
    // The order counts: the index is written as the lowest bit of flags0.
    m_initialPreset->addItems({tr("Load last stored preset"), tr("Load preset 1")});
    auto *const usbOverrides = new QPushButton(tr("Edit..."));
    // Push buttons in a dialog are auto-default, so Enter could press this one instead of OK.
    usbOverrides->setAutoDefault(false);
    usbOverrides->setEnabled(m_device.capabilities & ISync::UsbOverride);
    if (!usbOverrides->isEnabled())
        usbOverrides->setToolTip(tr("USB overrides are not supported in this Zentrix firmware's "
                                    "version, check for updates!"));
    connect(usbOverrides, &QPushButton::clicked, this, &TheButtonConfigDialog::editUsbOverrides);

    auto *const group = new QGroupBox(tr("General"));
    auto *const form = new QFormLayout(group);
    addField(*form, tr("Device Name:"), m_deviceName, "deviceName");
    addField(*form, tr("Initial Preset:"), m_initialPreset, "initialPreset");
    addField(*form, tr("USB Overrides:"), usbOverrides, "editUsbOverrides");
    return group;
}

// The wheel scrolls the groups, and must not change what comes under the mouse.
bool TheButtonConfigDialog::eventFilter(QObject *field, QEvent *event)
{
    if (event->type() != QEvent::Wheel)
        return QDialog::eventFilter(field, event);
    event->ignore(); // so it goes on to the groups
    // True keeps the wheel from the field itself; the ignored event then goes to its parent.
    return true;
}

void TheButtonConfigDialog::showSettings()
{
    const auto enableMessage = [this](bool isCustom) {
        m_hexData->setEnabled(isCustom);
        m_bytesRemaining->setEnabled(isCustom);
    };
    QAbstractButton *const custom =
        m_modes->button(static_cast<int>(BoxComButtonMode::CustomMessage));
    QAbstractButton *const mode = m_modes->button(static_cast<int>(m_device.buttonMode));
    // button() gives null for a mode number that has no radio button; the custom mode is checked
    // then, so that checkedId() is never -1.
    QAbstractButton &checked = *(mode ? mode : custom);
    checked.setChecked(true);
    checked.setFocus(); // else the first one would have it
    enableMessage(mode == custom);
    connect(custom, &QAbstractButton::toggled, this, enableMessage);

    for (int port = 0; port < firstVirtualPort; ++port)
        m_outputPorts[port]->setChecked(m_device.buttonMask >> port & 1);
    connect(m_hexData, &QLineEdit::textChanged, this, &TheButtonConfigDialog::showBytesRemaining);
    m_hexData->setText(m_device.customButtonMessage.toHex(' '));
    // Needed for an empty message: setText then changes nothing, and textChanged is not emitted.
    showBytesRemaining();

    const quint8 presetChange = m_device.presetChangePortAndChannel;
    if (!(presetChange & presetChangeOff)) {
        // 0x42 has port 4 and channel 2, shown as index 5 and channel 3. With the off bit set, the
        // form stays at "Disabled".
        m_inputPort->setCurrentIndex((presetChange >> 4) + 1);
        m_inputChannel->setValue((presetChange & 0x0F) + 1);
    }
    m_deviceName->setText(m_device.deviceName);
    m_initialPreset->setCurrentIndex(m_device.flags0 & startsWithPreset1);
}

// Reverses what showSettings does. USB A with channel 3 packs as (5 - 1) << 4 | (3 - 1) = 0x42;
// "Disabled" with channel 1 is -1 << 4 | 0, which the cast cuts to 0xF0. A wrong custom message
// would come out empty here, but done() doesn't let such a form be accepted.
DeviceState TheButtonConfigDialog::settings() const
{
    DeviceState device = m_device;
    device.buttonMode = static_cast<BoxComButtonMode>(m_modes->checkedId());
    device.buttonMask = 0;
    for (int port = 0; port < firstVirtualPort; ++port)
        device.buttonMask |= m_outputPorts[port]->isChecked() << port;
    device.customButtonMessage = parseHexBytes(m_hexData->text());
    // "Disabled" becomes port 15, and so sets the bit that turns it off.
    device.presetChangePortAndChannel =
        static_cast<quint8>((m_inputPort->currentIndex() - 1) << 4 | (m_inputChannel->value() - 1));
    // Replaces the lowest bit alone: 0x82 with index 1 becomes 0x83.
    device.flags0 = (m_device.flags0 & ~startsWithPreset1) | m_initialPreset->currentIndex();
    device.deviceName = m_deviceName->text();
    return device;
}

int TheButtonConfigDialog::bytesRemaining() const
{
    // Signed, so that a message that is too long gives a negative number.
    const int capacity = static_cast<int>(m_device.customButtonMessageCapacity);
    // The division drops an odd digit: nine digits count as four bytes. Ten digits against a
    // capacity of 4 give -1.
    return capacity - digitsOf(m_hexData->text()).size() / 2;
}

void TheButtonConfigDialog::showBytesRemaining()
{
    const int remaining = bytesRemaining();
    // messageProblem looks at the length first, so below 0 it returns that complaint. Its other
    // complaints appear only on OK, not during typing.
    m_bytesRemaining->setText(remaining < 0 ? messageProblem() : QString::number(remaining));
}

// What is wrong with the custom message; empty: nothing.
QString TheButtonConfigDialog::messageProblem() const
{
    if (bytesRemaining() < 0)
        return tr("The maximum length was exceeded!");
    const QByteArray digits = digitsOf(m_hexData->text());
    if (digits.size() % 2 != 0)
        return tr("There must be an even number of characters!");
    // The number of digits is even here, so a different size can only come from characters that
    // are not hex. No digits at all pass, as 0 equals 0.
    if (parseHexBytes(digits).size() != digits.size() / 2)
        return tr("Only hex characters are allowed!");
    return {};
}

void TheButtonConfigDialog::editUsbOverrides()
{
    constexpr quint32 defaultId = defaultUsbVendorId << 16 | defaultUsbProductId;
    // 0 stands for no override, and the dialog then starts from the default ids. Vendor 0x16D0 and
    // product 0x0C9C are packed as 0x16D00C9C.
    const quint32 id = m_device.usbIdOverride != 0 ? m_device.usbIdOverride : defaultId;
    UsbOverridesDialog dialog(id >> 16, id & 0xFFFF, this);
    if (dialog.exec() != Accepted)
        return;
    const quint32 chosenId = dialog.vendorId() << 16 | dialog.productId();
    if (chosenId != id) // The default one need not become an override.
        m_device.usbIdOverride = chosenId;
}

// accept() and reject() both end here. Only accepting is checked, whatever mode is chosen; without
// the call to QDialog::done the dialog stays open for a correction.
void TheButtonConfigDialog::done(int result)
{
    const QString problem = result == Accepted ? messageProblem() : QString();
    if (problem.isEmpty())
        QDialog::done(result);
    else
        QMessageBox::critical(this, tr("Error!"),
                              tr("Invalid data in custom message detected! %1").arg(problem));
}
