// Tells the thread sanitizer where Qt hands memory from one thread to another. Qt's libraries are
// built without the sanitizer, which therefore sees neither their locks nor their atomic counters.
//
// Each hand-over orders what Qt orders and no more: whatever is ordered here can hide a race.

#include <QCoreApplication>
#include <QFutureInterface>
#include <QMutex>
#include <QThreadPool>

#include <sanitizer/tsan_interface.h>

// The linker sends our calls of `symbol` to the function `name`, and `qt::name` is Qt's own. A
// method takes its object first. CMakeLists.txt finds the symbols in this file.
#define WRAP(symbol, Result, name, ...)                                                            \
    namespace qt {                                                                                 \
    Result name(__VA_ARGS__) asm("__real_" #symbol);                                               \
    }                                                                                              \
    Result name(__VA_ARGS__) asm("__wrap_" #symbol);                                               \
    Result name(__VA_ARGS__)

namespace {

using Slot = QtPrivate::QSlotObjectBase;

char endedTasks; // only its address counts

// A call that comes after everything its thread did before posting it.
class PostedCall : public Slot
{
public:
    explicit PostedCall(Slot *call) : Slot(&dispatch), m_call(call) { __tsan_release(this); }

private:
    static void dispatch(int operation, Slot *base, QObject *receiver, void **arguments, bool *)
    {
        __tsan_acquire(base);
        auto *const self = static_cast<PostedCall *>(base);
        if (operation == Call) {
            self->m_call->call(receiver, arguments);
            __tsan_release(base); // the posting thread may be the last to let go of it
        } else if (operation == Destroy) {
            self->m_call->destroyIfLastRef();
            delete self;
        }
    }

    Slot *const m_call;
};

// A task that comes after its start, and before the end of a wait for its pool.
class PoolTask : public QRunnable
{
public:
    PoolTask(QThreadPool *pool, QRunnable *task) : m_pool(pool), m_task(task)
    {
        __tsan_release(this);
    }

    void run() override
    {
        __tsan_acquire(this);
        if (m_pool->maxThreadCount() == 1) // its tasks take turns, also on a new thread
            __tsan_acquire(m_pool);
        const bool ownsTask = m_task->autoDelete();
        m_task->run();
        if (ownsTask)
            delete m_task;
        __tsan_release(m_pool);
        __tsan_release(&endedTasks);
    }

private:
    QThreadPool *const m_pool;
    QRunnable *const m_task;
};

// The application object waits for the global pool, and static objects are destroyed after that.
void followEndOfApplication()
{
    QObject::connect(qApp, &QObject::destroyed, [] { __tsan_acquire(&endedTasks); });
}

} // namespace

Q_COREAPP_STARTUP_FUNCTION(followEndOfApplication)

WRAP(
    _ZN11QMetaObject16invokeMethodImplEP7QObjectPN9QtPrivate15QSlotObjectBaseEN2Qt14ConnectionTypeEPv,
    bool, invokeMethod, QObject *receiver, Slot *call, Qt::ConnectionType type, void *result)
{
    return qt::invokeMethod(receiver, new PostedCall(call), type, result);
}

WRAP(_ZN11QThreadPool5startEP9QRunnablei, void, startTask, QThreadPool *pool, QRunnable *task,
     int priority)
{
    qt::startTask(pool, new PoolTask(pool, task), priority);
}

WRAP(_ZN11QThreadPool5startESt8functionIFvvEEi, void, startFunction, QThreadPool *pool,
     std::function<void()> function, int priority)
{
    startTask(pool, QRunnable::create(std::move(function)), priority);
}

WRAP(_ZN11QThreadPool11waitForDoneEi, bool, waitForDone, QThreadPool *pool, int milliseconds)
{
    const bool isDone = qt::waitForDone(pool, milliseconds);
    if (isDone)
        __tsan_acquire(pool);
    return isDone;
}

WRAP(_ZN11QThreadPoolD1Ev, void, destroyPool, QThreadPool *pool)
{
    qt::destroyPool(pool);
    __tsan_acquire(pool);
}

WRAP(_ZN6QMutex4lockEv, void, lock, QMutex *mutex)
{
    qt::lock(mutex);
    __tsan_acquire(mutex);
}

WRAP(_ZN6QMutex6unlockEv, void, unlock, QMutex *mutex)
{
    __tsan_release(mutex);
    qt::unlock(mutex);
}

// Whoever lets go of a future last deletes its results.
WRAP(_ZNK20QFutureInterfaceBase6derefTEv, bool, dropResults, const QFutureInterfaceBase *future)
{
    QMutex *const identity = future->mutex();
    __tsan_release(identity);
    const bool isStillUsed = qt::dropResults(future);
    if (!isStillUsed)
        __tsan_acquire(identity);
    return isStillUsed;
}

// Made of their inline parts, these assignments show what they write and whose bytes they let go.
WRAP(_ZN7QStringaSERKS_, QString &, assignText, QString &target, const QString &source)
{
    return target = QString(source);
}

WRAP(_ZN10QByteArrayaSERKS_, QByteArray &, assignBytes, QByteArray &target,
     const QByteArray &source)
{
    return target = QByteArray(source);
}
