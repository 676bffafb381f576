#include "sqlite/database.h"

#include <sqlite3.h>

namespace sqlite {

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
}

bool Database::execute(const QByteArray &script)
{
    return sqlite3_exec(m_handle.get(), script, nullptr, nullptr, nullptr) == SQLITE_OK;
}

QString Database::errorString() const { return sqlite3_errmsg(m_handle.get()); }

int Database::errorCode() const { return sqlite3_errcode(m_handle.get()); }

bool Database::wasBusy() const { return errorCode() == SQLITE_BUSY; }

int Database::changedRows() const { return sqlite3_changes(m_handle.get()); }

void Database::setBusyTimeout(std::chrono::milliseconds timeout)
{
    sqlite3_busy_timeout(m_handle.get(), int(timeout.count()));
}

void Database::Closer::operator()(sqlite3 *handle) const { sqlite3_close_v2(handle); }

Statement::Statement(const Database &database, const QByteArray &sql)
{
    sqlite3_stmt *handle = nullptr;
    m_result = sqlite3_prepare_v2(database.m_handle.get(), sql, sql.size(), &handle, nullptr);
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
    if (m_handle)
        m_result = sqlite3_step(m_handle.get());
    return m_result == SQLITE_ROW;
}

bool Statement::isDone() const { return m_result == SQLITE_DONE; }

void Statement::reset() { sqlite3_reset(m_handle.get()); }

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
