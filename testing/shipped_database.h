#pragma once

#include "base/pages.h"
#include "sqlite/database.h"

#include <QFile>

// Copies the parameter database that ships to `path` and changes the copy by an SQL script.
inline void copyShippedDatabase(const QString &path, const QByteArray &changes)
{
    if (!QFile::copy(shippedFile("ccnrpn.db"), path) ||
        !sqlite::Database(path, sqlite::Database::Access::ReadWrite).execute(changes))
        qFatal("The test database cannot be made.");
}
