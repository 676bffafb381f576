/*
 * Checks the short texts that stand for a pipe: pipeSummary for its settings, and pipeLabel with
 * names taken from the context. The summary test is driven by a table in which a row starts from a
 * kind's default pipe, applies parameter changes in order and states the expected text. The other
 * tests swap what the context supplies or change the global note display. The expected note names
 * rely on that display being MiddleC4, so the test that changes it has to put it back.
 */
#include "model/pipes/pipe_summary.h"

#include "engine/pipe_kind.h"
#include "model/document/pipeline_model.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"
#include "model/pipes/value_texts.h"

#include <QScopeGuard>
#include <QTest>

namespace {

// Answers LEAD for whatever port is asked, so the label shows whether the context's provider was
// consulted; the built-in provider yields A for the same pipe.
struct NamedPorts final : IPipeNameProvider {
    QString portName(int *origin, PortDir, port_t, int) const override
    {
        *origin = Preset;
        return "LEAD";
    }
};

} // namespace

namespace {

const BasePipeNameProvider builtInNames;
const DetachedPipeContext detached(builtInNames);

} // namespace

class PipeSummaryTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }

    void tellsWhatAPipeDoes_data();
    void tellsWhatAPipeDoes();
    void callsPortsByTheirNames();
    void asksTheCatalogForParameters();
    void namesKeysByTheirLetters();
};

void PipeSummaryTest::tellsWhatAPipeDoes_data()
{
    using Params = std::vector<std::pair<int, int>>;
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<QString>("summary");
    const auto row = [](const char *kind, const Params &params, const char *summary) {
        pipe_t pipe = *pipeFromTypeName(kind);
        // The order counts: the Delay row sets parameter 7 to 0 before parameter 1 to 625, because
        // leaving the clock replaces the delay time.
        for (const auto &[param, value] : params)
            pipe_set_param(pipe, param, value);
        // The row's tag should stay on one line, so simplified() turns line breaks into spaces.
        // Passing the text as an argument keeps a % in it from being read as a format.
        QTest::addRow("%s: %s", kind, QString(summary).simplified().toUtf8().constData())
            << pipe << QString::fromUtf8(summary);
    };

    // clang-format off
    row("Input", {{1, 5}}, "USB B");
    row("Output", {{1, 15}}, "Virtual H");
    row("Note Remap", {{1, 36}, {2, 59}, {3, 60}}, "C2 to B3\n→ from C4");
    row("Note Remap", {{3, 127}, {4, 0}}, "all notes\n→ G9 to C-1");
    // Channels are stored from 0 and shown from 1, so 0 reads 1 and 15 reads 16.
    row("Channel Remap", {{2, 0}, {3, 15}}, "1-1\n→ 16-16");
    row("CC Remap", {{1, 7}}, "7-127\n→ 0-127");
    row("Filter", {}, "Off");
    row("Filter", {{1, 1}, {13, 1}}, "Drop Note On, Clock");
    row("Filter", {{1, 1}, {2, 1}, {3, 1}, {4, 1}}, "Drop 4 types");
    row("Transpose", {{1, 7}}, "+7");
    row("Transpose", {{1, -12}}, "-12");
    row("Velocity Amp", {{1, 128}}, "50%");
    row("Tempo Divider", {{1, 3}}, "1 / 3");
    row("Sync Delay", {{1, -2}}, "-2 clocks");
    // One step is 0.32 ms: 25 x 0.32 = 8.
    row("Sync Delay Ms", {{1, 25}}, "8.00 ms");
    row("Harmonizer", {}, "None");
    row("Harmonizer", {{1, 4}, {3, -5}}, "+4, -5");
    row("Scale Remap", {{16, 2}}, "D Chromatic");
    row("Micro Scale", {{1, 3}}, "Slot 4");
    row("Clock", {{1, 3840}}, "120.0 BPM");
    row("Clock", {{2, 0}}, "120.0 BPM\nStopped");
    row("CC LFO", {{1, 74}, {3, 2560}}, "CC 74\nSine\n2.5 Hz");
    // With 24 clocks to a quarter note, 96 clocks make one bar of four quarters.
    row("CC LFO", {{12, 1}, {3, 96}}, "CC 3\nSine\n1 bar");
    row("Sustain", {{2, 3}}, "Sostenuto");
    row("Channel Filter", {}, "Off");
    row("Channel Filter", {{1, 1}, {2, 1}, {3, 1}}, "Drop 1-3");
    row("Limiter", {{2, 10}, {3, 90}}, "Velocity\n10-90");
    row("Transform", {}, "Note On\n→ CC");
    row("Transform", {{1, 3}}, "Note On\n→ Drop");
    row("Dispatcher", {{16, 0}, {17, 2}}, "Ping Pong\nCh. 1-15");
    row("Chance", {{2, 30}}, "30%");
    row("Chance", {{6, 1}}, "Velocity");
    row("Randomizer", {{2, 5}, {3, 8}}, "Velocity\n-8 / +5");
    row("Equalizer", {{1, 32}}, "Velocity\n(Note #)\n50/100/100%");
    row("Rescale", {{1, 1}, {5, 64}}, "CC\n0-127\n→ 0-64");
    // Bit 7 stands beside the note number in the lower seven bits, so 0x80 | 36 still reads as C2.
    row("Note Range Filter", {{1, 1}, {2, 2}, {3, 0x80 | 36}, {4, 48}}, "Drop\nC2 to C3");
    row("Note Range Filter", {{1, 0}, {2, 2}, {3, 0x80}, {4, 59}}, "Pass\nup to B3");
    // Without ranges, dropping affects nothing and reads Off, while passing nothing, as in the
    // next row, reads Drop all.
    row("Note Range Filter", {{1, 1}, {2, 0}}, "Off");
    row("CC Range Filter", {{1, 0}, {2, 0}}, "Drop all");
    row("CC Range Filter", {{1, 0}, {2, 1}, {3, 7}}, "Pass 7");
    // Bits 0 and 15 of the mask are channels 1 and 16.
    row("Channel Range Filter", {{2, 0x8001}}, "Drop 1, 16");
    row("Note Repeater", {{1, 24}}, "1/4");
    row("Arpeggiator", {{6, 1}}, "Down\n1/8");
    row("Delay", {{7, 0}, {1, 625}, {3, 2}}, "200 ms\n× 2");
    row("Delay", {{6, 1}}, "1/4T\n× ∞");
    row("Note Length", {{4, 0}, {1, 150}}, "150 ms");
    row("CC Table", {{17, 9}, {8, 99}}, "Ch. 10\n0, 1, 2, 3, 4, 5, 6, 99");
    row("CC", {{1, 7}}, "CC 7");
    row("CC", {{2, 39}, {16, 1}}, "CC 39");
    row("CC RPN", {{2, 2}}, "RPN 2");
    // The two parameters combine to 1 x 128 + 2 = 130.
    row("CC NRPN", {{1, 1}, {2, 2}}, "NRPN 130");
    row("Note to Degree", {{16, 9}}, "A: 7 White Keys (Major)");
    row("Degree to Note", {}, "C: 7 White Keys (Major)");
    // clang-format on
}

void PipeSummaryTest::tellsWhatAPipeDoes()
{
    QFETCH(pipe_t, pipe);
    QTEST(pipeSummary(pipe, detached), "summary");
}

void PipeSummaryTest::callsPortsByTheirNames()
{
    const pipe_t input = *pipeFromTypeName("Input");
    QCOMPARE(pipeLabel(input, detached), "MIDI A");
    QCOMPARE(pipeLabel(input, DetachedPipeContext(NamedPorts())), "MIDI LEAD");
}

void PipeSummaryTest::asksTheCatalogForParameters()
{
    struct Catalog final : IParameterCatalog {
        std::optional<Product> productNames(std::uint16_t) const override { return {}; }
        std::optional<std::uint16_t> productIdByName(const Product &) const override { return {}; }
        QString errorString() const override { return {}; }
        Result<QJsonArray> queryByTypeAndProduct(const QString &, std::uint16_t) const override
        {
            return {};
        }
        QString parameterNameForPipe(const pipe_t &) const override { return "Cutoff"; }
    };
    const Catalog catalog;
    QCOMPARE(pipeLabel(*pipeFromTypeName("CC NRPN"),
                       DetachedPipeContext(builtInNames, nullptr, &catalog)),
             "CC NRPN\nCutoff");
}

void PipeSummaryTest::namesKeysByTheirLetters()
{
    // QCOMPARE returns from the function when it fails, so the guard is what restores the display
    // for tests that run later.
    const auto restore = qScopeGuard([] { setNoteValueDisplay(NoteValue::MiddleC4); });
    setNoteValueDisplay(NoteValue::Numbers);
    QCOMPARE(pipeSummary(*pipeFromTypeName("Scale Remap"), detached), "C Chromatic");
}

QTEST_MAIN(PipeSummaryTest)
#include "pipe_summary_test.moc"
