#include "app/unsaved_changes.h"

#include <QMessageBox>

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

SaveAnswer askToSave(QWidget *parent)
{
    QMessageBox box(QMessageBox::Question, QObject::tr("Unsaved Changes"),
                    QObject::tr("The preset has unsaved changes."),
                    QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel, parent);
    box.setObjectName("unsavedChangesDialog");
    box.setDefaultButton(QMessageBox::Save);
    switch (box.exec()) {
    case QMessageBox::Save:
        return SaveAnswer::Save;
    case QMessageBox::Discard:
        return SaveAnswer::Discard;
    default:
        return SaveAnswer::Cancel;
    }
}
