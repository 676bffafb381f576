/*
 * Checks the parameter catalog against the shipped database and altered copies of it. One group of
 * tests damages a copy and expects the constructor to report an error, or to accept what is odd
 * but valid. Another adds products, aliases, value names and bindings with IDs from 100 on, then
 * looks them up by product name, by pipe and as lists. Both lookup tests build their catalog once
 * and share it among their data rows, so no row may change it.
 */
#include "catalog/parameter_catalog.h"

#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_kind.h"
#include "testing/failure.h"
#include "testing/shipped_database.h"

#include <QJsonObject>
#include <QTemporaryDir>
#include <QTest>

namespace {

const QString unavailable = "Parameter catalog is unavailable.";
const QString invalid = "Parameter catalog has an invalid schema, ID range, or data.";

// Added to a copy of the shipped database.
const QByteArray testProducts = R"(
INSERT INTO manufacturers VALUES (100, 'Åberg'), (101, 'ÅBERG');
INSERT INTO products VALUES (100, 100, 'Ton'), (101, 101, 'ton'), (102, 100, 'Bas'),
    (2048, 100, 'Fern');
INSERT INTO product_aliases VALUES (102, 'Åberg/Ton'), (102, 'Holm/Sub'), (102, '/4'), (102, 'Low'),
    (102, 'low'), (100, 'Shared'), (102, 'Shared'), (2048, 'Farther'), (100, '🎹🎹🎹🎹🎹🎹🎹🎹É'),
    (100, replace(hex(zeroblob(40)), '00', char(769)) || replace(hex(zeroblob(40)), '00', char(790)));

INSERT INTO enums VALUES (0, 'nobody''s', 'valid'), (100, 'good', 'valid'),
    (101, 'overlapping', 'valid'), (102, 'unread', 'failed');
INSERT INTO enum_values VALUES (100, 20, 30, 'continuous', 'High'), (100, 0, 0, 'point', 'Off'),
    (100, 1, 19, 'discrete', 'Low'), (101, 0, 10, 'discrete', 'A'), (101, 10, 20, 'discrete', 'B'),
    (102, 0, 127, 'discrete', 'C'), (0, 0, 127, 'discrete', 'D');
INSERT INTO parameters VALUES (101, 102, '', 'Msb'), (102, 102, '', 'Lsb'), (103, 102, '', 'Wide'),
    (104, 102, '', 'Two forms'), (105, 102, '', 'Bend'), (106, 102, '', 'Overlapping'),
    (107, 102, '', 'Unread'), (108, 102, '', 'Twice'), (109, 2048, '', 'Far'),
    (110, 102, '', printf('%.60000c', 'x'));
INSERT INTO bindings(id, parameter_id, type, msb, lsb, resolution, min_value, max_value,
                     default_value, enum_id) VALUES
    (101, 101, 'CC', 7, 99, '7_msb', 0, 127, 64, 100),
    (102, 102, 'CC', 99, 7, '7_lsb', 0, 127, 64, 100),
    (103, 103, 'CC', 7, 39, '14', 0, 127, NULL, NULL),
    (104, 104, 'NRPN', 1, 2, '7_msb', 1, 100, NULL, 100),
    (105, 104, 'NRPN', 1, 2, '14', 0, 16383, NULL, NULL),
    (106, 105, 'RPN', 0, 0, '7_msb', 0, 12, NULL, 100),
    (107, 106, 'CC', 20, 0, '7_msb', 0, 127, NULL, 101),
    (108, 107, 'CC', 21, 0, '7_msb', 0, 127, NULL, 102),
    (109, 108, 'CC', 22, 0, '7_msb', 0, 127, NULL, 100),
    (110, 108, 'CC', 22, 0, '7_msb', 0, 127, NULL, 100),
    (111, 109, 'CC', 23, 0, '7_msb', 0, 127, NULL, NULL),
    (112, 110, 'RPN', 0, 1, '14', 0, 127, NULL, NULL);
INSERT INTO search_index VALUES (101, 'loudness');
)";

// Qt's hash tables can't tell these numbers apart, and would take longer than the test may.
const QByteArray numbersAlike = R"(
CREATE TABLE alike AS
    WITH RECURSIVE evens(n) AS (SELECT 2 UNION ALL SELECT n+2 FROM evens WHERE n<600000)
    SELECT n<<31 | n AS enum_id, 0 AS value_min, 0 AS value_max, 'point' AS kind, 'Off' AS label
    FROM evens;
INSERT INTO enums SELECT enum_id, enum_id, 'valid' FROM alike;
DROP TABLE enum_values;
ALTER TABLE alike RENAME TO enum_values;
)";

// Puts a view in the place of a table that goes on with this row for ever.
QByteArray endless(const QByteArray &table, const QByteArray &row)
{
    // The old table stays readable under the name "finite", and its rows come first. The recursion
    // has no end condition, so only a limit in the reader can stop it. The row must have as many
    // columns as the table.
    return "ALTER TABLE " + table + " RENAME TO finite; CREATE VIEW " + table +
           " AS SELECT * FROM finite UNION ALL SELECT * FROM (WITH RECURSIVE numbers(n) AS "
           "(SELECT 1 UNION ALL SELECT n+1 FROM numbers) SELECT " +
           row + " FROM numbers)";
}

// SQLite writes each view out twice in the next one before it runs anything.
QByteArray doublingViews()
{
    // Views v1 to v29 each read the one before twice, so v29 unfolds into 2^29, over 500 million,
    // readings of v0. The cost arises while the statement is prepared, before there is any row to
    // count.
    QString views = "DROP TABLE search_index; CREATE VIEW search_index AS WITH v0 AS (SELECT 1 n)";
    for (int i = 1; i < 30; ++i)
        views +=
            QString(",v%1 AS (SELECT (SELECT n FROM v%2)+(SELECT n FROM v%2) n)").arg(i).arg(i - 1);
    return views.toLatin1() + " SELECT n AS binding_id,n AS text FROM v29";
}

// A null definition gives an empty list, so "no value names" can be compared like any other
// result.
QStringList labels(const EnumDefinitionPtr &definition)
{
    QStringList labels;
    if (definition) {
        for (const EnumDefinition::Entry &entry : definition->entries)
            labels << entry.label;
    }
    return labels;
}

} // namespace

class ParameterCatalogTest : public QObject
{
    Q_OBJECT

private slots:
    void loadsShippedFile();
    void refusesInvalidFile_data();
    void refusesInvalidFile();
    void refusesDamagedFile();
    void knowsStandardRpnsWithoutFile();
    void findsProductByName_data();
    void findsProductByName();
    void describesPipe_data();
    void describesPipe();
    void listsBindings();
    void reportsFailedQueries();

private:
    // A file of its own for each call.
    QString copyOfShipped(const QByteArray &changes);

    const QTemporaryDir m_folder;
    int m_copies = 0;
};

// The counter gives each copy a new name, so catalogs that are still open keep their own file.
QString ParameterCatalogTest::copyOfShipped(const QByteArray &changes)
{
    const QString path = m_folder.filePath(QString("%1.db").arg(++m_copies));
    copyShippedDatabase(path, changes);
    return path;
}

void ParameterCatalogTest::loadsShippedFile()
{
    const ParameterCatalog &catalog = ParameterCatalog::instance();
    QCOMPARE(catalog.errorString(), QString());
    for (const char *protocol : {"CC", "NRPN"}) {
        const QJsonArray bindings = catalog.queryByType(protocol).value();
        // Seven bits hold at most 127 and fourteen at most 16383. A missing limit reads as -1 and
        // fails the check.
        for (const QJsonValue &binding : bindings) {
            // What cannot be sent as it stands would be of no use in the browser.
            const int highest = binding["resolution"] == "14" ? 16383 : 127;
            const int minimum = binding["min_value"].toInt(-1);
            const int maximum = binding["max_value"].toInt(-1);
            QVERIFY(0 <= minimum && minimum < maximum && maximum <= highest);
        }
        // An empty list would pass the loop above without a single check.
        QVERIFY(!bindings.isEmpty());
    }
}

void ParameterCatalogTest::refusesInvalidFile_data()
{
    QTest::addColumn<QByteArray>("changes");
    QTest::addColumn<QString>("error");
    // Rows expect the general message unless they name another; {} stands for no error, so the
    // file must load.
    const auto row = [](const char *name, const QByteArray &changes,
                        const QString &error = invalid) {
        QTest::newRow(name) << changes << error;
    };
    row("unchanged", "", {});
    row("no schema version", "DELETE FROM metadata");
    row("newer schema version", "UPDATE metadata SET value='2'");
    row("newer user version", "PRAGMA user_version=2");
    row("missing column", "ALTER TABLE search_index RENAME COLUMN text TO words");
    row("dangling reference", "UPDATE bindings SET parameter_id=9999 WHERE id=1");
    row("product 0", "INSERT INTO products VALUES(0, 1, 'Nothing')");
    // An empty name is an error for product 2 below, but not here: a product beyond 2047 is left
    // out before its name matters.
    row("product 2048 is ignored", "INSERT INTO products VALUES(2048, 1, '')", {});
    row("product without a name", "UPDATE products SET name='' WHERE id=2");
    // Nothing follows the slash that divides manufacturer and product.
    row("alias without a product name", "INSERT INTO product_aliases VALUES(1, 'Holm/')");
    // Rows that refer to others are deleted before those they refer to.
    row("no products", "DELETE FROM product_aliases; DELETE FROM search_index;"
                       "DELETE FROM bindings; DELETE FROM parameters; DELETE FROM products");
    row("no parameters", "DROP VIEW parameter_picker; DROP TABLE parameters");
    // The catalog has to give up after a limited amount of reading, as these rows never end.
    row("endless search words", endless("search_index", "NULL,NULL"));
    row("endless value names", endless("enum_values", "NULL,NULL,NULL,NULL,NULL"));
    row("views that double each other", doublingViews());
    // This file is valid and must load in reasonable time. It holds 300,000 numbers n<<31 | n, for
    // even n up to 600000. XORed with itself shifted right by 31, such a number leaves n<<31, and
    // the lower 32 bits of that are 0 for every even n.
    row("value names with numbers alike", numbersAlike, {});
    row("name of 70 kB", "UPDATE products SET name=printf('%.70000c','x') WHERE id=1");
}

void ParameterCatalogTest::refusesInvalidFile()
{
    QFETCH(QByteArray, changes);
    const ParameterCatalog catalog(copyOfShipped(changes));
    QTEST(catalog.errorString(), "error");
    // Queries answer exactly when loading gave no error: a refused file must not be half usable.
    QCOMPARE(catalog.productNames(1).has_value(), catalog.errorString().isEmpty());
}

void ParameterCatalogTest::refusesDamagedFile()
{
    QFile file(copyOfShipped({}));
    QVERIFY(file.open(QFile::ReadWrite));
    // Overwrites 4096 bytes in the middle. The header stays intact, so the damage shows only when
    // the contents are read.
    file.seek(file.size() / 2);
    file.write(QByteArray(4096, '\x55'));
    file.close();
    QCOMPARE(ParameterCatalog(file.fileName()).errorString(), invalid);

    // WriteOnly empties the file first, so nothing of the database is left behind the text.
    QVERIFY(file.open(QFile::WriteOnly));
    file.write("no database, but long enough to have a header of one");
    file.close();
    QCOMPARE(ParameterCatalog(file.fileName()).errorString(), invalid);
}

void ParameterCatalogTest::knowsStandardRpnsWithoutFile()
{
    // No path, a path without a file, and a folder in place of a file all lead to the same error.
    for (const QString &path : {QString(), m_folder.filePath("missing.db"), m_folder.path()}) {
        const ParameterCatalog catalog(path);
        QCOMPARE(catalog.errorString(), unavailable);
        const pipe_t pitchBend = make_cc_nrpn_pipe(false, false);
        QCOMPARE(catalog.parameterNameForPipe(pitchBend), QString("Pitch bend sensitivity"));

        const QJsonArray parameters = catalog.queryByType("RPN").value();
        QCOMPARE(parameters.size(), 16);
        // The seventh entry has a maximum of 15 in 7-bit steps, which is 15 * 128 = 1920 in the 14
        // bits of a pipe.
        QCOMPARE(parameters[6]["zentrix_max"].toInt(), 15 * 128);
        // Only the standard parameters do without a database.
        QCOMPARE(failure(catalog.queryByType("CC")), unavailable);
    }
}

void ParameterCatalogTest::findsProductByName_data()
{
    QTest::addColumn<QString>("manufacturer");
    QTest::addColumn<QString>("name");
    QTest::addColumn<int>("id"); // -1: none
    QTest::newRow("another case") << "åberg"
                                  << "BAS" << 102;
    // A and the combining ring U+030A are the same letter as the single "Å" in the database.
    QTest::newRow("letters from parts") << QString("A\u030Aberg") << "Bas" << 102;
    // Products 100 and 101 differ only in case, in both names, so neither is chosen. The alias
    // "Åberg/Ton" of product 102 must not decide it either: names of products come before aliases.
    QTest::newRow("ambiguous, though an alias is not") << "Åberg"
                                                       << "Ton" << -1;
    // The aliases "Low" and "low" are equal without case, but both belong to product 102, so there
    // is no doubt.
    QTest::newRow("alias") << "Åberg"
                           << "Low" << 102;
    // The alias "Holm/Sub" brings its own manufacturer, which replaces that of the product.
    QTest::newRow("alias with a manufacturer") << "Holm"
                                               << "Sub" << 102;
    // Before this slash stands no manufacturer, so the whole alias "/4" is the name.
    QTest::newRow("alias that begins with a slash") << "Åberg"
                                                    << "/4" << 102;
    // Products 100 and 102 both have this alias.
    QTest::newRow("ambiguous alias") << "Åberg"
                                     << "Shared" << -1;
    // Product 2048 is in the database, but catalog IDs end at 2047.
    QTest::newRow("number that no pipe can hold") << "Åberg"
                                                  << "Fern" << -1;
    QTest::newRow("unknown") << "Åberg"
                             << "" << -1;
    // E and U+0301 have to be joined to "É" here as well. Each picture takes two UTF-16 units, so
    // units and characters count differently in this name.
    QTest::newRow("letters from parts beside pictures")
        << "Åberg" << QString("🎹🎹🎹🎹🎹🎹🎹🎹E\u0301") << 100;
    // The name is the same for Unicode. But to sort the marks of thousands of names takes minutes.
    QTest::newRow("far too many marks, in another order")
        << "Åberg" << QString(40, QChar(790)) + QString(40, QChar(769)) << -1;
    // The canonical order puts U+0316 before U+0301. To normalize this name, 500,000 marks would
    // have to pass 500,000 others.
    QTest::newRow("a million marks on one letter")
        << "Åberg" << QString(500'000, QChar(0x301)) + QString(500'000, QChar(0x316)) << -1;
}

void ParameterCatalogTest::findsProductByName()
{
    QFETCH(QString, manufacturer);
    QFETCH(QString, name);
    QFETCH(int, id);
    // Static, so the database is copied and loaded once and not again for each row.
    static const ParameterCatalog catalog(copyOfShipped(testProducts));
    QCOMPARE(catalog.errorString(), QString());
    const std::optional<std::uint16_t> found = catalog.productIdByName({manufacturer, name});
    QCOMPARE(found ? *found : -1, id);
}

void ParameterCatalogTest::describesPipe_data()
{
    QTest::addColumn<int>("kind");
    QTest::addColumn<int>("msb");
    QTest::addColumn<int>("lsb");
    QTest::addColumn<int>("resolution"); // 0 7-bit MSB, 1 7-bit LSB, 2 14-bit
    QTest::addColumn<QString>("name");
    QTest::addColumn<QStringList>("labels");
    // The database holds these values in the order High, Off, Low; they must come out by number:
    // 0, 1 to 19, 20 to 30.
    const QStringList good = {"Off", "Low", "High"}, none;
    // The binding names LSB 99, but with a 7-bit MSB the LSB of a control change does not count.
    // The next row is its mirror image.
    QTest::newRow("MSB with any LSB") << +kind::cc << 7 << 1 << 0 << "Msb" << good;
    QTest::newRow("LSB with any MSB") << +kind::cc << 1 << 7 << 1 << "Lsb" << good;
    QTest::newRow("both") << +kind::cc << 7 << 39 << 2 << "Wide" << none;
    // The binding has LSB 39. In 14 bits both numbers must agree.
    QTest::newRow("both, one of them wrong") << +kind::cc << 7 << 38 << 2 << "" << none;
    // Two bindings share the address 1, 2; the resolution decides between them. Only the one with
    // 7 bits has value names.
    QTest::newRow("NRPN, 7 bits") << +kind::ccNrpn << 1 << 2 << 0 << "Two forms" << good;
    QTest::newRow("NRPN, 14 bits") << +kind::ccNrpn << 1 << 2 << 2 << "Two forms" << none;
    // The standard has a name for RPN 0, 0 as well, pitch bend sensitivity. That of the product
    // goes first.
    QTest::newRow("RPN of the product") << +kind::ccRpn << 0 << 0 << 0 << "Bend" << good;
    // The database holds 60,000 letters, of which 500 are kept.
    QTest::newRow("name that takes long to draw")
        << +kind::ccRpn << 0 << 1 << 2 << QString(500, 'x') << none;
    // The product has no such RPN, so the name comes from the standard list.
    QTest::newRow("standard RPN") << +kind::ccRpn << 61 << 2 << 2 << "Gain" << none;
    QTest::newRow("no standard NRPN") << +kind::ccNrpn << 61 << 2 << 2 << "" << none;
    // Both ranges contain 10, so that number would have two names. The parameter keeps its own
    // name and only loses the list.
    QTest::newRow("overlapping values") << +kind::cc << 20 << 0 << 0 << "Overlapping" << none;
    // The list has entries, but its status is "failed" and not "valid".
    QTest::newRow("values not read") << +kind::cc << 21 << 0 << 0 << "Unread" << none;
    // Bindings 109 and 110 agree in address and parameter, so the name is certain. No value names
    // are given, though both point to the same list.
    QTest::newRow("two at one address") << +kind::cc << 22 << 0 << 0 << "Twice" << none;
    // The numbers are those of "Msb", but this kind of pipe has no bindings in the catalog.
    QTest::newRow("another kind") << +kind::ccBank << 7 << 1 << 0 << "" << none;
}

void ParameterCatalogTest::describesPipe()
{
    QFETCH(int, kind);
    QFETCH(int, msb);
    QFETCH(int, lsb);
    QFETCH(int, resolution);
    static const ParameterCatalog catalog(copyOfShipped(testProducts));
    pipe_t pipe = make_pipe(kind, {
                                      {1,  msb       },
                                      {2,  lsb       },
                                      {16, resolution}
    });
    // Product 102 owns the bindings that the rows describe. Without its ID the pipe would not say
    // which product to search.
    cc_set_catalog_id(pipe, 102);
    QTEST(catalog.parameterNameForPipe(pipe), "name");
    QTEST(labels(catalog.enumForPipe(pipe)), "labels");
}

void ParameterCatalogTest::listsBindings()
{
    // The first catalog is a temporary and gone after this statement, so the one that the factory
    // makes has to work without it.
    const auto catalog = ParameterCatalog(copyOfShipped(testProducts)).pickerCatalogFactory()();
    const QJsonArray bindings = catalog->queryByTypeAndProduct("CC", 102).value();
    QStringList names;
    for (const QJsonValue &binding : bindings)
        names << binding["parameter_name"].toString();
    // In order of name, since manufacturer, product and section are equal. "Twice" stands for two
    // bindings. The indexes 1 and 6 below rely on this order.
    QCOMPARE(names, QStringList({"Lsb", "Msb", "Overlapping", "Twice", "Twice", "Unread", "Wide"}));

    const QJsonObject msb = bindings[1].toObject(), wide = bindings[6].toObject();
    QCOMPARE(msb["origin"], QJsonValue("database"));
    QCOMPARE(msb["search_text"], QJsonValue("loudness"));
    // All six aliases of product 102 come in one text, a line for each, and have not multiplied
    // the bindings.
    QCOMPARE(msb["product_aliases"].toString().split('\n').size(), 6);
    QCOMPARE(msb["zentrix_resolution"], QJsonValue(0));
    // 127 * 128; the default below is 64 * 128.
    QCOMPARE(msb["zentrix_max"], QJsonValue(16256));
    QCOMPARE(msb["zentrix_default"], QJsonValue(8192));
    QVERIFY(msb.contains("source_line"));
    // No row of the search index belongs to this binding, and it is listed all the same.
    QCOMPARE(wide["search_text"], QJsonValue());
    QCOMPARE(wide["zentrix_resolution"], QJsonValue(2));
    // In 14 bits the limits are taken as they are, without the factor of 128.
    QCOMPARE(wide["zentrix_max"], QJsonValue(127));
    QCOMPARE(wide["zentrix_default"], QJsonValue());

    const QJsonArray all = catalog->queryByType("CC").value();
    // Product 0 means all products, so both queries find the same bindings and differ only in
    // their columns.
    QCOMPARE(all.size(), catalog->queryByTypeAndProduct("CC", 0)->size());
    QVERIFY(!all[0].toObject().contains("source_line"));
    // The database also has a CC binding for product 2048, which must not appear.
    for (const QJsonValue &binding : all)
        QVERIFY(binding["product_id"].toInt() < 2048);
}

void ParameterCatalogTest::reportsFailedQueries()
{
    // json() fails on text such as "{1", but only when a row is computed. The catalog therefore
    // loads without an error, and the query breaks off while it reads.
    const ParameterCatalog catalog(
        copyOfShipped("DROP TABLE search_index; CREATE VIEW search_index AS "
                      "SELECT id AS binding_id, json('{' || id) AS text FROM bindings"));
    QCOMPARE(catalog.errorString(), QString());
    QCOMPARE(failure(catalog.queryByType("CC")), QString("Cannot finish parameter catalog query."));
    // The case of the protocol counts, unlike that of product names.
    QCOMPARE(failure(catalog.queryByType("cc")), QString("Unknown parameter protocol."));
}

QTEST_GUILESS_MAIN(ParameterCatalogTest)
#include "parameter_catalog_test.moc"
