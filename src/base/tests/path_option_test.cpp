/*
 * Checks how parsePathOption() finds an option's value, which may follow as the next argument or
 * after an equals sign. A row gives the arguments as one text, which the test splits at blanks,
 * and then the expected path or error; both are empty where the option is absent.
 */
#include "base/path_option.h"

#include <QTest>

class PathOptionTest : public QObject
{
    Q_OBJECT

private slots:
    void findsPath_data();
    void findsPath();
};

void PathOptionTest::findsPath_data()
{
    const QString once = "--nrpndb may only be specified once.",
                  noPath = "--nrpndb requires a database path.",
                  emptyPath = "--nrpndb requires a non-empty database path.";
    QTest::addColumn<QString>("arguments"); // after the program, separated by blanks
    QTest::addColumn<QString>("path");
    QTest::addColumn<QString>("error");
    const auto row = [](const char *arguments, const QString &path, const QString &error = {}) {
        QTest::newRow(arguments) << QString(arguments) << path << error;
    };
    row("preset.zxp", "");
    row("preset.zxp --nrpndb my.db other.zxp", "my.db");
    // Only the first equals sign divides name and value.
    row("--nrpndb=a=b.db", "a=b.db");
    row("--nrpndbs=my.db", "");
    // One leading dash is allowed in a path, while a next argument with two, as in the
    // --ui-test-config row, means that the path is missing.
    row("--nrpndb -my.db", "-my.db");
    row("-- --nrpndb", "");
    row("--nrpndb my.db -- --nrpndb", "my.db");
    row("--nrpndb", "", noPath);
    row("--nrpndb --ui-test-config x", "", noPath);
    row("--nrpndb=", "", emptyPath);
    // Splitting at two blanks yields an empty argument between them, and that one is taken as the
    // path, not the x.
    row("--nrpndb  x", "", emptyPath);
    row("--nrpndb my.db --nrpndb=my.db", "", once);
}

void PathOptionTest::findsPath()
{
    QFETCH(QString, arguments);
    QFETCH(QString, error);
    // The program's name looks like the option itself, so a parser that read the first argument
    // too would fail in these rows.
    const Result<QString> path = parsePathOption(("--nrpndb=program " + arguments).split(' '),
                                                 {"--nrpndb", "database path"});
    QCOMPARE(path ? QString() : path.error(), error);
    QTEST(path.value_or(QString()), "path");
}

QTEST_GUILESS_MAIN(PathOptionTest)
#include "path_option_test.moc"
