/*
 * Lists the tuning slots of the connected device and shows the chosen one as Scala text. showSlot
 * is the one place that refreshes the text and the buttons; a new selection, a status change of
 * the link and a finished import all lead to it. Import goes from file to parser to device, and
 * touches the list only when the device has taken the tuning. Export writes the text of the tuning
 * as it was before the file dialog opened.
 */
#include "views/device/microtunings_dialog.h"

#include "base/message_boxes.h"
#include "base/zoom.h"
#include "core/read_file.h"
#include "device/zentrix_sync.h"
#include "model/files/microtuning_text.h"
#include "views/dialogs/export_file.h"

#include <QComboBox>
#include <QDir>
#include <QFileDialog>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTextStream>
#include <QVBoxLayout>

MicrotuningsDialog::MicrotuningsDialog(ZentrixSync &sync, QWidget *parent)
    : QDialog(parent, Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint),
      m_sync(sync), m_slot(new QComboBox), m_contents(new QPlainTextEdit),
      m_import(new QPushButton(tr("&Import"))), m_export(new QPushButton(tr("&Export")))
{
    // Comes first because the widgets have no parent until the layout takes them.
    layOut();
    const int count = static_cast<int>(sync.device().microtunings.size());
    for (int slot = 0; slot < count; ++slot)
        m_slot->addItem(slotText(slot));
    // Connected after the slots are added, as the first item already changes the current index.
    // The call at the end then fills the text once.
    connect(m_slot, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &MicrotuningsDialog::showSlot);
    connect(&sync, &ZentrixSync::statusChanged, this, &MicrotuningsDialog::showSlot);
    connect(m_import, &QPushButton::clicked, this, &MicrotuningsDialog::importScala);
    connect(m_export, &QPushButton::clicked, this, &MicrotuningsDialog::exportScala);
    showSlot();
}

void MicrotuningsDialog::layOut()
{
    setWindowTitle(tr("Microtunings"));
    resize(QSize(723, 465) * dialogScale(this));
    m_slot->setObjectName("slot");
    // With Ignored the width hint does not count, so a long description cannot widen the dialog.
    m_slot->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // long as descriptions may be
    m_contents->setObjectName("contents");
    m_contents->setReadOnly(true);
    m_contents->setLineWrapMode(QPlainTextEdit::NoWrap);
    m_import->setObjectName("btnImport");
    m_export->setObjectName("btnExport");
    auto *const close = new QPushButton(tr("&Close"));
    close->setObjectName("btnClose");
    close->setDefault(true);
    connect(close, &QPushButton::pressed, this, &MicrotuningsDialog::accept);

    auto *const label = new QLabel(tr("&Slot:"));
    label->setBuddy(m_slot);
    auto *const slotRow = new QHBoxLayout;
    slotRow->addWidget(label);
    slotRow->addWidget(m_slot, 1);
    auto *const buttons = new QHBoxLayout;
    buttons->addStretch();
    for (QPushButton *const button : {m_import, m_export, close})
        buttons->addWidget(button);
    auto *const layout = new QVBoxLayout(this);
    layout->addLayout(slotRow);
    layout->addWidget(m_contents);
    layout->addLayout(buttons);
}

// The slot must exist in the device, as the pointer is not checked. Slot 1 holding "Octave" gives
// "2: Octave".
QString MicrotuningsDialog::slotText(int slot) const
{
    const Microtuning &tuning = *m_sync.device().microtuning(slot);
    // The description goes in last, so a "%1" inside it stays as it is.
    return tr("%1: %2").arg(slot + 1).arg(tuning.isEmpty() ? tr("None") : tuning.description);
}

void MicrotuningsDialog::showSlot()
{
    // Null when the device has no such tuning, for instance after the link is lost. The text is
    // then emptied and both buttons are disabled, which keeps exportScala from starting without a
    // tuning.
    const Microtuning *const tuning = m_sync.device().microtuning(m_slot->currentIndex());
    m_contents->setPlainText(tuning ? scalaText(*tuning) : QString());
    m_import->setEnabled(tuning);
    m_export->setEnabled(tuning);
}

void MicrotuningsDialog::importScala()
{
    const QString path =
        QFileDialog::getOpenFileName(this, tr("Import"), {}, tr("Scala files (*.scl)"));
    if (path.isEmpty())
        return;
    const Result<QByteArray> file = readChosenFile(path);
    if (!file) {
        showError(this, file.error());
        return;
    }
    const std::optional<Microtuning> tuning = readScala(*file);
    if (!tuning) {
        showError(this, tr("Failed parsing contents of %1!").arg(QDir::toNativeSeparators(path)));
        return;
    }
    const int slot = m_slot->currentIndex();
    // The link may have gone while the file dialog was open; then this fails, and the list stays
    // as it was.
    if (m_sync.writeMicrotuning(slot, *tuning)) {
        m_slot->setItemText(slot, slotText(slot));
        // A new item text does not change the index, so nothing else would refresh the contents.
        showSlot();
    } else if (m_sync.isConnected()) { // A lost link has a message of its own.
        showError(this, tr("Failed uploading to Zentrix!"));
    }
}

void MicrotuningsDialog::exportScala()
{
    // The device may be gone when the user has found a name.
    const QString text = scalaText(*m_sync.device().microtuning(m_slot->currentIndex()));
    exportFile(this, tr("Export As"), tr("Scala files (*.scl)"), "scl", [&text](QTextStream &file) {
        // Without this the stream would use the codec of the locale, and the file would depend on
        // the computer.
        file.setCodec("UTF-8");
        file << text;
    });
}
