/*
 * Exercises the installing, dating and choosing of database files on real files in a temporary
 * folder. Most databases here are copies of the shipped one in which product 1 is renamed, so that
 * the name tells which file was opened. Notes with date and hash are partly written by the code
 * under test and partly by hand, to get damaged or undated ones. The last test changes the catalog
 * that the whole program shares.
 */
#include "catalog/database_files.h"

#include "testing/failure.h"
#include "testing/files.h"
#include "testing/shipped_database.h"

#include <QCryptographicHash>
#include <QDir>
#include <QTemporaryDir>
#include <QTest>

namespace {

// Noon in UTC, which the notes below spell "2025-03-01T12:00:00Z".
const QDateTime march = QDateTime({2025, 3, 1}, {12, 0}, Qt::UTC);

QByteArray sha256(const QByteArray &bytes)
{
    return QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex();
}

} // namespace

class DatabaseFilesTest : public QObject
{
    Q_OBJECT

private slots:
    // Qt Test calls this before each test function and each of its data rows, so no row sees the
    // files of another.
    void init() { m_folder = std::make_unique<QTemporaryDir>(); }
    void installsUpdate();
    void refusesUpdate_data();
    void refusesUpdate();
    void refusesDamagedInstallation();
    void readsReleaseDate_data();
    void readsReleaseDate();
    void opensNewest_data();
    void opensNewest();
    void replacesProgramCatalog();

private:
    QString path(const QString &name) const { return m_folder->filePath(name); }
    QString updates() const { return path("data/updates"); }
    // The bytes of a database whose first product has this name.
    QByteArray database(const QString &product, const QByteArray &changes = {}) const;

    std::unique_ptr<QTemporaryDir> m_folder;
};

// The changes run after the renaming, as part of the same SQL script. The temporary folder goes
// when the function returns; only the bytes are left.
QByteArray DatabaseFilesTest::database(const QString &product, const QByteArray &changes) const
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("new.db");
    const QString rename = "UPDATE products SET name='%1' WHERE id=1;";
    copyShippedDatabase(file, rename.arg(product).toUtf8() + changes);
    return fileBytes(file);
}

void DatabaseFilesTest::installsUpdate()
{
    const QByteArray bytes = database("New");
    // The same instant as march, but written as 13:00 at +01:00. The note must still hold it in
    // UTC, which the check of its text below proves.
    const QString installed =
        installDatabaseUpdate(bytes, march.toOffsetFromUtc(3600), updates()).value_or("");
    QCOMPARE(fileBytes(installed), bytes);
    QCOMPARE(readDatabaseReleaseDate(installed), march);
    QVERIFY(fileBytes(installed + ".json").contains("\"2025-03-01T12:00:00Z\""));

    const QDateTime later = march.addDays(1);
    // Installing equal bytes again gives the same path and only moves the date on.
    QCOMPARE(installDatabaseUpdate(bytes, later, updates()).value_or(""), installed);
    QCOMPARE(readDatabaseReleaseDate(installed), later);
    // The database and its note: the second installation has left no further file.
    QCOMPARE(QDir(updates()).entryList(QDir::Files).size(), 2);
}

void DatabaseFilesTest::refusesUpdate_data()
{
    QTest::addColumn<QByteArray>("bytes");
    QTest::addColumn<QDateTime>("released");
    QTest::addColumn<QString>("error");
    // Fifteen letters and the terminating zero byte make up the 16 bytes with which an SQLite file
    // begins.
    const QByteArray header("SQLite format 3", 16);
    const QString noDatabase = "The downloaded file is not a supported SQLite database.",
                  invalid = "Parameter catalog has an invalid schema, ID range, or data.";
    QTest::newRow("no date") << database("New") << QDateTime()
                             << "The server did not provide a valid database release date.";
    QTest::newRow("page of a web server")
        << QByteArray("<html>Not found</html>") << march << noDatabase;
    // Lacks only the zero byte at the end.
    QTest::newRow("part of the header") << header.left(15) << march << noDatabase;
    // 16 bytes of header and 64 MiB less 15 bytes make 64 MiB and one byte.
    QTest::newRow("too large") << header + QByteArray((64 << 20) - 15, 0) << march << noDatabase;
    // Gets past the check of the header and fails only when it is loaded as a catalog, hence the
    // other message.
    QTest::newRow("header alone") << header << march << invalid;
    QTest::newRow("newer schema") << database("New", "PRAGMA user_version=2") << march << invalid;
    QTest::newRow("nothing to browse")
        << database("New", "DELETE FROM search_index; DELETE FROM bindings") << march
        << "The database contains no usable CC or NRPN definitions.";
    // The view yields malformed JSON such as "{1". SQLite finds that out only when it computes a
    // row, so the query can be prepared and then breaks off while it is read.
    QTest::newRow("a list that fails")
        << database("New", "DROP TABLE search_index; CREATE VIEW search_index AS "
                           "SELECT id AS binding_id, json('{' || id) AS text FROM bindings")
        << march << "Cannot finish parameter catalog query.";
}

void DatabaseFilesTest::refusesUpdate()
{
    QFETCH(QByteArray, bytes);
    QFETCH(QDateTime, released);
    QTEST(failure(installDatabaseUpdate(bytes, released, updates())), "error");
    // A refused update must not leave a database, a note or a temporary file behind.
    QVERIFY(QDir(updates()).entryList(QDir::Files).isEmpty());
}

void DatabaseFilesTest::refusesDamagedInstallation()
{
    const QByteArray bytes = database("New");
    const QString installed = installDatabaseUpdate(bytes, march, updates()).value_or("");
    // One byte more than was installed: the file is still found in its place, but it no longer has
    // the bytes of the update.
    putFile(installed, bytes + '!');
    QCOMPARE(failure(installDatabaseUpdate(bytes, march, updates())),
             QString("An existing database update is damaged. Remove it and try again."));

    // A file stands where the folder should be.
    QCOMPARE(failure(installDatabaseUpdate(bytes, march, installed)),
             QString("Cannot create the database update folder."));
}

void DatabaseFilesTest::readsReleaseDate_data()
{
    QTest::addColumn<QByteArray>("note");
    QTest::addColumn<bool>("isSound");
    const QByteArray hash = sha256("data");
    const QByteArray sound =
        R"({"released_at": "2025-03-01T12:00:00Z", "sha256": ")" + hash + "\"}";
    const auto row = [](const char *name, const QByteArray &note, bool isSound) {
        QTest::newRow(name) << note << isSound;
    };
    row("sound", sound, true);
    // 14:00 at two hours ahead of UTC is 12:00 UTC, the same instant.
    row("another time zone", QByteArray(sound).replace("12:00:00Z", "14:00:00+02:00"), true);
    // Filled up with blanks to the size limit. JSON allows white space after the object, so the
    // note remains readable.
    row("largest", sound.leftJustified(4096), true);
    // One blank more goes past the limit, though the JSON itself is as good as before.
    row("too large", sound.leftJustified(4097), false);
    row("no date", QByteArray(sound).replace("2025", "year"), false);
    row("hash of another file", QByteArray(sound).replace(hash, sha256("date")), false);
    row("hash in upper case", QByteArray(sound).replace(hash, hash.toUpper()), false);
    // Lacks the opening brace.
    row("no JSON", sound.mid(1), false);
}

void DatabaseFilesTest::readsReleaseDate()
{
    QFETCH(QByteArray, note);
    QFETCH(bool, isSound);
    putFile(path("a.db"), "data");
    putFile(path("a.db.json"), note);
    // An unsound note has to give an invalid date, which equals a default QDateTime.
    QCOMPARE(readDatabaseReleaseDate(path("a.db")), isSound ? march : QDateTime());
}

void DatabaseFilesTest::opensNewest_data()
{
    // Databases are named after their release date in 2025; "!": it does not load.
    QTest::addColumn<QString>("shipped");
    QTest::addColumn<QStringList>("updates");
    QTest::addColumn<QString>("newest");
    const auto row = [](const char *name, const char *shipped, const QStringList &updates,
                        const char *newest) {
        QTest::newRow(name) << QString(shipped) << updates << QString(newest);
    };
    row("shipped alone", "no date", {}, "no date");
    // The first five letters, "no da", go into the date and make it invalid. Any update with a
    // valid date then wins over the shipped database.
    row("shipped without a date", "no date", {"03-05", "03-09", "03-07"}, "03-09");
    row("newer and older", "03-06", {"03-05", "03-07"}, "03-07");
    row("older", "03-06", {"03-05"}, "03-06");
    // 03-08 would be the newest but is refused, so the choice falls to the next older one and not
    // straight to the shipped file.
    row("newest does not load", "03-06", {"03-05", "03-07", "03-08!"}, "03-07");
    // The shipped file is no lower bound once it fails to load: 03-05 is opened although 03-06 is
    // later.
    row("shipped does not load", "03-06!", {"03-04", "03-05"}, "03-05");
    row("update without a date", "03-06", {"no date"}, "03-06");
    row("none loads", "03-06!", {"03-07!"}, "");
}

void DatabaseFilesTest::opensNewest()
{
    QFETCH(QString, shipped);
    QFETCH(QStringList, updates);
    // Writes a database whose product 1 bears the given name, and a note with a correct hash. A
    // "!" at the end sets a schema version that is refused; left(5) keeps it out of the date, so
    // that such a file still ranks by its date.
    const auto place = [this](const QString &file, const QString &name) {
        const QByteArray bytes = database(name, name.endsWith('!') ? "PRAGMA user_version=2" : "");
        putFile(file, bytes);
        putFile(file + ".json", QString(R"({"released_at": "2025-%1T12:00:00Z", "sha256": "%2"})")
                                    .arg(name.left(5), QString(sha256(bytes)))
                                    .toUtf8());
    };
    place(path("shipped.db"), shipped);
    // The local list hides the method of the same name, hence "this->".
    QVERIFY(QDir().mkpath(this->updates()));
    for (const QString &update : updates)
        place(this->updates() + '/' + update + ".db", update);

    const auto catalog = openNewestDatabase(path("shipped.db"), this->updates());
    QTEST(catalog->productNames(1).value_or(IParameterCatalog::Product()).name, "newest");
}

void DatabaseFilesTest::replacesProgramCatalog()
{
    QString shipped;
    // The callback writes to a local variable, so the test must not go on before it has run.
    // QTRY_VERIFY keeps events going while it waits.
    ParameterCatalog::openAhead(
        *this, [&shipped] { shipped = ParameterCatalog::instance().databasePath(); });
    QTRY_VERIFY(!shipped.isEmpty());
    QCOMPARE(shipped, shippedFile("ccnrpn.db"));
    putFile(path("broken.db"), "nothing");
    QCOMPARE(failure(ParameterCatalog::loadFromPath(path("broken.db"))),
             QString("Cannot load parameter database %1: Parameter catalog has an invalid "
                     "schema, ID range, or data.")
                 .arg(path("broken.db")));
    // A load that fails leaves the previous catalog in use.
    QCOMPARE(ParameterCatalog::instance().databasePath(), shipped);

    putFile(path("other.db"), database("Other"));
    // Given as a relative path but reported as an absolute one, which stays right if the working
    // directory changes.
    QVERIFY(ParameterCatalog::loadFromPath(QDir().relativeFilePath(path("other.db"))));
    QCOMPARE(ParameterCatalog::instance().databasePath(), path("other.db"));
}

QTEST_GUILESS_MAIN(DatabaseFilesTest)
#include "database_files_test.moc"
