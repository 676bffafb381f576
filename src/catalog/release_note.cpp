/*
 * Ties a release date to the exact bytes of a database, by keeping the file's SHA-256 beside the
 * date. Reading hashes the database again and gives the date only while both hashes agree, so the
 * database has to be in place before its note is written.
 */
#include "catalog/release_note.h"

#include "core/replace_file.h"

#include <QCryptographicHash>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>

namespace {

QString notePath(const QString &database) { return database + ".json"; }

} // namespace

QDateTime readDatabaseReleaseDate(const QString &database)
{
    constexpr int maxNoteSize = 4096;
    QFile file(notePath(database));
    // A note of exactly 4096 bytes is still read.
    if (!file.open(QFile::ReadOnly) || file.size() > maxNoteSize)
        return {};
    const QJsonObject note = QJsonDocument::fromJson(file.readAll()).object();
    const auto released = QDateTime::fromString(note["released_at"].toString(), Qt::ISODate);
    const QByteArray hash = note["sha256"].toString().toLatin1();
    // An unreadable database hashes to an empty text, which would equal a missing "sha256"; hence
    // the test for empty. The digits are compared as text in lower case, so an upper-case hash
    // does not match.
    if (!released.isValid() || hash.isEmpty() || hash != sha256OfFile(database))
        return {};
    return released.toUTC();
}

bool writeReleaseNote(const QString &database, const QDateTime &released)
{
    const QByteArray hash = sha256OfFile(database);
    const QJsonObject note{
        {"released_at", released.toUTC().toString(Qt::ISODate)},
        {"sha256",      QString::fromLatin1(hash)             }
    };
    // Without a hash no note is written, and an older one stays as it is.
    return !hash.isEmpty() && replaceFile(notePath(database), QJsonDocument(note).toJson());
}

QByteArray sha256OfFile(const QString &path)
{
    QFile file(path);
    QCryptographicHash hash(QCryptographicHash::Sha256);
    return file.open(QFile::ReadOnly) && hash.addData(&file) ? hash.result().toHex() : "";
}
