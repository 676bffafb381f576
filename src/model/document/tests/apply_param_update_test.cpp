/*
 * Tests applyParamUpdate on a small document: which mappings outlast an edit, and that a refused
 * edit leaves the pipe as it was before any preview. Each test builds its own OnePipe, changes the
 * document through it and compares records, mappings or port lists afterwards.
 */
#include "model/document/apply_param_update.h"

#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "testing/failure.h"

#include <QTest>

namespace {

// A document with one pipeline: an Input and, behind it, a pipe of the given kind, whose number is
// in `id`.
struct OnePipe {
    explicit OnePipe(const char *kind)
    {
        document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
        // Cell (0, 1) is the place right behind the Input, which therefore has to be added first.
        const QModelIndex cell =
            document.addNewPipe({*pipeFromTypeName(kind), {}, {}}, document.index(0, 1), false);
        id = document.getPipeIdAt(cell);
    }
    pipe_t record() const { return document.getPipeById(id); }
    ParamUpdate update(ParamIndex param, std::uint32_t value) const
    {
        // Carries the record as it is at the time of the call. An update made before a later
        // change still has the old one, which refusedEditBringsNoPipeBack needs.
        ParamUpdate update(param, value);
        update.pipe = record();
        return update;
    }
    void map(ParamIndex param)
    {
        ParamMapping mapping;
        mapping.parameter = static_cast<std::uint8_t>(param);
        document.mapParameter(id, 7, mapping);
    }
    QVector<int> mapped() const
    {
        QVector<int> params;
        for (const auto &info : document.getMappings().mappingsOfPipe(id))
            params << info.mapping.parameter;
        return params;
    }

    DummySync sync;
    QUndoStack undo;
    // Built from the two members above, so it must stay below them: members are made in this order
    // and destroyed in reverse.
    PipelineModel document{undo, sync};
    pipe_id_t id;
};

} // namespace

class ApplyParamUpdateTest : public QObject
{
    Q_OBJECT

private slots:
    void removesMappingsOfLostParameters_data();
    void removesMappingsOfLostParameters();
    void refusedEditLeavesThePipeAsItWas();
    void refusedEditLeavesAnInputAtItsPort();
    void refusedEditBringsNoPipeBack();
};

void ApplyParamUpdateTest::removesMappingsOfLostParameters_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<int>("edited");
    QTest::addColumn<int>("mapped");
    QTest::addColumn<bool>("stays");
    QTest::newRow("a parameter that it has") << "Equalizer" << 4 << 1 << true;
    // Same edit as in the row above, but parameter 30 is none of the Equalizer's, so its mapping
    // has to go.
    QTest::newRow("one that it lacks") << "Equalizer" << 4 << 30 << false;
    // The edit of parameter 16 changes the resolution, and parameter 2 is there again afterwards.
    // Its mapping must not be lost on the way.
    QTest::newRow("one that comes back at another resolution") << "CC" << 16 << 2 << true;
}

void ApplyParamUpdateTest::removesMappingsOfLostParameters()
{
    QFETCH(QString, kind);
    QFETCH(int, edited);
    QFETCH(int, mapped);
    QFETCH(bool, stays);
    OnePipe pipe(qPrintable(kind));
    pipe.map(mapped);
    ParamUpdate update = pipe.update(edited, 1);
    update.relayout = true;
    QVERIFY(applyParamUpdate(pipe.document, pipe.id, update));
    QCOMPARE(pipe.mapped(), stays ? QVector<int>{mapped} : QVector<int>());
}

void ApplyParamUpdateTest::refusedEditLeavesThePipeAsItWas()
{
    OnePipe pipe("Output");
    const pipe_t before = pipe.record();
    constexpr std::uint32_t virtualPort = 8;
    // The Input now listens at port 8, so an Output that sends to 8 closes a loop, while the
    // preview's port 9 does not.
    pipe.document.setPipeParameter(pipe.document.getPipeIdAt(pipe.document.index(0, 0)),
                                   pipe.document.getPipeById(1), 1, virtualPort);
    ParamUpdate preview = pipe.update(1, virtualPort + 1);
    preview.live = true;
    QVERIFY(applyParamUpdate(pipe.document, pipe.id, preview));
    // Makes sure that the preview has really changed the record; otherwise the last comparison
    // would prove nothing.
    QVERIFY(pipe.record() != before);

    // Its output would feed its own input.
    ParamUpdate final = pipe.update(1, virtualPort);
    // The final edit carries the record from before the preview, and that is the state a refusal
    // must bring back, not the previewed one.
    final.pipe = before;
    const QString error =
        failure(applyParamUpdate(pipe.document, pipe.id, final, EditCheck::MustStaySound));
    QVERIFY(error.startsWith("Requested parameter update would create a broken pipe state"));
    QCOMPARE(pipe.record(), before);
}

// The store lists inputs by port: events find them there.
void ApplyParamUpdateTest::refusedEditLeavesAnInputAtItsPort()
{
    constexpr ParamIndex port = 1;
    constexpr std::uint32_t virtualPort = 8;
    OnePipe pipe("Output");
    // The loop from the other side: here the Output sends to 8 already, and the Input is the one
    // to be moved there.
    pipe.document.setPipeParameter(pipe.id, pipe.record(), port, virtualPort);
    const pipe_id_t input = pipe.document.getPipeIdAt(pipe.document.index(0, 0));
    const pipe_t before = pipe.document.getPipeById(input);
    // The live edit takes the Input from the list of port 0 to that of port 3.
    QVERIFY(pipe.document.modifyPipeLive(input, ParamUpdate(port, 3).changes));
    QCOMPARE(pipe.document.getPipes().getPortHead(3), input);

    ParamUpdate final(port, virtualPort);
    final.pipe = before;
    // Restoring the record alone would leave the Input in the wrong list. So the heads are checked
    // as well: port 0 has it again and port 3 is empty.
    QVERIFY(!applyParamUpdate(pipe.document, input, final, EditCheck::MustStaySound));
    QCOMPARE(pipe.document.getPipeById(input), before);
    QCOMPARE(pipe.document.getPipes().getPortHead(0), input);
    QCOMPARE(pipe.document.getPipes().getPortHead(3), 0);
}

void ApplyParamUpdateTest::refusedEditBringsNoPipeBack()
{
    OnePipe pipe("Transpose");
    // Taken while the pipe still exists. Once it is removed, applying the update must fail and its
    // number must keep a blank record.
    const ParamUpdate update = pipe.update(1, 5);
    pipe.document.removePipe(pipe.document.index(0, 1));
    QVERIFY(!applyParamUpdate(pipe.document, pipe.id, update));
    QCOMPARE(pipe.record(), pipe_t());
}

QTEST_MAIN(ApplyParamUpdateTest)
#include "apply_param_update_test.moc"
