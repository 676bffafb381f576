/*
 * Runs an SQL script into a fresh database file and then records the given release date for it.
 * The exit code is 2 for wrong usage and 1 for other failures.
 */
#include "catalog/release_note.h"
#include "sqlite/database.h"

#include <QFile>

#include <iostream>

// Makes a parameter database of an SQL script while the program is built, and its release note.
int main(int argc, char *argv[])
{
    if (argc != 4) {
        std::cerr << "usage: make_database SCRIPT DATABASE RELEASE-DATE\n";
        return 2;
    }
    QFile script(argv[1]);
    if (!script.open(QFile::ReadOnly)) {
        std::cerr << argv[1] << " cannot be read.\n";
        return 1;
    }
    // The script has to start from an empty database, not from the result of an earlier build.
    QFile::remove(argv[2]);
    {
        // The block ends the life of the database before the release note is written.
        sqlite::Database database(argv[2], sqlite::Database::Access::Create);
        if (!database.execute(script.readAll())) {
            std::cerr << argv[1] << ": " << qPrintable(database.errorString()) << '\n';
            return 1;
        }
    }
    const auto released = QDateTime::fromString(argv[3], Qt::ISODate);
    if (!released.isValid() || !writeReleaseNote(argv[2], released)) {
        std::cerr << argv[2] << " has no release date.\n";
        return 1;
    }
}
