/*
 * Moves a ZentrixDump between the device and a file. Export reads the device and saves the dump;
 * import takes two steps, readDeviceDataFile and then importDeviceData, so that a bad file is
 * found before anything is written. Both transfers keep a TransferProgress alive, which follows
 * the signals of ZentrixSync. Failures come back as text for the caller to show.
 */
#include "views/device/device_data_transfer.h"

#include "core/read_file.h"
#include "device/device_data_file.h"
#include "device/zentrix_sync.h"
#include "views/dialogs/progress_dialog.h"

#include <QBuffer>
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
        // Otherwise QProgressDialog would reset itself, and by default hide, whenever the value
        // reaches the maximum.
        setAutoReset(false);
        connect(&sync, &ZentrixSync::maximumChanged, this, &QProgressDialog::setMaximum);
        connect(&sync, &ZentrixSync::progressChanged, this, &QProgressDialog::setValue);
        showAtOnce();
    }
};

} // namespace

Result<> exportDeviceData(ZentrixSync &sync, const QString &path, QWidget *parent)
{
    const TransferProgress progress(sync, QObject::tr("Reading device memory..."), parent);
    const ZentrixDump dump = sync.exportDump();
    if (!saveDeviceData(path, dump))
        return failed(
            QObject::tr("Failed exporting device data to %1!").arg(QDir::toNativeSeparators(path)));
    // The file is complete by now except for these presets, so the failure below does not mean
    // that the export is missing.
    if (dump.damagedPresets.empty())
        return {};
    QStringList presets;
    for (const int slot : dump.damagedPresets)
        presets << QString::number(slot + 1);
    return failed(QObject::tr("The device data was exported without these presets, which are "
                              "damaged: %1")
                      .arg(presets.join(", ")));
}

Result<ZentrixDump> readDeviceDataFile(const QString &path)
{
    QByteArray bytes = readChosenFile(path).value_or("");
    // The buffer only points to the bytes, so they are declared first and outlive it.
    QBuffer file(&bytes);
    const ZentrixDump dump = file.open(QIODevice::ReadOnly) ? readDeviceData(file) : ZentrixDump();
    if (dump.valid)
        return dump;
    return failed(
        QObject::tr("Failed reading device data from %1!").arg(QDir::toNativeSeparators(path)));
}

bool askToReplaceDeviceData(QWidget *parent)
{
    // No is the default button, so a careless Return replaces nothing; closing the box counts as
    // No too.
    return QMessageBox::question(parent, QObject::tr("Import Device Data"),
                                 QObject::tr("All presets and settings of the connected Zentrix "
                                             "will be replaced. Do you want to continue?"),
                                 QMessageBox::Yes | QMessageBox::No,
                                 QMessageBox::No) == QMessageBox::Yes;
}

Result<> importDeviceData(ZentrixSync &sync, const ZentrixDump &dump, QWidget *parent)
{
    const TransferProgress progress(sync, QObject::tr("Writing device memory..."), parent);
    std::set<int> failedPresets, failedMicrotunings;
    const int failures = sync.importDump(failedPresets, failedMicrotunings, dump);
    if (failures == 0)
        return {};
    // The mask is shown in base 16 without a prefix: 18 reads "12".
    return failed(
        QObject::tr("Some device data couldn't be imported, error mask: %1").arg(failures, 0, 16));
}
