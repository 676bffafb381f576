#include "sqlite/database.h"

#include <QFile>

#include <iostream>

// Makes a database of an SQL script while the program is built.
int main(int argc, char *argv[])
{
    if (argc != 3) {
        std::cerr << "usage: make_database SCRIPT DATABASE\n";
        return 2;
    }
    QFile script(argv[1]);
    if (!script.open(QFile::ReadOnly)) {
        std::cerr << argv[1] << " cannot be read.\n";
        return 1;
    }
    QFile::remove(argv[2]);
    sqlite::Database database(argv[2], sqlite::Database::Access::Create);
    if (!database.execute(script.readAll())) {
        std::cerr << argv[1] << ": " << qPrintable(database.errorString()) << '\n';
        return 1;
    }
}
