/*
 * Checks which parameters of a pipe count as controller numbers once its other parameters are set.
 * Each row names a kind and the settings to make; the test builds that pipe, applies them in order
 * and asks isControllerNumber about each parameter in turn.
 */
#include "model/pipes/controller_params.h"

#include "engine/pipe_kind.h"
#include "model/pipes/kind_table.h"

#include <QTest>

class ControllerParamsTest : public QObject
{
    Q_OBJECT

private slots:
    void findsControllerNumbers_data();
    void findsControllerNumbers();
};

void ControllerParamsTest::findsControllerNumbers_data()
{
    using Settings = QVector<QPair<int, int>>;
    QTest::addColumn<QString>("kind");
    QTest::addColumn<Settings>("settings");
    QTest::addColumn<QVector<int>>("numbers");
    // columns: kind, what is set first, the parameters that then hold controller numbers
    using Params = QVector<int>;
    QTest::newRow("LFO") << "CC LFO" << Settings{} << Params{1};
    QTest::newRow("remap") << "CC Remap" << Settings{} << Params{1, 2, 3, 4};
    QTest::newRow("note remap") << "Note Remap" << Settings{} << Params{};
    QTest::newRow("limits velocities") << "Limiter" << Settings{{5, 0}} << Params{};
    QTest::newRow("limits any controller") << "Limiter" << Settings{{1, 1}} << Params{};
    // Both settings are needed: the two rows above make one of them each and expect no controller
    // number.
    QTest::newRow("limits one") << "Limiter" << Settings{{1, 1}, {5, 0}} << Params{4};
    QTest::newRow("rescales one") << "Rescale" << Settings{{1, 1}, {7, 0}} << Params{6};
    QTest::newRow("from controllers") << "Transform" << Settings{{2, 3}, {3, 0}} << Params{13, 14};
    QTest::newRow("into one") << "Transform" << Settings{{2, 0}, {3, 3}, {4, 0}, {5, 0}}
                              << Params{6};
    // Parameter 4 decides which one holds the number: 0 in the row above gives 6, 1 gives 7.
    QTest::newRow("into that of argument 2") << "Transform" << Settings{{2, 0}, {3, 3}, {4, 1}, {5, 0}} << Params{7};
    QTest::newRow("drops all") << "Transform" << Settings{{1, 3}, {2, 0}, {3, 3}, {4, 0}}
                               << Params{};
    QTest::newRow("RPN with values") << "CC RPN" << Settings{{8, 1}, {10, 0}} << Params{9};
}

void ControllerParamsTest::findsControllerNumbers()
{
    using Settings = QVector<QPair<int, int>>;
    QFETCH(QString, kind);
    QFETCH(Settings, settings);
    // The result is used directly, so a row must name a kind that pipeFromTypeName knows.
    pipe_t pipe = *pipeFromTypeName(kind);
    // Comes before the settings, so that they are written to a pipe that already has its modifier
    // form.
    pipe_set_modifier_form(pipe, true);
    for (const auto &[param, value] : settings)
        pipe_set_param(pipe, param, value);
    QVector<int> numbers;
    // Collects in rising order, so the rows must list their numbers that way. A parameter from 70
    // on would go unnoticed.
    for (ParamIndex param = 0; param < 70; ++param) {
        if (isControllerNumber(pipe, param))
            numbers << param;
    }
    QTEST(numbers, "numbers");
}

QTEST_GUILESS_MAIN(ControllerParamsTest)
#include "controller_params_test.moc"
