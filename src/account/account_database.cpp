#include "account/account_database.h"

#include "account/account_log.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QThread>

#include <optional>
#include <sys/stat.h>

namespace zxaccount {
namespace {

constexpr std::chrono::seconds busyTimeout(5);
constexpr mode_t ownerReadsAndWrites = 0600;

// Row n makes version n + 1 of the file. Stored files rely on these scripts: add, never change.
constexpr const char *schemaSteps[] = {
    "CREATE TABLE IF NOT EXISTS account_context(id INTEGER PRIMARY KEY CHECK(id=1), "
    "generation INTEGER NOT NULL, revision INTEGER NOT NULL, vault TEXT NOT NULL, "
    "signer TEXT NOT NULL, encrypted_state BLOB NOT NULL);"
    "INSERT OR IGNORE INTO account_context VALUES(1,0,0,'','',X'');",

    "CREATE TABLE IF NOT EXISTS pending_operations(kind TEXT PRIMARY KEY "
    "CHECK(kind IN ('pendingAuth','pendingLogin')), encrypted_state BLOB NOT NULL);"
    "CREATE TABLE IF NOT EXISTS logout_outbox(request_id TEXT PRIMARY KEY, operation TEXT NOT NULL "
    "CHECK(operation='revoke_installation'), encrypted_state BLOB NOT NULL);",

    "CREATE TABLE augury_context(id INTEGER PRIMARY KEY CHECK(id=1),generation INTEGER NOT NULL,"
    "revision INTEGER NOT NULL,installation TEXT NOT NULL,signer TEXT NOT NULL,"
    "key_ref TEXT NOT NULL,encrypted_state BLOB NOT NULL);"
    "CREATE TABLE augury_notice(id INTEGER PRIMARY KEY CHECK(id=1),generation INTEGER NOT NULL);"
    "CREATE TABLE augury_secret_cleanup(key_ref TEXT PRIMARY KEY);",

    "CREATE TABLE IF NOT EXISTS augury_availability(id INTEGER PRIMARY KEY CHECK(id=1),"
    "generation INTEGER NOT NULL,status TEXT NOT NULL);",
};
constexpr int newestVersion = std::size(schemaSteps);

void logSqlFailure(const sqlite::Database &database)
{
    logEvent(LogArea::storage, LogOutcome::failed, LogReason::storage_unavailable,
             {.sqliteCode = database.errorCode()}, Repeats::Folded);
}

QByteArrayList withCompanions(const QString &path)
{
    const QByteArray name = QFile::encodeName(path);
    return {name, name + "-wal", name + "-shm"};
}

bool makePrivateFolder(const QString &path)
{
    return !QFileInfo(path).isSymLink() && QDir().mkpath(path) &&
           chmod(QFile::encodeName(path), 0700) == 0;
}

bool isPlainFileOrAbsent(const QByteArray &path)
{
    struct stat status;
    return lstat(path, &status) == 0 ? S_ISREG(status.st_mode) : errno == ENOENT;
}

// Without opening the file: closing it would drop the locks that other threads have on it.
bool makePrivateFile(const QString &path)
{
    const QByteArrayList files = withCompanions(path);
    const bool exists =
        mknod(files.first(), S_IFREG | ownerReadsAndWrites, 0) == 0 || errno == EEXIST;
    return exists && std::ranges::all_of(files, isPlainFileOrAbsent) &&
           chmod(files.first(), ownerReadsAndWrites) == 0;
}

std::optional<qint64> storedVersion(const sqlite::Database &database)
{
    sqlite::Statement query(database, "PRAGMA user_version");
    if (!query.next())
        return {};
    return query.integer(0) < 0 ? 1 : query.integer(0);
}

bool useWriteAheadLog(sqlite::Database &database)
{
    // SQLite's own waiting does not cover this change.
    const QDeadlineTimer deadline(busyTimeout);
    while (!database.execute("PRAGMA journal_mode=WAL")) {
        if (!database.wasBusy() || deadline.hasExpired()) {
            logSqlFailure(database);
            return false;
        }
        QThread::msleep(10);
    }
    sqlite::Statement mode(database, "PRAGMA journal_mode");
    return mode.next() && mode.text(0) == "wal";
}

bool upgradeFrom(sqlite::Database &database, qint64 version)
{
    Transaction transaction(database, Transaction::Writing);
    const std::optional<qint64> stored = storedVersion(database);
    if (!transaction.isOpen() || !stored)
        return false;
    if (*stored > version) // another program was quicker
        return true;
    const QByteArray stamp = "PRAGMA user_version=" + QByteArray::number(version + 1);
    return execSql(database, schemaSteps[version] + stamp) && transaction.commit();
}

bool setUp(sqlite::Database &database, qint64 version)
{
    bool isReady = useWriteAheadLog(database) &&
                   execSql(database, "PRAGMA synchronous=FULL; PRAGMA foreign_keys=ON;");
    for (; isReady && version < newestVersion; ++version)
        isReady = upgradeFrom(database, version);
    return isReady;
}

Result<sqlite::Database> openFile(const Config &config)
{
    const QString path = accountDatabasePath(config);
    if (!makePrivateFolder(config.stateDir) || !makePrivateFile(path))
        return failed(sentence::storageUnavailable);
    sqlite::Database database(path, sqlite::Database::Access::ReadWrite);
    if (!database.isOpen())
        return failed(sentence::storageUnavailable);
    database.setBusyTimeout(busyTimeout);

    const std::optional<qint64> version = storedVersion(database);
    if (version > newestVersion) {
        logEvent(LogArea::storage, LogOutcome::rejected, LogReason::unsupported_schema, {},
                 Repeats::Folded);
        return failed("Account database belongs to a newer Editor. Please update.");
    }
    if (!version || !setUp(database, *version))
        return failed(sentence::storageUnavailable);
    for (const QByteArray &file : withCompanions(path))
        chmod(file, ownerReadsAndWrites);
    return database;
}

} // namespace

QString accountDatabasePath(const Config &config) { return config.stateDir + "/account.db"; }

Result<sqlite::Database> openAccountDatabase(const Config &config)
{
    OperationScope scope(LogArea::storage, OperationScope::Quiet);
    return scope.endWith(openFile(config), "storage_error");
}

bool execSql(sqlite::Database &database, const QByteArray &script)
{
    const bool isDone = database.execute(script);
    if (!isDone)
        logSqlFailure(database);
    return isDone;
}

bool deleteAuguryContext(sqlite::Database &database)
{
    return execSql(database, "INSERT OR IGNORE INTO augury_secret_cleanup "
                             "SELECT key_ref FROM augury_context; DELETE FROM augury_context;");
}

Transaction::Transaction(sqlite::Database &database, Purpose purpose)
    : m_database(database),
      m_isOpen(execSql(database, purpose == Writing ? "BEGIN IMMEDIATE" : "BEGIN"))
{}

Transaction::~Transaction()
{
    if (m_isOpen)
        execSql(m_database, "ROLLBACK");
}

bool Transaction::commit()
{
    if (!m_isOpen || !execSql(m_database, "COMMIT"))
        return false;
    m_isOpen = false;
    return true;
}

} // namespace zxaccount
