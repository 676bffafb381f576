/*
 * Sets one deciding parameter of a default pipe and checks what the model says about another one
 * that depends on it. The reason text and the list of available parameters are compared in the
 * same test, because they must agree: a parameter is listed exactly when its reason is empty.
 */
#include "engine/pipe_kind.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"

#include <QtTest>

class InactiveParamsTest : public QObject
{
    Q_OBJECT

private slots:
    void saysWhyOneIsInactive_data()
    {
        QTest::addColumn<QString>("name");
        QTest::addColumn<int>("decisive");
        QTest::addColumn<int>("value");
        QTest::addColumn<int>("param");
        QTest::addColumn<QString>("reason");

        const auto row = [](const char *name, int decisive, int value, int param,
                            const char *reason) {
            // The numbers go into the row name because a kind appears in several rows.
            QTest::addRow("%s %d with %d=%d", name, param, decisive, value)
                << name << decisive << value << param << reason;
        };
        const char *const resolution = "Inactive at this resolution.";
        row("CC", 16, 0, 2, resolution);
        row("CC", 16, 1, 2, "");
        // The resolution swaps parameters: with 1, parameter 2 works and parameter 1 does not.
        row("CC", 16, 1, 1, resolution);
        row("CC RPN", 16, 1, 1, "");
        row("CC RPN", 16, 1, 20, resolution);
        row("CC RPN", 16, 2, 20, "");
        row("Note to Degree", 19, 15, 13, "Inactive in Note to Degree mode.");
        // With parameter 19 at 7, parameter 7 is still active and 8 is the first that is not.
        row("Degree to Note", 19, 7, 7, "");
        row("Degree to Note", 19, 7, 8, "Inactive at this degree count.");
        row("Degree to Note", 19, 6, 21, "Inactive outside the Minor scale.");
    }
    void saysWhyOneIsInactive()
    {
        QFETCH(QString, name);
        QFETCH(int, decisive);
        QFETCH(int, value);
        QFETCH(int, param);
        QFETCH(QString, reason);
        pipe_t pipe = *pipeFromTypeName(name);
        // Comes before createModelPipe(), so that the descriptor is made for the changed pipe.
        pipe_set_param(pipe, decisive, value);
        const BasePipeNameProvider names;
        const DetachedPipeContext detached(names);
        const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, detached);
        QCOMPARE(inactiveReason(pipe, *descriptor->findParam(param)), reason);
        QCOMPARE(availableParamIds(pipe).contains(param), reason.isEmpty());
    }
};

QTEST_GUILESS_MAIN(InactiveParamsTest)
#include "inactive_params_test.moc"
