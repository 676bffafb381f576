#include "base/i_async_task.h"

IAsyncTask::IAsyncTask(QObject *parent) : QObject(parent) { setAutoDelete(false); }

void IAsyncTask::run()
{
    exec();
    // Whoever receives the signal may delete the task: nothing may follow this.
    QMetaObject::invokeMethod(
        this, [this] { emit finished(this); }, Qt::QueuedConnection);
}
