#include "app/unsaved_changes.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QStyle>

namespace {

// The row is the EditorAction.
constexpr UnsavedWork endangered[] = {
    {false, true },
    {true,  true },
    {false, true },
    {true,  false},
    {false, true },
    {true,  true },
    {false, true },
};
static_assert(std::size(endangered) == static_cast<int>(EditorAction::LoadDevicePreset) + 1);

} // namespace

UnsavedWork connectConfirmations(EditorAction action, bool isConnected, bool isDeviceModified,
                                 bool isWindowModified)
{
    const UnsavedWork &work = endangered[static_cast<int>(action)];
    return {work.onDevice && isConnected && isDeviceModified, work.inWindow && isWindowModified};
}

std::optional<UnsavedWork> askToSave(const UnsavedWork &work, int currentPreset, bool isFromDevice,
                                     QWidget *parent)
{
    QDialog dialog(parent);
    dialog.setObjectName("unsavedChangesDialog");
    dialog.setWindowTitle(QObject::tr("Unsaved Changes"));
    auto *const icon = new QLabel;
    const int iconSize = dialog.style()->pixelMetric(QStyle::PM_MessageBoxIconSize);
    icon->setPixmap(
        dialog.style()->standardIcon(QStyle::SP_MessageBoxQuestion).pixmap(iconSize, iconSize));
    auto *const file = new QCheckBox(QObject::tr("Save to &file"));
    file->setObjectName("saveToFile");
    file->setChecked(work.inWindow && !(work.onDevice && isFromDevice));
    auto *const device =
        new QCheckBox(QObject::tr("Store to device &preset %1").arg(currentPreset + 1));
    device->setObjectName("storeToDevice");
    device->setChecked(work.onDevice);

    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Save | QDialogButtonBox::Discard |
                                               QDialogButtonBox::Cancel);
    QPushButton *const save = buttons->button(QDialogButtonBox::Save);
    save->setDefault(true);
    for (const QCheckBox *const box : {file, device})
        QObject::connect(box, &QCheckBox::toggled, save, [save, file, device] {
            save->setEnabled(file->isChecked() || device->isChecked());
        });
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    QObject::connect(buttons->button(QDialogButtonBox::Discard), &QPushButton::clicked, &dialog,
                     [&dialog, file, device] {
                         file->setChecked(false);
                         device->setChecked(false);
                         dialog.accept();
                     });

    auto *const layout = new QGridLayout(&dialog);
    layout->addWidget(icon, 0, 0, 3, 1, Qt::AlignTop);
    layout->addWidget(new QLabel(QObject::tr("The preset has unsaved changes.")), 0, 1);
    layout->addWidget(file, 1, 1);
    layout->addWidget(device, 2, 1);
    layout->addWidget(buttons, 3, 0, 1, 2);
    layout->setColumnStretch(1, 1);
    // With one thing to save, the buttons say enough.
    file->setVisible(work.inWindow && work.onDevice);
    device->setVisible(work.onDevice);

    if (dialog.exec() != QDialog::Accepted)
        return {};
    return UnsavedWork{device->isChecked(), file->isChecked()};
}
