/*
 * Tests how a JSON object of parameters is applied to a pipe. Each case builds a document with an
 * Input and one more pipe, applies the object and counts undo steps or mappings. Together they
 * show that each changed value makes a step, that values already held make none and that an object
 * with an error changes nothing.
 */
#include "model/document/apply_pipe_json.h"

#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_descriptor.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"
#include "testing/failure.h"

#include <QJsonDocument>
#include <QTest>

class ApplyPipeJsonTest : public QObject
{
    Q_OBJECT

private slots:
    void setsParameters_data();
    void setsParameters();
    void ownExportMakesNoStep();
    void removesMappingsOfLostParameters();
};

void ApplyPipeJsonTest::setsParameters_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<QByteArray>("json");
    QTest::addColumn<int>("steps");
    QTest::addColumn<QString>("problem");
    // columns: kind, parameters, undo steps, what is wrong
    QTest::newRow("nothing") << "Transpose" << QByteArray("{}") << 0 << "";
    // One undo step for each parameter that changes, so two here.
    QTest::newRow("two") << "Transpose" << QByteArray(R"({"bypass": true, "semitones": 5})") << 2
                         << "";
    QTest::newRow("what holds already")
        << "Transpose" << QByteArray(R"({"bypass": false})") << 0 << "";
    // The resolution decides what the bounds are, and comes first.
    QTest::newRow("in order") << "CC"
                              << QByteArray(R"({"max": 9000, "min": 300, "resolution": "14Bit"})")
                              << 3 << "";
    // The first parameter is good and would make a step. The count of 0 shows that the whole
    // object is checked before anything is applied.
    QTest::newRow("nothing before the bad one")
        << "Transpose" << QByteArray(R"({"bypass": true, "semitones": "up"})") << 0
        << R"(Parameter "Semitones" expects an integer.)";
    QTest::newRow("unknown") << "Transpose" << QByteArray(R"({"semitone": 5})") << 0
                             << "Unknown or unavailable pipe parameters: semitone";
    // Every row runs with an Input that listens at Virtual A, so an Output sending there would
    // feed itself.
    QTest::newRow("loop") << "Output" << QByteArray(R"({"destination": "Virtual A"})") << 0
                          << "Requested parameter update would create a broken pipe state.";
    QTest::newRow("one that would refresh a view")
        << "CC LFO" << QByteArray(R"({"14Bit": true})") << 1 << "";
}

void ApplyPipeJsonTest::setsParameters()
{
    QFETCH(QString, kind);
    QFETCH(QByteArray, json);
    QFETCH(int, steps);
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync);
    pipe_t input = *pipeFromTypeName("Input");
    // The "loop" row depends on this port; the other rows work with it just as well.
    pipe_set_param(input, 1, 8); // Virtual A
    document.addNewPipe({input, {}, {}}, {}, false);
    const pipe_id_t id = document.getPipeIdAt(
        document.addNewPipe({*pipeFromTypeName(kind), {}, {}}, document.index(0, 1), false));
    const pipe_t before = document.getPipeById(id);
    // Building the document must not count, only the steps that the JSON makes.
    undo.clear();

    const BasePipeNameProvider names;
    QTEST(failure(applyPipeParametersJson(document, id, QJsonDocument::fromJson(json).object(),
                                          DetachedPipeContext(names))),
          "problem");
    QCOMPARE(undo.count(), steps);
    // Takes back every step, so the record must equal the first one again. Where the object was
    // refused there is nothing to undo, and the same comparison shows that the pipe was left
    // alone.
    undo.setIndex(0);
    QCOMPARE(document.getPipeById(id), before);
}

void ApplyPipeJsonTest::ownExportMakesNoStep()
{
    const BasePipeNameProvider names;
    const DetachedPipeContext context(names);
    // Runs over the whole kind table, so a new kind is covered as soon as it is listed there. Its
    // default record is exported and applied to the same pipe: a value that does not survive the
    // way through JSON shows up as an undo step.
    for (const PipeKind &kind : pipeKinds()) {
        DummySync sync;
        QUndoStack undo;
        PipelineModel document(undo, sync);
        document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
        const pipe_id_t id = document.getPipeIdAt(
            document.addNewPipe({kind.makeDefault(), {}, {}}, document.index(0, 1), false));
        undo.clear();
        const QJsonObject own = exportPipeParametersJson(document.getPipeById(id), context).value();
        QCOMPARE(failure(applyPipeParametersJson(document, id, own, context)), QString());
        // A bare count would not tell which kind has failed, so its name goes into the message.
        QVERIFY2(undo.count() == 0, kind.name);
    }
}

void ApplyPipeJsonTest::removesMappingsOfLostParameters()
{
    constexpr std::uint8_t low = 1, ofAnotherKind = 30;
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync);
    document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
    const pipe_id_t id = document.getPipeIdAt(
        document.addNewPipe({*pipeFromTypeName("Equalizer"), {}, {}}, document.index(0, 1), false));
    // Both mappings are accepted at first, although the Equalizer has no parameter 30.
    document.mapParameter(id, 7, {.parameter = low});
    document.mapParameter(id, 8, {.parameter = ofAnotherKind});

    const BasePipeNameProvider names;
    const DetachedPipeContext context(names);
    // An ordinary value leaves the mappings alone, even the one that fits no parameter, so there
    // are still two.
    QVERIFY(applyPipeParametersJson(document, id,
                                    {
                                        {"low", 50}
    },
                                    context));
    QCOMPARE(document.getMappings().countMappings(), 2);
    // Setting the kind does sort them out: the mapping of parameter 30 goes, and one of the two is
    // left.
    QVERIFY(applyPipeParametersJson(document, id,
                                    {
                                        {"kind", "controlChange"}
    },
                                    context));
    QCOMPARE(document.getMappings().countMappings(), 1);
}

QTEST_GUILESS_MAIN(ApplyPipeJsonTest)
#include "apply_pipe_json_test.moc"
