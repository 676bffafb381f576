#pragma once

#include <QDateTime>

// The small JSON file beside a parameter database: its release date, and the SHA-256 of its bytes.

// When the database was released; invalid without a sound note beside it.
QDateTime readDatabaseReleaseDate(const QString &database);

// False when the database cannot be read or the note not be written.
bool writeReleaseNote(const QString &database, const QDateTime &released);

// In hexadecimal digits; empty when the file cannot be read.
QByteArray sha256OfFile(const QString &path);
