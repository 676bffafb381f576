#include "engine/kinds/io_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"

#include <QtTest>

#include <functional>

namespace {

// The ids that insertion gives in an empty store.
enum : pipe_id_t { input = 1, transpose, output, virtualInput, virtualOutput, tempo, delay };
constexpr port_t midiA = 0, midiB = 1, virtualA = 8, virtualB = 9;

void fill(MidiPipes &pipes)
{
    PipeGraph graph(pipes);
    graph.insertPipe(0, make_input_pipe(virtualB));
    graph.insertPipe(input, make_pipe(kind::transpose, {}));
    graph.insertPipe(transpose, make_output_pipe(virtualA));
    graph.insertPipe(0, make_input_pipe(virtualA));
    graph.insertPipe(virtualInput, make_output_pipe(midiA));
    graph.insertPipe(0, make_pipe(kind::clock, {}));
    graph.insertPipe(tempo, make_pipe(kind::delay, {}));
}

void setByte(MidiPipes &pipes, pipe_id_t id, int byte, int value)
{
    pipe_t record = pipes.pipe(id);
    record[byte] = static_cast<std::uint8_t>(value);
    pipes.setPipe(id, record);
}

} // namespace

using Damage = std::function<void(MidiPipes &)>;
Q_DECLARE_METATYPE(Damage)

class MidiPipelineTest : public QObject
{
    Q_OBJECT

private slots:
    void findsWhatIsWrong_data();
    void findsWhatIsWrong();
};

void MidiPipelineTest::findsWhatIsWrong_data()
{
    QTest::addColumn<Damage>("damage");
    QTest::addColumn<QString>("finding");
    const auto row = [](const char *name, const char *finding, const Damage &damage) {
        QTest::newRow(name) << damage << finding;
    };
    const auto byte = [](pipe_id_t id, int byte, int value) {
        return [=](MidiPipes &pipes) { setByte(pipes, id, byte, value); };
    };
    const auto head = [](int list, pipe_id_t id) {
        return [=](MidiPipes &pipes) { pipes.setPortHead(list, id); };
    };
    constexpr int listLink = 2, chainLink = 11;

    row("nothing", "ok", [](MidiPipes &) {});
    row("no slots", "pipeline storage too small", [](MidiPipes &pipes) { pipes.setCapacity(0); });
    row("fewer slots than pipes", "pipe data is out of bounds",
        [](MidiPipes &pipes) { pipes.setCapacity(delay); });
    row("null pipe in use", "null pipe layout is invalid", byte(0, 10, kind::transpose));
    row("chain leaves the store", "pipe data is out of bounds", byte(transpose, chainLink, 200));
    row("list leaves the store", "pipe data is out of bounds", byte(delay, listLink, 200));
    row("head outside the store", "pipe data is out of bounds", head(midiB, 200));
    row("parameter that looks like a list link", "ok", byte(transpose, listLink, 200));
    row("output with an empty successor", "output pipe is invalid", byte(output, chainLink, 90));
    row("pipe that cannot be listed", "input pipe is invalid", head(midiB, transpose));
    row("input in the list of another port", "input pipe is invalid",
        byte(virtualInput, listLink, input));
    row("list that bites its tail", "pipeline loop detected", byte(delay, listLink, tempo));
    row("chain that bites its tail", "pipe loop detected", byte(transpose, chainLink, transpose));
    row("chain that runs into an empty slot", "ok", byte(delay, chainLink, 90));
    row("loop through virtual ports", "cyclic routing detected", byte(virtualOutput, 0, virtualB));
    row("such a loop with a broken pipe", "ok", [](MidiPipes &pipes) {
        setByte(pipes, virtualOutput, 0, virtualB);
        setByte(pipes, input, 10, 0x40 | kind::input);
    });
}

void MidiPipelineTest::findsWhatIsWrong()
{
    QFETCH(const Damage, damage);
    MidiPipes pipes(100);
    fill(pipes);
    damage(pipes);
    QTEST(QString(pipeline_status_text(MidiPipeline::check(pipes))), "finding");
}

QTEST_GUILESS_MAIN(MidiPipelineTest)
#include "midi_pipeline_test.moc"
