/*
 * Lets the user edit a USB vendor and product id as hexadecimal text, and returns them as numbers.
 * The validator refuses wrong characters as they are typed but lets a text be incomplete for a
 * while. Each edit in either field decides anew whether OK is enabled, which takes two complete
 * ids. The dialog stores nothing: the caller reads vendorId() and productId() after it was
 * accepted.
 */
#include "views/device/usb_overrides_dialog.h"

#include "base/status_label.h"
#include "base/zoom.h"
#include "device/device_state.h"

#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>

namespace {

// Pads to four digits, as the validator takes no fewer for complete: 0xA1 becomes "0x00a1".
QString hexText(int id) { return "0x" + QString::number(id, 16).rightJustified(4, '0'); }

QString explanation()
{
    const QString text = UsbOverridesDialog::tr(
        "USB Vendor and Product IDs uniquely identify a class of product in USB world. Together "
        "with the unique Serial number, the fields identify a unique unit.\n\n"
        "Windows OS is known to have a bug where it assigns a USB MIDI device's name from its "
        "cache based only on the Vendor ID and Product ID pair, without paying attention to the "
        "Serial number, therefore, Windows OS users who own more than one Zentrix might want to "
        "override the Vendor ID and Product ID so each unit has different values, in order to get "
        "the OS to properly assign the correct USB MIDI names for each Zentrix.\n\n"
        "Other OSes do not exhibit the issue.\n\n"
        "The IDs are hexadecimal numbers, it's suggested to change only the Product ID, for "
        "example, use the Zentrix's original Product ID %2 for one Zentrix, %3 for the next, %4 "
        "for the third, etc...\n\n"
        "Default Zentrix's Vendor ID: %1\n"
        "Default Zentrix's Product ID: %2\n\n"
        "For changes to take place, turn the Zentrix off and back on again.");
    // One call fills in all places at once, and %2 is replaced wherever it occurs. With 0x0c9c as
    // the default, the next ids are 0x0c9d and 0x0c9e.
    return text.arg(hexText(defaultUsbVendorId), hexText(defaultUsbProductId),
                    hexText(defaultUsbProductId + 1), hexText(defaultUsbProductId + 2));
}

} // namespace

QValidator::State HexValidator::validate(QString &text, int &) const
{
    // Changes the field's own text, so spaces around a pasted id disappear.
    text = text.trimmed();
    // Has to come before the conversion, which fails for both of these and would make them
    // invalid.
    if (text.isEmpty() || text == "0x")
        return Intermediate;
    const bool hasPrefix = text.startsWith("0x");
    const int wholeLength = hasPrefix ? 6 : 4;
    const int longest = hasPrefix ? 6 : 5; // "016d0" is on its way to "0x16d0"
    bool isNumber = false;
    // Base 16 takes the "0x" prefix too. The conversion fails above 0xFFFF, so "1ffff" is refused
    // although five characters are allowed.
    text.toUShort(&isNumber, 16);
    // The sign needs its own check, because toUShort accepts a leading plus.
    if (!isNumber || text.startsWith('+') || text.size() > longest)
        return Invalid;
    return text.size() == wholeLength ? Acceptable : Intermediate;
}

UsbOverridesDialog::UsbOverridesDialog(quint16 vendorId, quint16 productId, QWidget *parent)
    : QDialog(parent), m_vendorId(new QLineEdit(hexText(vendorId))),
      m_productId(new QLineEdit(hexText(productId)))
{
    setObjectName("UsbOverrides");
    setWindowTitle(tr("USB Overrides"));
    resize(QSize(651, 425) * dialogScale(this));

    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QPushButton *const ok = buttons->button(QDialogButtonBox::Ok);
    ok->setObjectName("ok");
    connect(buttons, &QDialogButtonBox::accepted, this, &UsbOverridesDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &UsbOverridesDialog::reject);

    m_vendorId->setObjectName("vid");
    m_productId->setObjectName("pid");
    for (QLineEdit *const field : {m_vendorId, m_productId}) {
        field->setValidator(&m_validator);
        // textEdited comes from the user's edits and not from setText. OK starts enabled, which
        // fits, as hexText gives both fields complete texts.
        connect(field, &QLineEdit::textEdited, ok, [this, ok] {
            ok->setEnabled(m_vendorId->hasAcceptableInput() && m_productId->hasAcceptableInput());
        });
    }
    auto *const fields = new QFormLayout;
    fields->addRow(tr("USB Vendor ID:"), m_vendorId);
    fields->addRow(tr("USB Product ID:"), m_productId);
    auto *const text = new StatusLabel;
    text->setTextFormat(Qt::PlainText);
    text->setWordWrap(true);
    text->resize(size()); // its height depends on the width
    text->setText(explanation());

    const int gap = fontMetrics().height() / 2;
    // The line edits were made without a parent; they get the dialog as theirs once their layout
    // is added to this one.
    auto *const layout = new QVBoxLayout(this);
    layout->addLayout(fields);
    layout->addSpacing(gap);
    layout->addWidget(text);
    layout->addSpacing(gap);
    layout->addStretch();
    layout->addWidget(buttons);
}

// Reads the id with or without prefix, in either case: "0C9D" and "0x0c9d" are the same. A text
// that is no number gives 0.
quint16 UsbOverridesDialog::vendorId() const { return m_vendorId->text().toUShort(nullptr, 16); }
quint16 UsbOverridesDialog::productId() const { return m_productId->text().toUShort(nullptr, 16); }
