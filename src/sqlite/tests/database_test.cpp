/*
 * Checks the SQLite wrapper: values come back unchanged, an error can be told from the end of the
 * rows, and the access mode decides what may be created or written. The last two tests use up the
 * limits, which apply to databases opened as ReadOnly. So they create a file through one
 * connection and read it through another.
 */
#include "sqlite/database.h"

#include <QTemporaryDir>
#include <QTest>

using sqlite::Database;
using sqlite::Statement;

class DatabaseTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsValues_data();
    void keepsValues();
    void tellsErrorFromEnd();
    void opensAsAsked();
    void limitsWhatIsOnlyRead();
    void limitsThePreparationOfStatements();

private:
    const QTemporaryDir m_folder;
    // This needs m_folder, which is declared first and so is initialized first. The name has
    // letters outside ASCII to check the encoding of paths.
    const QString m_path = m_folder.filePath("größe.db");
};

void DatabaseTest::keepsValues_data()
{
    QTest::addColumn<QVariant>("value");
    QTest::newRow("integer") << QVariant(std::numeric_limits<qint64>::min());
    QTest::newRow("text") << QVariant("it's größer; DROP TABLE t --");
    // The length is passed along with the text, so a null character doesn't cut it off.
    QTest::newRow("text with a null character") << QVariant(QString("a") + QChar(0) + "c");
    QTest::newRow("bytes") << QVariant(QByteArray("\0\xff\0", 3));
    QTest::newRow("no bytes") << QVariant(QByteArray(""));
}

void DatabaseTest::keepsValues()
{
    QFETCH(QVariant, value);
    Database database(":memory:", Database::Access::Create);
    // The column has no type, so SQLite stores values as they are bound and converts none.
    QVERIFY(database.execute("CREATE TABLE t(v)"));
    Statement insert(database, "INSERT INTO t VALUES(?)");
    if (value.type() == QVariant::LongLong)
        insert.bind(1, value.toLongLong());
    else if (value.type() == QVariant::String)
        insert.bind(1, value.toString());
    else
        insert.bind(1, value.toByteArray());
    // An INSERT has no rows, so next() is false even on success, but without this call nothing
    // would be written. isDone() tells success from failure.
    QVERIFY(!insert.next());
    QVERIFY(insert.isDone());

    Statement read(database, "SELECT v, NULL AS none FROM t");
    QCOMPARE(read.columnName(1), QString("none"));
    QVERIFY(read.next());
    QCOMPARE(read.value(0), value);
    QVERIFY(read.value(1).isNull());
    QVERIFY(!read.next());
    QVERIFY(read.isDone());
}

void DatabaseTest::tellsErrorFromEnd()
{
    Database database(":memory:", Database::Access::Create);
    QVERIFY(database.execute("CREATE TABLE t(v UNIQUE); INSERT INTO t VALUES(7)"));
    // The script stops at the second statement: 8 stays in the table and 9 never gets there. With
    // the 7 from above, that makes the 2 rows counted below.
    QVERIFY(!database.execute("INSERT INTO t VALUES(8); nonsense; INSERT INTO t VALUES(9)"));

    Statement nonsense(database, "SELECT w FROM t");
    QVERIFY(!nonsense.isValid());
    // Without a prepared statement next() runs nothing and keeps the error from the constructor,
    // so isDone() stays false.
    QVERIFY(!nonsense.next());
    QVERIFY(!nonsense.isDone());

    Statement twice(database, "INSERT INTO t VALUES(7)");
    QVERIFY(!twice.next());
    QVERIFY(!twice.isDone());
    QVERIFY(database.errorString().contains("UNIQUE"));

    Statement count(database, "SELECT count(*) FROM t");
    QVERIFY(count.next());
    QCOMPARE(count.integer(0), 2);
}

void DatabaseTest::opensAsAsked()
{
    // The order matters: the file must not exist until Create makes it below.
    QVERIFY(!Database(m_path, Database::Access::ReadOnly).isOpen());
    QVERIFY(!Database(m_path, Database::Access::ReadWrite).isOpen());
    QVERIFY(Database(m_path, Database::Access::Create).execute("CREATE TABLE t(v)"));
    QVERIFY(Database(m_path, Database::Access::ReadWrite).execute("INSERT INTO t VALUES(1)"));
    QVERIFY(!Database(m_path, Database::Access::ReadOnly).execute("INSERT INTO t VALUES(2)"));
    QVERIFY(!Database().execute("SELECT 1"));
}

void DatabaseTest::limitsWhatIsOnlyRead()
{
    // The recursion has no end. Its texts of 60000 characters stay below the 65536 bytes that the
    // limits allow for one text.
    const QByteArray endlessTexts = "WITH RECURSIVE texts(t) AS (SELECT printf('%.60000c', 'x') "
                                    "UNION ALL SELECT t FROM texts) SELECT t FROM texts";
    const QString path = m_folder.filePath("strange.db");
    QVERIFY(Database(path, Database::Access::Create).execute("CREATE TABLE t(v)"));
    const Database database(path, Database::Access::ReadOnly);
    Statement texts(database, endlessTexts);
    // A row counts as 100 + 8 * 60000 = 480100 bytes, so 500 MiB are used up at row 1093, unless
    // the processor time runs out before.
    while (texts.next())
        QCOMPARE(texts.text(0).size(), 60000);
    QVERIFY(!texts.isDone());
    QVERIFY(database.hasReachedLimits());
    // The statements of a database share its limits, so even a trivial new one fails now.
    QVERIFY(!Statement(database, "SELECT 1").next());
}

void DatabaseTest::limitsThePreparationOfStatements()
{
    // Each subquery joins 61 tables, and the unique columns give the planner many indexes to
    // choose from.
    const QByteArray join = "(SELECT 1 FROM t" + QByteArray(" NATURAL JOIN t").repeated(60) + "),";
    const QString path = m_folder.filePath("joins.db");
    QVERIFY(Database(path, Database::Access::Create)
                .execute("CREATE TABLE t(a UNIQUE, b UNIQUE, c UNIQUE, d UNIQUE, e UNIQUE, "
                         "f UNIQUE, g UNIQUE, h UNIQUE)"));
    const Database database(path, Database::Access::ReadOnly);
    QVERIFY(Statement(database, "SELECT " + join + "1").isValid());
    // Nothing is stepped here, so it is planning alone that uses up the time. One join fits in,
    // but 300 don't, and SQLite is refused permission for a further SELECT.
    QVERIFY(!Statement(database, "SELECT " + join.repeated(300) + "1").isValid());
    QVERIFY(database.hasReachedLimits());
}

QTEST_GUILESS_MAIN(DatabaseTest)
#include "database_test.moc"
