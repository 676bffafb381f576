#include "services/firmware_progress.h"

#include <QCoreApplication>

FirmwareProgress::FirmwareProgress(const QString &text, QWidget &window, const QString &cancelText)
    : BProgressDialog(text, cancelText, 0, 100, &window, withoutCloseButton)
{
    setWindowTitle(tr("Firmware Upgrade..."));
    setWindowModality(Qt::ApplicationModal);
    setAutoClose(false);
    setAutoReset(false);
    showAtOnce();
}

void FirmwareProgress::showStatus(const QString &text)
{
    setLabelText(text);
    QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
}
