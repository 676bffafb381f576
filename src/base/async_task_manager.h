#pragma once

#include "base/i_async_task.h"

#include <QThreadPool>

#include <deque>

// Runs its tasks on a thread of its own, one at a time and in order. On the global thread pool, a
// few requests that nobody answers would hold up all others.
class AsyncTaskManager : public QObject
{
    Q_OBJECT

public:
    explicit AsyncTaskManager(QObject *parent = nullptr);
    ~AsyncTaskManager() override;

    // Connect to the task's `finished` first: such receivers are called before the task is deleted.
    void enqueue(IAsyncTask *task);
    // Handles events until every task is done.
    void waitForIdle();
    // Waits for all tasks, or drops those that have not started and waits for the running one.
    void clear(bool wait);
    // Drops the tasks that have not started, and waits for nothing.
    void dropWaiting();

private:
    void onTaskFinished(IAsyncTask *task);
    void startNext();

    QThreadPool m_worker;
    std::deque<IAsyncTask *> m_waiting;
    IAsyncTask *m_running = nullptr;
};
