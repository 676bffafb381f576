#include "sqlite/database.h"

#include <sqlite3.h>

#include <ctime>

namespace sqlite {

namespace {

// A busy computer is no reason to give up, so this counts no time in which others had the
// processor.
std::chrono::nanoseconds usedTime()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

} // namespace

class Database::Limits
{
public:
    explicit Limits(sqlite3 *handle)
    {
        // Single instructions are not interrupted, but on short texts none takes long.
        constexpr int longestText = 1 << 16;
        constexpr int instructionsBetweenChecks = 1000;
        sqlite3_limit(handle, SQLITE_LIMIT_LENGTH, longestText);
        sqlite3_progress_handler(handle, instructionsBetweenChecks, &Limits::isTimeUp, this);

        // No instruction runs while a statement is prepared, and that can take hours for a view
        // that joins many tables. But SQLite asks for permission before it plans each SELECT.
        const auto allowInTime = [](void *limits, int, const char *, const char *, const char *,
                                    const char *) {
            return isTimeUp(limits) ? SQLITE_DENY : SQLITE_OK;
        };
        sqlite3_set_authorizer(handle, allowInTime, this);

        // SQLite copies a view wherever it is named, before it runs anything, so a few short views
        // can take all memory. This limit is for all databases of the program, which need little.
        constexpr int workingMemory = 100 << 20;
        sqlite3_hard_heap_limit64(workingMemory);
    }

    // The result of a call to SQLite, which fails when the limits are reached.
    int run(const auto &call)
    {
        if (areReached())
            return SQLITE_INTERRUPT;
        m_end = usedTime() + m_timeLeft;
        const int result = call();
        m_timeLeft = m_end - usedTime();
        return result;
    }

    bool areReached() const { return m_timeLeft <= m_timeLeft.zero() || m_bytesLeft <= 0; }

    void countRow(sqlite3_stmt *row)
    {
        // What callers make of a row: an object that names its values, and texts to search in.
        constexpr int value = 100, letter = 8;
        for (int column = 0; column < sqlite3_data_count(row); ++column) {
            m_bytesLeft -= value;
            const int type = sqlite3_column_type(row, column);
            if (type == SQLITE_TEXT || type == SQLITE_BLOB)
                m_bytesLeft -= letter * sqlite3_column_bytes(row, column);
        }
    }

private:
    static int isTimeUp(void *limits)
    {
        return usedTime() > static_cast<const Limits *>(limits)->m_end;
    }

    std::chrono::nanoseconds m_timeLeft = std::chrono::seconds(5);
    std::chrono::nanoseconds m_end = m_timeLeft.max(); // of the call that runs
    qint64 m_bytesLeft = 500 << 20;
};

Database::Database(const QString &path, Access access)
{
    // The row is the access.
    constexpr int flags[] = {SQLITE_OPEN_READONLY, SQLITE_OPEN_READWRITE,
                             SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE};
    sqlite3 *handle = nullptr;
    const int result = sqlite3_open_v2(
        path.toUtf8(), &handle, flags[static_cast<int>(access)] | SQLITE_OPEN_NOMUTEX, nullptr);
    m_handle.reset(handle); // there is one even after a failure
    if (result != SQLITE_OK)
        close();
    else if (access == Access::ReadOnly)
        m_limits = std::make_shared<Limits>(handle);
}

bool Database::execute(const QByteArray &script)
{
    return sqlite3_exec(m_handle.get(), script, nullptr, nullptr, nullptr) == SQLITE_OK;
}

bool Database::hasReachedLimits() const { return m_limits && m_limits->areReached(); }

QString Database::errorString() const { return sqlite3_errmsg(m_handle.get()); }

int Database::errorCode() const { return sqlite3_errcode(m_handle.get()); }

bool Database::wasBusy() const { return errorCode() == SQLITE_BUSY; }

int Database::changedRows() const { return sqlite3_changes(m_handle.get()); }

void Database::setBusyTimeout(std::chrono::milliseconds timeout)
{
    sqlite3_busy_timeout(m_handle.get(), int(timeout.count()));
}

void Database::Closer::operator()(sqlite3 *handle) const { sqlite3_close_v2(handle); }

Statement::Statement(const Database &database, const QByteArray &sql) : m_limits(database.m_limits)
{
    sqlite3_stmt *handle = nullptr;
    const auto prepare = [&] {
        return sqlite3_prepare_v2(database.m_handle.get(), sql, sql.size(), &handle, nullptr);
    };
    m_result = m_limits ? m_limits->run(prepare) : prepare();
    m_handle.reset(handle);
}

void Statement::bind(int position, qint64 value)
{
    sqlite3_bind_int64(m_handle.get(), position, value);
}

void Statement::bind(int position, const QString &text)
{
    const QByteArray utf8 = text.toUtf8();
    sqlite3_bind_text(m_handle.get(), position, utf8, utf8.size(), SQLITE_TRANSIENT);
}

void Statement::bind(int position, const QByteArray &bytes)
{
    sqlite3_bind_blob(m_handle.get(), position, bytes.constData(), bytes.size(), SQLITE_TRANSIENT);
}

bool Statement::next()
{
    const auto step = [this] { return sqlite3_step(m_handle.get()); };
    if (m_handle)
        m_result = m_limits ? m_limits->run(step) : step();
    if (m_result == SQLITE_ROW && m_limits)
        m_limits->countRow(m_handle.get());
    return m_result == SQLITE_ROW;
}

bool Statement::isDone() const { return m_result == SQLITE_DONE; }

int Statement::columnCount() const { return sqlite3_column_count(m_handle.get()); }

QString Statement::columnName(int column) const
{
    return sqlite3_column_name(m_handle.get(), column);
}

qint64 Statement::integer(int column) const { return sqlite3_column_int64(m_handle.get(), column); }

QString Statement::text(int column) const
{
    const auto *utf8 = reinterpret_cast<const char *>(sqlite3_column_text(m_handle.get(), column));
    return QString::fromUtf8(utf8, sqlite3_column_bytes(m_handle.get(), column));
}

QVariant Statement::value(int column) const
{
    switch (sqlite3_column_type(m_handle.get(), column)) {
    case SQLITE_INTEGER:
        return integer(column);
    case SQLITE_FLOAT:
        return sqlite3_column_double(m_handle.get(), column);
    case SQLITE_TEXT:
        return text(column);
    case SQLITE_BLOB: {
        const auto *bytes = static_cast<const char *>(sqlite3_column_blob(m_handle.get(), column));
        return QByteArray(bytes, sqlite3_column_bytes(m_handle.get(), column));
    }
    default:
        return {};
    }
}

void Statement::Finalizer::operator()(sqlite3_stmt *handle) const { sqlite3_finalize(handle); }

} // namespace sqlite
