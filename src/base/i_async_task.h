#pragma once

#include <QObject>
#include <QRunnable>

// A background job. It belongs to the thread that made it; only exec runs on another one.
class IAsyncTask : public QObject, public QRunnable
{
    Q_OBJECT

public:
    explicit IAsyncTask(QObject *parent = nullptr);

    // Whether an AsyncTaskManager deletes the task when it is done with it; true at first.
    void setDeleteWhenFinished(bool enabled) { m_deleteWhenFinished = enabled; }
    bool isDeletedWhenFinished() const { return m_deleteWhenFinished; }

    void run() final;

signals:
    // Sent on the task's own thread, when the worker has let go of the task.
    void finished(IAsyncTask *task);

protected:
    virtual void exec() = 0;

private:
    bool m_deleteWhenFinished = true;
};
