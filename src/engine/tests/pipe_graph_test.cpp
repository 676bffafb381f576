#include "engine/kinds/io_pipes.h"
#include "engine/kinds/tempo_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"

#include <QtTest>

#include <algorithm>

namespace {

std::vector<int> ids(const MidiPipes::Walk &walk)
{
    std::vector<int> found;
    std::ranges::copy(walk.begin(), walk.end(), std::back_inserter(found));
    return found;
}

pipe_t ofKind(int kind)
{
    pipe_t pipe;
    pipe[10] = static_cast<std::uint8_t>(kind);
    return pipe;
}

} // namespace

class PipeGraphTest : public QObject
{
    Q_OBJECT

private slots:
    void listsTimedPipesBehindGenerators();
};

void PipeGraphTest::listsTimedPipesBehindGenerators()
{
    MidiPipes pipes;
    PipeGraph graph(pipes);
    const pipe_id_t oldClock = graph.insertPipe(0, ofKind(kind::clock));
    const pipe_id_t delay = graph.insertPipe(oldClock, ofKind(kind::delay));
    const pipe_id_t newClock = graph.insertPipe(0, ofKind(kind::clock));
    QCOMPARE(ids(pipes.portList(MidiPipes::portlessList)),
             (std::vector<int>{newClock, oldClock, delay}));
    QCOMPARE(ids(pipes.chain(oldClock)), (std::vector<int>{oldClock, delay}));
    QCOMPARE(MidiPipeline(pipes).status(), MidiPipeline::Ok);
}

QTEST_GUILESS_MAIN(PipeGraphTest)
#include "pipe_graph_test.moc"
