/*
 * Checks how an AsyncTaskManager orders, drops, deletes and repeats tasks, and that the receiver
 * of a task's signal may delete it. The tasks block in exec until their semaphore is released, so
 * a test decides when they end. The lambdas count or log the finished signals, which arrive
 * through the event loop of the test's thread.
 */
#include "base/async_task_manager.h"

#include <QSemaphore>
#include <QTest>

#include <atomic>

namespace {

std::atomic_int tasksInExec = 0, mostInExec = 0;

// Ends when the test lets it.
class WaitingTask : public IAsyncTask
{
public:
    QSemaphore go;

protected:
    void exec() override
    {
        mostInExec = std::max<int>(mostInExec, ++tasksInExec);
        // A task that is never released gives its thread back after 5 s.
        go.tryAcquire(1, 5000);
        --tasksInExec;
    }
};

} // namespace

class AsyncTaskManagerTest : public QObject
{
    Q_OBJECT

private slots:
    // Must run first: mostInExec is never reset, and waitsForNobodyElse() has two tasks in exec at
    // once.
    void runsOneTaskAfterTheOther();
    void clearDropsWhatHasNotStarted();
    void waitsForNobodyElse();
    void runsATaskAgain();
    void letsReceiverDeleteTask();
};

void AsyncTaskManagerTest::runsOneTaskAfterTheOther()
{
    AsyncTaskManager manager;
    QStringList log;
    for (const char *name : {"first", "second", "third"}) {
        auto *task = new WaitingTask;
        task->go.release();
        connect(task, &IAsyncTask::finished, this, [&log, name] { log << name; });
        manager.enqueue(task);
    }
    manager.waitForIdle();
    QCOMPARE(mostInExec, 1);
    QCOMPARE(log, QStringList({"first", "second", "third"}));
}

void AsyncTaskManagerTest::clearDropsWhatHasNotStarted()
{
    // Declared before `kept`, whose destroyed signal still writes to `deleted` when the function
    // ends.
    int finished = 0, deleted = 0;
    WaitingTask kept; // belongs to the test
    kept.setDeleteWhenFinished(false);
    {
        AsyncTaskManager manager;
        auto *running = new WaitingTask, *waiting = new WaitingTask;
        for (WaitingTask *task : {running, waiting, &kept}) {
            connect(task, &IAsyncTask::finished, this, [&finished] { ++finished; });
            connect(task, &QObject::destroyed, this, [&deleted] { ++deleted; });
            manager.enqueue(task);
        }
        running->go.release();
    } // clears without waiting for the queue
    // Objects given to deleteLater() wait for an event loop, so their deletion is forced here.
    // `running` and `waiting` count, `kept` still lives: 2.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    QCOMPARE(finished, 1);
    QCOMPARE(deleted, 2);
}

void AsyncTaskManagerTest::waitsForNobodyElse()
{
    // If both managers shared this one thread, `task` would wait up to 5 s behind `silent`, and
    // the 3 s below would run out.
    QThreadPool::globalInstance()->setMaxThreadCount(1); // as on a small computer
    AsyncTaskManager hanging, manager;
    auto *const silent = new WaitingTask, *const task = new WaitingTask;
    bool isFinished = false;
    connect(task, &IAsyncTask::finished, this, [&isFinished] { isFinished = true; });
    hanging.enqueue(silent);
    manager.enqueue(task);
    task->go.release();
    QTRY_VERIFY_WITH_TIMEOUT(isFinished, 3000);
    silent->go.release();
}

void AsyncTaskManagerTest::runsATaskAgain()
{
    AsyncTaskManager manager;
    WaitingTask task;
    task.setDeleteWhenFinished(false);
    // One permit for each run; a second run without one would wait for the time limit.
    task.go.release(2);
    int finished = 0;
    connect(&task, &IAsyncTask::finished, this, [&finished] { ++finished; });
    for (int run = 1; run <= 2; ++run) {
        manager.enqueue(&task);
        manager.clear(true);
        QCOMPARE(finished, run);
    }
}

void AsyncTaskManagerTest::letsReceiverDeleteTask()
{
    int left = 100;
    for (int i = left; i > 0; --i) {
        auto *task = new WaitingTask;
        task->go.release();
        connect(task, &IAsyncTask::finished, this, [this, &left](IAsyncTask *done) {
            QCOMPARE(QThread::currentThread(), thread());
            delete done;
            --left;
        });
        // No manager is involved, and the task's constructor turned auto-deletion off, so the
        // receiver is the one who deletes it.
        QThreadPool::globalInstance()->start(task);
    }
    QTRY_COMPARE(left, 0);
}

QTEST_GUILESS_MAIN(AsyncTaskManagerTest)
#include "async_task_manager_test.moc"
