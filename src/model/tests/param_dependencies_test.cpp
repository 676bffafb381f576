/*
 * Checks which parameters the model names as prerequisites of another one, and in which order.
 * Each row starts from the default pipe of a kind.
 */
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"

#include <QTest>

class ParamDependenciesTest : public QObject
{
    Q_OBJECT

private slots:
    void tellsPrerequisitesInOrder_data();
    void tellsPrerequisitesInOrder();
};

void ParamDependenciesTest::tellsPrerequisitesInOrder_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<int>("param");
    QTest::addColumn<bool>("all");
    QTest::addColumn<QList<int>>("prerequisites");

    using Params = QList<int>;
    QTest::newRow("none") << "Randomizer" << 2 << false << Params{};
    QTest::newRow("switch") << "Delay" << 7 << true << Params{};
    QTest::newRow("switch that depends") << "Transform" << 4 << true << Params{2, 3};
    // The expected order is not ascending: 16 comes before 5, 6 and 7. Lists are compared item by
    // item, so a sorted result would fail.
    QTest::newRow("last of a kind's range") << "CC NRPN" << 18 << false << Params{16, 5, 6, 7};
    QTest::newRow("table") << "Note to Degree" << 15 << false << Params{18, 19, 16};
    QTest::newRow("other table") << "Degree to Note" << 22 << false << Params{20};
    QTest::newRow("table without") << "Scale Remap" << 1 << false << Params{};
    // An unknown number is answered with no dependencies and is no error.
    QTest::newRow("no such parameter") << "CC" << 99 << false << Params{};
}

void ParamDependenciesTest::tellsPrerequisitesInOrder()
{
    QFETCH(QString, kind);
    QFETCH(int, param);
    const BasePipeNameProvider names;
    const DetachedPipeContext context(names);
    const pipe_t pipe = *pipeFromTypeName(kind);
    // The descriptor lives only until the end of this statement; the dependencies are kept as an
    // object of their own.
    const auto dependencies = createModelPipe(pipe, context)->getParamDependencies(pipe, param);
    // This flag is independent of the list: the Delay row has it set with no prerequisites.
    QTEST(dependencies.all, "all");
    QTEST(dependencies.prerequisites, "prerequisites");
}

QTEST_GUILESS_MAIN(ParamDependenciesTest)
#include "param_dependencies_test.moc"
