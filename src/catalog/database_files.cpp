/*
 * Picks the database that the program reads and admits downloaded ones. Opening ranks the shipped
 * file and the updates by release date and takes the first that loads. Installing goes from cheap
 * checks to a trial with ParameterCatalog itself, then stores the file and lastly its release
 * note, which opening depends on.
 */
#include "catalog/database_files.h"

#include "core/replace_file.h"

#include <QCryptographicHash>
#include <QDir>
#include <QTemporaryFile>

#include <algorithm>

namespace {

struct Candidate {
    QString path;
    QDateTime released; // invalid: older than all others
};

bool isNewer(const Candidate &a, const Candidate &b)
{
    // Two candidates without a date are equal, as a sort predicate requires; a dated one precedes
    // an undated one.
    return a.released.isValid() && (!b.released.isValid() || a.released > b.released);
}

bool isDatabase(const QByteArray &bytes)
{
    // 64 << 20 is 67108864 bytes, or 64 MiB.
    constexpr int maxSize = 64 << 20;
    const QByteArray header("SQLite format 3", 16); // with the zero byte at its end
    return bytes.size() <= maxSize && bytes.startsWith(header);
}

// Whether the browser can use the database, tried on a temporary file in the folder.
Result<> tryDatabase(const QByteArray &bytes, const QString &folder)
{
    QTemporaryFile file(folder + "/download-XXXXXX");
    // The catalog opens the file by its name, so the bytes must have left the buffer by then.
    if (!file.open() || file.write(bytes) != bytes.size() || !file.flush())
        return failed(QObject::tr("Cannot write the downloaded database."));

    // Declared after `file`, and so closed before the temporary file is removed.
    const ParameterCatalog catalog(file.fileName());
    if (!catalog.errorString().isEmpty())
        return failed(catalog.errorString());
    int bindings = 0;
    // A failing query for either protocol refuses the database, but one binding in either is
    // enough.
    for (const char *const protocol : {"CC", "NRPN"}) {
        const Result<QJsonArray> found = catalog.queryByType(protocol);
        if (!found)
            return failed(found.error());
        bindings += found->size();
    }
    if (bindings == 0)
        return failed(QObject::tr("The database contains no usable CC or NRPN definitions."));
    return {};
}

} // namespace

std::unique_ptr<const ParameterCatalog> openNewestDatabase(const QString &shippedDatabase,
                                                           const QString &updateFolder)
{
    // The sort is stable, so the shipped database wins over an update of the same date.
    std::vector<Candidate> candidates = {
        {shippedDatabase, readDatabaseReleaseDate(shippedDatabase)}
    };
    for (const QFileInfo &file : QDir(updateFolder).entryInfoList({"*.db"}, QDir::Files)) {
        const QString path = file.absoluteFilePath();
        const QDateTime released = readDatabaseReleaseDate(path);
        // Only updates need a date. The shipped database stays a candidate without one, behind the
        // dated updates.
        if (released.isValid())
            candidates.push_back({path, released});
    }
    std::stable_sort(candidates.begin(), candidates.end(), isNewer);
    for (const Candidate &candidate : candidates) {
        auto catalog = std::make_unique<const ParameterCatalog>(candidate.path);
        if (catalog->errorString().isEmpty())
            return catalog;
    }
    // Reached when no candidate loads, the shipped one included; it is opened again so that the
    // caller gets its error.
    return std::make_unique<const ParameterCatalog>(shippedDatabase);
}

Result<QString> installDatabaseUpdate(const QByteArray &bytes, const QDateTime &released,
                                      const QString &updateFolder)
{
    if (!released.isValid())
        return failed(QObject::tr("The server did not provide a valid database release date."));
    if (!isDatabase(bytes))
        return failed(QObject::tr("The downloaded file is not a supported SQLite database."));
    if (!QDir().mkpath(updateFolder))
        return failed(QObject::tr("Cannot create the database update folder."));
    if (const Result<> tried = tryDatabase(bytes, updateFolder); !tried)
        return failed(tried.error());

    // The same bytes always lead to the same path, so installing an update twice does not add a
    // second file.
    const QString hash = QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex();
    const QString path = updateFolder + '/' + hash + ".db";
    if (QFile::exists(path)) {
        // A file that is already there is not overwritten: it must match its name, or the update
        // is refused.
        if (sha256OfFile(path) != hash.toLatin1())
            return failed(
                QObject::tr("An existing database update is damaged. Remove it and try again."));
    } else if (!replaceFile(path, bytes)) {
        return failed(QObject::tr("Cannot save the database update."));
    }
    // Written last, since openNewestDatabase passes over a file that has no valid date. It is also
    // written anew for a file that was there before.
    if (!writeReleaseNote(path, released))
        return failed(QObject::tr("Cannot save the database release date."));
    return path;
}
