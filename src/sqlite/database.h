#pragma once

#include <QVariant>

#include <chrono>
#include <memory>

struct sqlite3;
struct sqlite3_stmt;

// SQLite with C++ lifetimes. A database and its statements are used on one thread at a time.
namespace sqlite {

// One connection to a database file. A file that can't be opened leaves it closed.
//
// What is only read may come from strangers, whose views can go on for ever or give endless texts.
// So all statements on such a database together get a few seconds and a few hundred megabytes.
// After that they fail.
class Database
{
public:
    enum class Access { ReadOnly, ReadWrite, Create };

    Database() = default; // closed
    Database(const QString &path, Access access);

    bool isOpen() const { return m_handle != nullptr; }
    void close() { m_handle.reset(); }
    // Runs statements that are separated by semicolons, up to the first one that fails.
    bool execute(const QByteArray &script);
    bool hasReachedLimits() const;
    QString errorString() const; // of the latest failure
    int errorCode() const;       // SQLite's number for it
    bool wasBusy() const;        // whether it came from another connection's lock
    int changedRows() const;     // by the latest statement that writes
    // How long a statement waits for another connection's lock; at first, not at all.
    void setBusyTimeout(std::chrono::milliseconds timeout);

private:
    friend class Statement;
    class Limits;
    struct Closer {
        void operator()(sqlite3 *handle) const;
    };

    std::shared_ptr<Limits> m_limits; // none if it can be written
    std::unique_ptr<sqlite3, Closer> m_handle;
};

// One statement, its bound values, and the row it stands on.
class Statement
{
public:
    Statement(const Database &database, const QByteArray &sql);

    bool isValid() const { return m_handle != nullptr; }

    // Positions count from 1.
    void bind(int position, qint64 value);
    void bind(int position, const QString &text);
    void bind(int position, const QByteArray &bytes);
    template <typename... Values> void bindAll(const Values &...values)
    {
        [[maybe_unused]] int position = 0;
        (bind(++position, values), ...);
    }

    // Goes to the next row; the first call goes to the first one. False at the end.
    bool next();
    // Whether next() came to the end without an error.
    bool isDone() const;

    // Columns count from 0.
    int columnCount() const;
    QString columnName(int column) const;
    qint64 integer(int column) const;
    QString text(int column) const;
    QVariant value(int column) const; // a qlonglong, double, QString or QByteArray; null for NULL

private:
    struct Finalizer {
        void operator()(sqlite3_stmt *handle) const;
    };

    std::shared_ptr<Database::Limits> m_limits;
    std::unique_ptr<sqlite3_stmt, Finalizer> m_handle;
    int m_result;
};

} // namespace sqlite
