#pragma once

#include "account/config.h"
#include "core/result.h"
#include "sqlite/database.h"

// The file account.db, which the editor and zentrix-augury share. Either may be the first to open
// it.
namespace zxaccount {

QString accountDatabasePath(const Config &config);

// Creates the file or brings it up to date, for the user's eyes only.
Result<sqlite::Database> openAccountDatabase(const Config &config);

// A failure goes to the diagnostics log.
bool execSql(sqlite::Database &database, const QByteArray &script);

template <typename... Values>
bool changeOneRow(sqlite::Database &database, const QByteArray &sql, const Values &...values)
{
    sqlite::Statement statement(database, sql);
    statement.bindAll(values...);
    statement.next();
    return statement.isDone() && database.changedRows() == 1;
}

template <typename... Values>
bool hasRow(const sqlite::Database &database, const QByteArray &query, const Values &...values)
{
    sqlite::Statement statement(database, query);
    statement.bindAll(values...);
    return statement.next();
}

// Belongs in every transaction that raises the account's generation. The context's key is listed
// for removal from the keyring.
bool deleteAuguryContext(sqlite::Database &database);

// Rolled back unless it is committed.
class Transaction
{
public:
    enum Purpose { Reading, Writing }; // a writer waits for the lock before it begins

    Transaction(sqlite::Database &database, Purpose purpose);
    ~Transaction();
    Q_DISABLE_COPY_MOVE(Transaction)

    bool isOpen() const { return m_isOpen; }
    bool commit();

private:
    sqlite::Database &m_database;
    bool m_isOpen;
};

} // namespace zxaccount
