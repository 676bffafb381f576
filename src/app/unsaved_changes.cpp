/*
 * Asks in a modal dialog what to do with unsaved work, which may be in the window, on the device
 * or both. askToSave() sets two check boxes from the proposal, and the buttons follow them: Save
 * needs a checked box, while Discard clears both and accepts. Accepting therefore gives an answer,
 * possibly with nothing to save, and Cancel gives none.
 */
#include "app/unsaved_changes.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QStyle>

namespace {

// Save takes what is checked, Discard nothing.
class SaveQuestion final : public QDialog
{
public:
    // The preset number counts from 0 and the label from 1, so 0 reads "preset 1".
    SaveQuestion(int currentPreset, QWidget *parent)
        : QDialog(parent), file(QObject::tr("Save to &file")),
          device(QObject::tr("Store to device &preset %1").arg(currentPreset + 1))
    {
        setObjectName("unsavedChangesDialog");
        setWindowTitle(QObject::tr("Unsaved Changes"));
        file.setObjectName("saveToFile");
        device.setObjectName("storeToDevice");
        const int iconSize = style()->pixelMetric(QStyle::PM_MessageBoxIconSize);
        auto *const icon = new QLabel;
        icon->setPixmap(
            style()->standardIcon(QStyle::SP_MessageBoxQuestion).pixmap(iconSize, iconSize));

        auto *const layout = new QGridLayout(this);
        layout->addWidget(icon, 0, 0, 3, 1, Qt::AlignTop);
        layout->addWidget(new QLabel(QObject::tr("The preset has unsaved changes.")), 0, 1);
        layout->addWidget(&file, 1, 1);
        layout->addWidget(&device, 2, 1);
        layout->addWidget(createButtons(), 3, 0, 1, 2);
        layout->setColumnStretch(1, 1);
    }

    // The layout makes these members children of the dialog. They are destroyed before the QDialog
    // base and leave their parent then, so the base doesn't delete them a second time.
    QCheckBox file, device;

private:
    QWidget *createButtons()
    {
        auto *const buttons = new QDialogButtonBox(
            QDialogButtonBox::Save | QDialogButtonBox::Discard | QDialogButtonBox::Cancel, this);
        QPushButton *const save = buttons->button(QDialogButtonBox::Save);
        QPushButton *const discard = buttons->button(QDialogButtonBox::Discard);
        const auto followBoxes = [this, save, discard] {
            const bool isAnyChecked = file.isChecked() || device.isChecked();
            save->setEnabled(isAnyChecked);
            (isAnyChecked ? save : discard)->setDefault(true);
        };
        // The toggled signal comes only with a change, so the starting state, with nothing
        // checked, needs this call: Save is off and Discard is the default.
        followBoxes();
        for (const QCheckBox *const box : {&file, &device})
            connect(box, &QCheckBox::toggled, this, followBoxes);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        discard->setText(QObject::tr("&Discard"));
        // A button with the destructive role triggers neither accepted nor rejected of the box, so
        // it needs its own connection.
        connect(discard, &QPushButton::clicked, this, [this] {
            file.setChecked(false);
            device.setChecked(false);
            accept();
        });
        return buttons;
    }
};

} // namespace

std::optional<UnsavedWork> askToSave(const UnsavedWork &work, const UnsavedWork &proposal,
                                     int currentPreset, QWidget *parent)
{
    SaveQuestion question(currentPreset, parent);
    // With one thing to save, the buttons say enough.
    question.file.setVisible(work.inWindow && work.onDevice);
    question.device.setVisible(work.onDevice);
    // Checking a box here emits toggled, which enables Save and makes it the default before the
    // dialog shows.
    question.file.setChecked(proposal.inWindow);
    question.device.setChecked(proposal.onDevice);
    if (question.exec() != QDialog::Accepted)
        return {};
    // A hidden box counts too: it returns what the proposal set, unless Discard cleared it.
    return UnsavedWork{question.device.isChecked(), question.file.isChecked()};
}
