/*
 * Copies the data of the connected Zentrix to a file and back. Both ways begin with a path from
 * the user, and an empty one ends the command. The transfer then runs under a dialog that follows
 * the signals of m_sync. The import reads and checks its file before it asks about unsaved work,
 * so an unreadable file costs the user no decision.
 */
#include "app/file_names.h"
#include "app/main_window.h"
#include "device/device_data_file.h"
#include "views/dialogs/progress_dialog.h"

#include <QDir>
#include <QMessageBox>

namespace {

// Shows how far a transfer is. The window handles no events meanwhile: the dialog must be on the
// screen before it begins.
class TransferProgress final : public SizedProgressDialog
{
public:
    TransferProgress(const ZentrixSync &sync, const QString &text, QWidget *parent)
        : SizedProgressDialog(text, {}, 0, 0, parent)
    {
        // By default, the dialog would reset and hide itself once the value reaches the maximum,
        // even if the transfer then went on with a new maximum.
        setAutoReset(false);
        connect(&sync, &ZentrixSync::maximumChanged, this, &QProgressDialog::setMaximum);
        connect(&sync, &ZentrixSync::progressChanged, this, &QProgressDialog::setValue);
        showAtOnce();
    }
};

} // namespace

void MainWindow::exportDeviceData()
{
    const QString path = askDeviceDataToSave(this);
    if (path.isEmpty())
        return;
    // The dialog lives only inside the lambda, so it is gone before the file is written or a
    // failure is reported.
    const ZentrixDump dump = [this] {
        const TransferProgress progress(m_sync, tr("Reading device memory..."), this);
        return m_sync.exportDump();
    }();
    if (!saveDeviceData(path, dump))
        report(
            failed(tr("Failed exporting device data to %1!").arg(QDir::toNativeSeparators(path))));
}

void MainWindow::importDeviceData()
{
    const QString path = askDeviceDataToOpen(this);
    if (path.isEmpty())
        return;
    QFile file(path);
    const ZentrixDump dump = file.open(QIODevice::ReadOnly) ? readDeviceData(file) : ZentrixDump();
    if (!dump.valid)
        return showError(
            tr("Failed reading device data from %1!").arg(QDir::toNativeSeparators(path)));
    // Unsaved work is settled first. No is the default button, so Enter alone replaces nothing.
    if (!confirmUnsavedChanges(EditorAction::LoadDevicePreset) ||
        QMessageBox::question(this, tr("Import Device Data"),
                              tr("All presets and settings of the connected Zentrix will be "
                                 "replaced. Do you want to continue?"),
                              QMessageBox::Yes | QMessageBox::No,
                              QMessageBox::No) != QMessageBox::Yes)
        return;

    std::set<int> failedPresets, failedMicrotunings;
    const int failures = [&] {
        const TransferProgress progress(m_sync, tr("Writing device memory..."), this);
        return m_sync.importDump(failedPresets, failedMicrotunings, dump);
    }();
    if (!m_sync.isConnected())
        return;
    // The import may have replaced the preset that the window shows, even if parts of it failed.
    report(m_bench.reloadActiveSlot());
    // The mask is shown in base 16: 18, with bits 1 and 4 set, appears as 12.
    if (failures != 0)
        QMessageBox::warning(
            this, tr("Import Device Data"),
            tr("Some device data couldn't be imported, error mask: %1").arg(failures, 0, 16));
}
