/*
 * Turns a mapped control for each parameter that the editor offers on each kind of pipe, and
 * expects the engine to report an applied mapping. The test object is itself the observer that
 * notes the report.
 */
#include "model/pipes/kind_table.h"
#include "testing/pipe_player.h"

Q_DECLARE_METATYPE(pipe_t)

// The editor and the engine know the parameters of a kind from tables of their own.
class MappedParamsTest : public QObject, private IAppliedObserver
{
    Q_OBJECT

private slots:
    void controlsReachWhatTheEditorOffers_data()
    {
        QTest::addColumn<pipe_t>("pipe");
        for (const PipeKind &kind : pipeKinds())
            QTest::newRow(kind.name) << kind.makeDefault();
    }
    void controlsReachWhatTheEditorOffers()
    {
        QFETCH(const pipe_t, pipe);
        std::vector<pipe_t> chain{pipe};
        // Kinds other than Input are placed after one. The tested pipe is then last, so
        // chain.size() is its position counted from 1.
        if (pipe.kind() != kind::input)
            chain.insert(chain.begin(), make_input_pipe(0));
        for (const int param : availableParamIds(pipe)) {
            m_hasChanged = false;
            // A new player for each parameter keeps earlier turns from affecting this one.
            PipePlayer player({chain});
            player.pipeline.setAppliedObserver(this);
            // Both ends and the middle are played, so at least one differs from the value already
            // there.
            for (const int value : {127, 0, 64})
                player.play(QString("turn %1 %2 %3").arg(param).arg(value).arg(chain.size()));
            QVERIFY2(m_hasChanged, qPrintable(QString("parameter %1").arg(param)));
        }
    }

private:
    void onMappingApplied(pipe_id_t) override { m_hasChanged = true; }

    bool m_hasChanged = false;
};

QTEST_GUILESS_MAIN(MappedParamsTest)
#include "mapped_params_test.moc"
