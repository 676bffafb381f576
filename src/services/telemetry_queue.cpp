#include "services/telemetry_queue.h"

#include <QDateTime>

#include <sys/file.h>

namespace {

constexpr qint64 unusedKeySeconds = 3600;

constexpr char dropTables[] = "DROP TABLE IF EXISTS keys; DROP TABLE IF EXISTS telemetry";
constexpr char createTables[] =
    "CREATE TABLE IF NOT EXISTS telemetry (id INTEGER PRIMARY KEY, key_id INTEGER, event BLOB);"
    "CREATE TABLE IF NOT EXISTS keys (id INTEGER PRIMARY KEY AUTOINCREMENT, key BLOB UNIQUE, "
    "ts INTEGER)";
constexpr char selectOldest[] =
    "SELECT telemetry.id, key, event FROM telemetry INNER JOIN keys ON keys.id = telemetry.key_id "
    "ORDER BY key_id ASC, telemetry.id ASC LIMIT ?";
constexpr char deleteUnusedKeys[] =
    "DELETE FROM keys WHERE ts <= ? AND id IN (SELECT keys.id FROM keys LEFT JOIN telemetry "
    "ON telemetry.key_id = keys.id WHERE telemetry.key_id IS NULL)";
constexpr char deleteOrphans[] =
    "DELETE FROM telemetry WHERE id IN (SELECT telemetry.id FROM telemetry LEFT JOIN keys "
    "ON telemetry.key_id = keys.id WHERE keys.id IS NULL)";

qint64 now() { return QDateTime::currentSecsSinceEpoch(); }

// Runs a statement that gives no rows.
bool run(const sqlite::Database &database, const char *sql, const auto &...values)
{
    sqlite::Statement statement(database, sql);
    [[maybe_unused]] int position = 0;
    (statement.bind(++position, values), ...);
    statement.next();
    return statement.isDone();
}

bool inTransaction(sqlite::Database &database, const auto &change)
{
    if (database.execute("BEGIN IMMEDIATE") && change() && database.execute("COMMIT"))
        return true;
    database.execute("ROLLBACK");
    return false;
}

} // namespace

bool TelemetryQueue::open(const QString &path, const QByteArray &wrappedKey, EarlierEvents earlier)
{
    m_lock.setFileName(path + ".lock");
    if (!m_lock.open(QFile::WriteOnly))
        return false;
    const bool ownsFile = flock(m_lock.handle(), LOCK_EX | LOCK_NB) == 0;
    m_database = sqlite::Database(ownsFile ? path : ":memory:", sqlite::Database::Access::Create);
    if (!m_database.isOpen())
        return false;
    m_database.setBusyTimeout(std::chrono::seconds(5));
    // Without a wait for the disk at each change: a power cut may cost the latest events.
    if (!m_database.execute("PRAGMA synchronous=NORMAL; PRAGMA journal_mode=WAL") ||
        (earlier == EarlierEvents::Discard && !m_database.execute(dropTables)) ||
        !m_database.execute(createTables))
        return false;
    cleanup();
    if (!run(m_database, "INSERT INTO keys (key, ts) VALUES (?, ?)", wrappedKey, now()))
        return false;
    sqlite::Statement inserted(m_database, "SELECT last_insert_rowid()");
    m_keyId = inserted.next() ? inserted.integer(0) : 0;
    return m_keyId != 0;
}

void TelemetryQueue::add(const QByteArray &event)
{
    const std::lock_guard lock(m_mutex);
    run(m_database, "INSERT INTO telemetry (key_id, event) VALUES (?, ?)", m_keyId, event);
}

std::optional<std::vector<TelemetryQueue::Row>> TelemetryQueue::oldest(int count)
{
    const std::lock_guard lock(m_mutex);
    sqlite::Statement select(m_database, selectOldest);
    select.bind(1, count);
    std::vector<Row> rows;
    while (select.next())
        rows.push_back(
            {select.integer(0), select.value(1).toByteArray(), select.value(2).toByteArray()});
    if (!select.isDone())
        return {};
    return rows;
}

bool TelemetryQueue::remove(const std::vector<qint64> &ids)
{
    const std::lock_guard lock(m_mutex);
    const auto removeRow = [this](qint64 id) {
        return run(m_database, "DELETE FROM telemetry WHERE rowid = ?", id);
    };
    return inTransaction(m_database, [&] { return std::ranges::all_of(ids, removeRow); });
}

void TelemetryQueue::clear()
{
    const std::lock_guard lock(m_mutex);
    run(m_database, "DELETE FROM telemetry");
}

void TelemetryQueue::touchKey()
{
    const std::lock_guard lock(m_mutex);
    run(m_database, "UPDATE keys SET ts = ? WHERE id = ?", now(), m_keyId);
}

void TelemetryQueue::cleanup()
{
    const std::lock_guard lock(m_mutex);
    inTransaction(m_database, [this] {
        return run(m_database, deleteUnusedKeys, now() - unusedKeySeconds) &&
               run(m_database, deleteOrphans);
    });
}
