/*
 * Hands tasks to a one-thread pool singly: the next follows only when `finished` of the last has
 * arrived. Until then tasks stay in m_waiting, where they can still be dropped.
 */
#include "base/async_task_manager.h"

#include <QCoreApplication>

AsyncTaskManager::AsyncTaskManager(QObject *parent) : QObject(parent)
{
    m_worker.setMaxThreadCount(1);
}

AsyncTaskManager::~AsyncTaskManager() { clear(false); }

void AsyncTaskManager::enqueue(IAsyncTask *task)
{
    m_waiting.push_back(task);
    if (!m_running)
        startNext();
}

void AsyncTaskManager::waitForIdle()
{
    // m_running is null between two tasks only within onTaskFinished(), so this loop also outlasts
    // the queue.
    while (m_running)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

void AsyncTaskManager::clear(bool wait)
{
    if (!wait)
        dropWaiting();
    waitForIdle();
}

void AsyncTaskManager::onTaskFinished(IAsyncTask *task)
{
    // A task that is kept may be enqueued again; a second connection would then report its end
    // twice.
    disconnect(task, &IAsyncTask::finished, this, &AsyncTaskManager::onTaskFinished);
    if (task->isDeletedWhenFinished())
        task->deleteLater(); // its signal is still being delivered
    m_running = nullptr;
    startNext();
}

void AsyncTaskManager::startNext()
{
    if (m_waiting.empty())
        return;
    m_running = m_waiting.front();
    m_waiting.pop_front();
    connect(m_running, &IAsyncTask::finished, this, &AsyncTaskManager::onTaskFinished);
    m_worker.start(m_running);
}

void AsyncTaskManager::dropWaiting()
{
    for (IAsyncTask *task : std::exchange(m_waiting, {})) {
        if (task->isDeletedWhenFinished())
            delete task;
    }
}
