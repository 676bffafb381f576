#pragma once

#include "account/config.h"
#include "account/failure.h"
#include "account/log_vocabulary.h"

#include <QElapsedTimer>

// The account's diagnostics: a line of JSON on standard error for each event. A line is made of
// fixed words, numbers and known routes, so no secret can get into it. For any thread.
namespace zxaccount {

// Switches the log on if ZX_ACCOUNT_LOG is "1". While it is off, nothing here does anything.
void startAccountLog(const Config &config);
bool isAccountLogEnabled();

// -1: not written.
struct LogDetails {
    qint64 count = -1;
    qint64 durationMs = -1;
    qint64 retrySeconds = -1;
    int httpStatus = -1;
    int clientStatus = -1;
    int port = -1;
    int sqliteCode = -1;
    int changed = -1; // 0 or 1
};

// Folded repeats of an event are counted instead of written, for a minute after each line.
enum class Repeats { Written, Folded };

void logEvent(LogArea area, LogOutcome outcome, LogReason reason = LogReason::none,
              const LogDetails &details = {}, Repeats repeats = Repeats::Written);
// A refusal, in the area of the thread's operation.
void logRejectedResponse(const QString &failureCode, int httpStatus, int retryAfter);

struct HttpEvent {
    bool isStart = false; // else the request's end
    int status = 0;
    LogReason reason = LogReason::none;
    qint64 durationMs = -1;
    int retryAfter = 0;
};

quint64 nextRequestId();
void logHttp(const QString &url, const QString &method, quint64 request, const HttpEvent &event);

// What the lines of a thread are stamped with.
struct OperationContext {
    quint64 operation = 0, parent = 0;
    LogArea area = LogArea::session;
    QString installationId;
};

quint64 currentOperation(); // of this thread; 0: none

// One operation in the log, from its start to its end. It has failed unless it is told otherwise.
// The scopes of a thread nest.
class OperationScope
{
public:
    enum Volume { Loud, Quiet }; // a quiet operation tells only that it failed or was skipped

    // `parent`: the operation that has started this one from another thread.
    explicit OperationScope(LogArea area, Volume volume = Loud, quint64 parent = 0);
    ~OperationScope();
    Q_DISABLE_COPY_MOVE(OperationScope)

    void succeed() { m_hasSucceeded = true; }
    Outcome<> skip(LogReason reason, qint64 retrySeconds = -1);
    void attachInstallationId(const QString &id);

    // Takes the operation's end from its result: `return scope.endWith(work());`
    template <typename Value> Outcome<Value> endWith(Outcome<Value> outcome)
    {
        const QString code = outcome ? QString() : outcome.error().code;
        return endWith(std::move(outcome), code);
    }
    template <typename AnyResult> AnyResult endWith(AnyResult result, const QString &failureCode)
    {
        m_hasSucceeded = result.has_value();
        m_failureCode = failureCode;
        return result;
    }

private:
    const Volume m_volume;
    const bool m_isActive;
    OperationContext m_outer;
    QElapsedTimer m_clock;
    QString m_failureCode;
    bool m_hasSucceeded = false;
    bool m_isSkipped = false;
};

} // namespace zxaccount
