/*
 * Keeps the event loop turning until the task that it serves completes the download.
 */
#include "sharing/preset_download.h"

#include <QCoreApplication>

void PresetDownload::wait() const
{
    while (!isComplete)
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents |
                                        QEventLoop::WaitForMoreEvents);
}
