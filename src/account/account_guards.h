#pragma once

#include "account/account_context.h"
#include "account/config.h"
#include "account/failure.h"

#include <QLockFile>

#include <chrono>
#include <memory>

// What keeps the programs that share an account out of each other's way, and the rules by which a
// state counts as the current account's.
namespace zxaccount {

// Lock files in the state directory, which must exist.
constexpr char loginLock[] = "login.lock";   // around every operation that writes the account
constexpr char auguryLock[] = "augury.lock"; // around a change of the Augury context
constexpr char auguryRenewLock[] = "augury-renew.lock"; // while zentrix-augury asks for a renewal
constexpr std::chrono::seconds auguryLockPatience(30);

using HeldLock = std::unique_ptr<QLockFile>;

// Null if somebody else holds the lock all that time, and at once if the file can't be written. The
// lock of a dead program is taken over; that of a living program never, however old it is.
HeldLock waitForLock(const Config &config, const char *name, std::chrono::milliseconds patience);
// The login lock, at once or not at all: "account_busy".
Outcome<HeldLock> tryLockAccount(const Config &config);

QString stateString(const AccountContext &context, const QString &member);
qint64 stateNumber(const AccountContext &context, const QString &member); // 0 where there is none
QJsonObject stateObject(const AccountContext &context, const QString &member);

// False for a state that was written before the account was last invalidated.
bool isCurrentGeneration(const AccountContext &context);
bool isSignedIn(const AccountContext &context);
bool isSignedInAs(const AccountContext &context, const QString &generation);
QJsonObject identityClaims(const AccountContext &context);

// What the account is called where the user has given no name.
QString accountName(const QString &userName);

constexpr int maxInstallationNameBytes = 120;
bool hasControlCharacter(const QString &text);
// Takes the computer's name from a reply of the account service, unless it is outdated or unfit.
void adoptInstallationName(AccountContext &context, const QJsonObject &reply);

// Until a stored time. No wait is longer than a day and an hour: what lies further ahead comes from
// a clock that was wrong, and counts as over.
qint64 secondsLeft(const QJsonValue &storedTime);

// Seconds to wait after so many failures in a row: 60, 120, 240 and so on.
qint64 backOffSeconds(int failures, qint64 longest = 1920);

} // namespace zxaccount
