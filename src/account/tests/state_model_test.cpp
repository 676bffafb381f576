/*
 * Checks the model that holds the account state for display. Snapshots enter through applyState
 * together with an error text; the model drops outdated ones, updates its values and then signals
 * what differs. The tests feed it small hand-made snapshots and need neither a service nor a
 * store.
 */
#include "account/state_model.h"

#include "account/tests/outcomes.h"

#include <QTest>

using namespace zxaccount;

class StateModelTest : public QObject
{
    Q_OBJECT

private slots:
    void showsNamesOnlyWhenSignedIn()
    {
        StateModel model;
        // Before the first snapshot the model claims neither state.
        QVERIFY(!model.signedIn() && !model.signedOut());
        model.applyState(json("{'signedIn': true, 'name': ' ', 'installationName': 'Studio'}"), {});
        QCOMPARE(model.displayName() + '/' + model.installationName(), "Vornik Account/Studio");
        model.applyState(json("{'signedIn': false, 'name': 'Ada', 'installationName': 'Studio'}"),
                         {});
        QVERIFY(model.signedOut());
        QCOMPARE(model.displayName() + model.installationName(), "");
    }

    void dropsOlderSnapshots()
    {
        StateModel model;
        const auto shownAfter = [&](const char *generation, const char *revision) {
            model.applyState(
                {
                    {"generation", generation},
                    {"revision",   revision  }
            },
                {});
            return model.generation() + '.' + model.revision();
        };
        // Numbers are compared, not text: 9 is older than 10. The empty snapshot clears what is
        // shown, but 4.11 is still refused after it, so the model remembers 5.10. In 6.0 the
        // higher generation outweighs the lower revision.
        QCOMPARE(shownAfter("5", "10"), "5.10");
        QCOMPARE(shownAfter("5", "9"), "5.10");
        QCOMPARE(shownAfter("", ""), ".");
        QCOMPARE(shownAfter("4", "11"), ".");
        QCOMPARE(shownAfter("6", "0"), "6.0");
    }

    void announcesWhatHasChanged()
    {
        StateModel model;
        QStringList heard;
        connect(&model, &StateModel::contextChanged, [&] { heard += "context " + model.error(); });
        connect(&model, &StateModel::errorChanged, [&](const QString &error) { heard += error; });
        connect(&model, &StateModel::signedInChanged, [&] { heard += "signed in"; });
        connect(&model, &StateModel::stateChanged, [&](const QStringList &all) { heard += all; });
        for (int i = 0; i < 2; ++i)
            model.applyState(
                {
                    {"generation", "1"}
            },
                "failed");
        // The second, identical pass adds nothing. The handler of contextChanged already reads the
        // new error, so values are set before signals go out.
        QCOMPARE(heard.join('|'), "context failed|failed|error|generation");
    }
};

QTEST_GUILESS_MAIN(StateModelTest)
#include "state_model_test.moc"
