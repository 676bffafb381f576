#include "account/account_guards.h"

#include "account/account_log.h"
#include "account/encoding.h"
#include "account/strict_json.h"
#include "core/utf8.h"

#include <QDeadlineTimer>
#include <QFileInfo>
#include <QThread>

namespace zxaccount {
namespace {

bool tryLockOnce(QLockFile &lock, const QString &path)
{
    // A program that dies before it has written its name into the file leaves an empty one. Only
    // its age tells that nobody holds that lock.
    constexpr int namelessPatienceMs = 2000;
    lock.setStaleLockTime(QFileInfo(path).size() == 0 ? namelessPatienceMs : 0);
    return lock.tryLock(0);
}

} // namespace

// QLockFile's own waiting sleeps up to 5 seconds between two tries.
HeldLock waitForLock(const Config &config, const char *name, std::chrono::milliseconds patience)
{
    const QString path = config.stateDir + '/' + name;
    auto lock = std::make_unique<QLockFile>(path);
    const QDeadlineTimer deadline(patience);
    while (!tryLockOnce(*lock, path)) {
        if (lock->error() != QLockFile::LockFailedError || deadline.hasExpired())
            return nullptr;
        QThread::msleep(25);
    }
    return lock;
}

Outcome<HeldLock> tryLockAccount(const Config &config)
{
    if (HeldLock lock = waitForLock(config, loginLock, {}))
        return lock;
    logEvent(LogArea::storage, LogOutcome::deferred, LogReason::lock_busy, {}, Repeats::Folded);
    return refuse("account_busy",
                  "Another Editor is updating this account. Please wait and retry.");
}

QString stateString(const AccountContext &context, const QString &member)
{
    return context.state[member].toString();
}

qint64 stateNumber(const AccountContext &context, const QString &member)
{
    return wholePart(context.state[member]);
}

QJsonObject stateObject(const AccountContext &context, const QString &member)
{
    return context.state[member].toObject();
}

bool isCurrentGeneration(const AccountContext &context)
{
    return stateString(context, "generation") == QString::number(context.generation);
}

bool isSignedIn(const AccountContext &context)
{
    return isCurrentGeneration(context) && !stateString(context, "installation_id").isEmpty();
}

bool isSignedInAs(const AccountContext &context, const QString &generation)
{
    return isSignedIn(context) && generation == QString::number(context.generation);
}

QJsonObject identityClaims(const AccountContext &context)
{
    return pick(context.state, {"sub", "sid", "installation_id", "jkt"});
}

QString accountName(const QString &userName)
{
    return userName.trimmed().isEmpty() ? "Vornik Account" : userName;
}

bool hasControlCharacter(const QString &text)
{
    return std::ranges::any_of(text, [](QChar c) { return c.category() == QChar::Other_Control; });
}

void adoptInstallationName(AccountContext &context, const QJsonObject &reply)
{
    const QJsonValue installation = reply["installation"];
    const int revision = installation["nameRevision"].toInt();
    const QString name =
        truncateUtf8(installation["name"].toString(), maxInstallationNameBytes).trimmed();
    if (revision < context.state.value("nameRevision").toInt() || name.isEmpty() ||
        hasControlCharacter(name))
        return;
    context.state["installationName"] = name;
    context.state["nameRevision"] = revision;
}

qint64 secondsLeft(const QJsonValue &storedTime)
{
    constexpr qint64 longestWait = 25 * 3600;
    const qint64 left = wholePart(storedTime) - nowSeconds();
    return left <= longestWait ? left : 0;
}

qint64 backOffSeconds(int failures, qint64 longest)
{
    return std::min(qint64(30) << std::clamp(failures, 0, 32), longest);
}

} // namespace zxaccount
