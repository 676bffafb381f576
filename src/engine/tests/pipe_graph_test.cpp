/*
 * Tests how PipeGraph edits the chains, port lists and generator orders that a MidiPipes store
 * holds. Small cases pin down single rules. Then Editor makes random edits, keeps its own model of
 * the chains and compares the store with it after each one, while Mirror, a second store that is
 * fed by the notices of the first, must hold the same bytes. The last test fills stores with
 * random records and links, where the calls must still come to an end and leave a store that can
 * be emptied.
 */
#include "engine/kinds/io_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"

#include <QtTest>

#include <algorithm>
#include <random>

namespace {

using Ids = std::vector<int>;

Ids ids(const MidiPipes::Walk &walk)
{
    Ids found;
    std::ranges::copy(walk.begin(), walk.end(), std::back_inserter(found));
    return found;
}

// The numbers come from one seeded engine, so a seed that a warning names repeats its run with the
// same build.
class Random
{
public:
    explicit Random(int seed) : m_engine(seed) {}

    // Includes highest, which must not be negative.
    int upTo(int highest) { return std::uniform_int_distribution(0, highest)(m_engine); }
    pipe_id_t id() { return static_cast<pipe_id_t>(upTo(255)); }
    // With random bytes the kind, the links and the flags can contradict the place where the pipe
    // is put, and the graph has to sort that out.
    pipe_t record()
    {
        pipe_t pipe;
        for (std::uint8_t &byte : pipe.bytes)
            byte = id();
        return pipe;
    }

private:
    std::mt19937 m_engine;
};

// Follows a store by its notices alone, as the device does.
class Mirror : public MidiPipes, public MidiPipes::IListener
{
public:
    using MidiPipes::MidiPipes;
    virtual ~Mirror() = default;

    void onPipeChanged(pipe_id_t id, const pipe_t &, const pipe_t &after) override
    {
        setPipe(id, after);
    }
    void onParamChanged(pipe_id_t id, ParamIndex param, std::uint32_t value) override
    {
        setParam(id, param, value);
    }
    void onPortHeadChanged(int list, pipe_id_t head) override { setPortHead(list, head); }
    void onGeneratorOrderChanged(pipe_id_t id, std::uint8_t order) override
    {
        setGeneratorOrder(id, order);
    }
    void onCleared() override { clear(); }
    // Each notice is applied as it comes, so their grouping has no meaning here.
    void onBeginUpdate() override {}
    void onEndUpdate() override {}
};

// Edits a store at random as a person could, and knows the chains that must come of it.
class Editor
{
public:
    // Both stores need the same capacity, or the comparison of their data in check() could not
    // hold.
    Editor(int seed, int capacity) : m_random(seed), m_pipes(capacity), m_mirror(capacity)
    {
        m_pipes.setListener(&m_mirror);
    }

    void edit();
    void check() const;

private:
    void startChain();
    void insert(Ids &chain);
    void remove(std::size_t chain);
    void change(pipe_id_t id);

    Random m_random;
    MidiPipes m_pipes;
    Mirror m_mirror;
    // Built from m_pipes and therefore declared after it, as members are initialised in the order
    // of declaration.
    PipeGraph m_graph{m_pipes};
    // What the store should contain: the ids of each chain from head to end. The index of a chain
    // is not its generator order.
    std::vector<Ids> m_chains;
};

void Editor::edit()
{
    // The value just past the last chain stands for a new one, so an empty store gets a chain
    // first. Otherwise one edit in ten removes, four insert and five change something.
    const int chain = m_random.upTo(static_cast<int>(m_chains.size()));
    if (chain == static_cast<int>(m_chains.size()))
        return startChain();
    Ids &ids = m_chains[chain];
    const int action = m_random.upTo(9);
    if (action == 0)
        remove(chain);
    else if (action < 5)
        insert(ids);
    else
        change(static_cast<pipe_id_t>(ids[m_random.upTo(static_cast<int>(ids.size()) - 1)]));
}

void Editor::startChain()
{
    const pipe_t record = m_random.record();
    const bool canStart = record.kind() == kind::input || pipe_has_modifier_mode(record);
    // Has to be asked before the insertion, which takes a slot itself.
    const bool hasRoom = m_graph.freeSlots() > 0;
    const pipe_id_t id = m_graph.insertPipe(0, record);
    QCOMPARE(id != 0, canStart && hasRoom);
    if (id != 0)
        m_chains.push_back({id});
}

void Editor::insert(Ids &chain)
{
    const pipe_t record = m_random.record();
    const bool hasOutput =
        m_pipes.pipe(static_cast<pipe_id_t>(chain.back())).kind() == kind::output;
    if (record.kind() == kind::output && hasOutput)
        return;
    // Index of the last pipe that the new one may follow, with hasOutput counting as 1. In a chain
    // of three that ends in an output it is 3 - 1 - 1 = 1, so the new pipe lands at index 2 at
    // most and the output stays last.
    const int last = static_cast<int>(chain.size()) - 1 - hasOutput;
    const int place = record.kind() == kind::output ? last : m_random.upTo(last);
    const bool canStand = record.kind() != 0 && record.kind() != kind::input;
    const bool hasRoom = m_graph.freeSlots() > 0;
    const pipe_id_t id = m_graph.insertPipe(static_cast<pipe_id_t>(chain[place]), record);
    QCOMPARE(id != 0, canStand && hasRoom);
    if (id != 0)
        chain.insert(chain.begin() + place + 1, id);
}

void Editor::remove(std::size_t chain)
{
    Ids &ids = m_chains[chain];
    const int place = m_random.upTo(static_cast<int>(ids.size()) - 1);
    const auto id = static_cast<pipe_id_t>(ids[place]);
    // The other pipelines close up, as in the grid.
    if (place == 0)
        m_pipes.setGeneratorOrder(id, static_cast<std::uint8_t>(m_chains.size() - 1));
    QVERIFY(m_graph.removePipe(id));
    // A chain goes as a whole with its head; elsewhere just the one pipe goes and its neighbours
    // join.
    if (place == 0)
        m_chains.erase(m_chains.begin() + static_cast<int>(chain));
    else
        ids.erase(ids.begin() + place);
}

void Editor::change(pipe_id_t id)
{
    const int action = m_random.upTo(3);
    if (action == 0) {
        pipe_t record = m_random.record();
        // This byte stays as it is, or the random record could turn a head or an output into
        // another kind of pipe, and the model in m_chains would no longer fit.
        record[10] = m_pipes.pipe(id)[10];
        m_graph.updateRouting(id, record);
    } else if (action == 1) {
        const int last = static_cast<int>(m_chains.size()) - 1;
        m_pipes.setGeneratorOrder(id, static_cast<std::uint8_t>(m_random.upTo(last)));
    } else {
        m_graph.setParam(id, m_random.upTo(70), m_random.upTo(127));
    }
}

void Editor::check() const
{
    QCOMPARE(pipeline_status_text(MidiPipeline::check(m_pipes)), "ok");

    // Slot 0 counts as used although no chain contains it, since an id of 0 means no pipe.
    std::size_t count = 1;
    Ids orders, listed, shouldBeListed;
    for (const Ids &chain : m_chains) {
        QCOMPARE(ids(m_pipes.chain(static_cast<pipe_id_t>(chain.front()))), chain);
        orders.push_back(generator_get_order(m_pipes.pipe(static_cast<pipe_id_t>(chain.front()))));
        std::ranges::copy_if(chain, std::back_inserter(shouldBeListed), [this](int id) {
            return pipe_is_listed(m_pipes.pipe(static_cast<pipe_id_t>(id)));
        });
        count += chain.size();
    }
    QCOMPARE(m_pipes.usedCount(), static_cast<int>(count));

    // The orders must be 0 to n - 1, each once and without gaps, but may be spread over the chains
    // in any way.
    std::ranges::sort(orders);
    for (std::size_t i = 0; i < orders.size(); ++i)
        QCOMPARE(orders[i], static_cast<int>(i));

    // Gathers the ids of all lists, so that a pipe that is missing, listed twice or listed without
    // need shows up in the comparison below.
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        std::ranges::copy(ids(m_pipes.portList(list)), std::back_inserter(listed));
        QCOMPARE(m_mirror.getPortHead(list), m_pipes.getPortHead(list));
    }
    std::ranges::sort(listed);
    std::ranges::sort(shouldBeListed);
    QCOMPARE(listed, shouldBeListed);
    // Compares the whole records, so a change that reached the store without a notice fails here.
    QVERIFY(std::ranges::equal(m_mirror.data(), m_pipes.data()));
}

} // namespace

class PipeGraphTest : public QObject
{
    Q_OBJECT

private slots:
    void givesPipesTheFormOfTheirPlace_data();
    void givesPipesTheFormOfTheirPlace();
    void listsTimedPipesBehindGenerators();
    void sortsSomeOfAList_data();
    void sortsSomeOfAList();
    void marksWhatWouldCloseALoop();
    void movesGenerators_data();
    void movesGenerators();
    void turnsOctavesAroundOnTheDevice();
    void keepsLinksWhenARecordIsStored();
    void takesSlotsThatChainsRanInto();
    void staysSoundThroughRandomEdits();
    void survivesAnyContent();
};

void PipeGraphTest::givesPipesTheFormOfTheirPlace_data()
{
    // Bytes 1 and 2 of a generator are its order and list link.
    QTest::addColumn<QByteArray>("record");
    // An empty array means that the pipe is refused in that place, as stored() returns one for an
    // id of 0.
    QTest::addColumn<QByteArray>("asHead");
    QTest::addColumn<QByteArray>("insideChain");
    const auto hex = &QByteArray::fromHex;
    QTest::newRow("clock") << hex("00000000 00000000 0000 0D00")
                           << hex("00010100 00000000 0000 0D00")
                           << hex("00000000 00000000 0200 0D00");
    QTest::newRow("bypassed LFO") << hex("00000000 00040000 0000 8E00")
                                  << hex("00010100 00040000 0000 8E00")
                                  << hex("00000000 00040000 0000 8F00");
    QTest::newRow("LFO that follows the tempo")
        << hex("00000000 60000000 2000 0F00") << hex("00010100 00040000 0000 0E00")
        << hex("00000000 60000000 2000 0F00");
    QTest::newRow("CC table") << hex("00000000 00000000 0000 2200")
                              << hex("00010100 00000000 0000 2200")
                              << hex("00000080 00000000 0000 2200");
    QTest::newRow("NRPN that was a head")
        << hex("00050700 00000000 0000 2500") << hex("00010100 00000000 0000 2500")
        << hex("0083A300 00000000 1000 2500");
    QTest::newRow("NRPN with controllers of its own")
        << hex("00050700 00000000 1000 2500") << hex("00010100 00000000 0000 2500")
        << hex("00050700 00000000 1000 2500");
    QTest::newRow("transpose") << hex("00050700 00000000 0000 0500") << QByteArray()
                               << hex("00050700 00000000 0000 0500");
    QTest::newRow("input") << hex("00000000 00000000 0000 0100")
                           << hex("00010000 00000000 0000 0100") << QByteArray();
}

void PipeGraphTest::givesPipesTheFormOfTheirPlace()
{
    QFETCH(const QByteArray, record);
    pipe_t pipe;
    std::ranges::copy(record, pipe.bytes.begin());
    // Each call works in a fresh store, where the CC pipe takes slot 1 and order 0. With asHead
    // the record starts a second chain and gets order 1, otherwise it goes behind the CC pipe.
    const auto stored = [&pipe](bool asHead) {
        MidiPipes pipes;
        PipeGraph graph(pipes);
        const pipe_id_t head = graph.insertPipe(0, make_pipe(kind::cc, {}));
        const pipe_id_t id = graph.insertPipe(asHead ? 0 : head, pipe);
        const pipe_t &result = pipes.pipe(id);
        return id == 0
                   ? QByteArray()
                   : QByteArray(reinterpret_cast<const char *>(result.bytes.data()), sizeof result);
    };
    QTEST(stored(true), "asHead");
    QTEST(stored(false), "insideChain");
}

void PipeGraphTest::listsTimedPipesBehindGenerators()
{
    MidiPipes pipes;
    PipeGraph graph(pipes);
    const pipe_id_t oldClock = graph.insertPipe(0, make_pipe(kind::clock, {}));
    const pipe_id_t delay = graph.insertPipe(oldClock, make_pipe(kind::delay, {}));
    const pipe_id_t newClock = graph.insertPipe(0, make_pipe(kind::clock, {}));
    // The new clock goes to the front, and the delay stays behind both generators although it was
    // inserted before that clock.
    QCOMPARE(ids(pipes.portList(MidiPipes::portlessList)), (Ids{newClock, oldClock, delay}));
}

void PipeGraphTest::sortsSomeOfAList_data()
{
    QTest::addColumn<std::vector<pipe_id_t>>("order");
    QTest::addColumn<Ids>("after"); // 5, 4, 3, 2, 1 before
    using Order = std::vector<pipe_id_t>;
    QTest::newRow("all") << Order{2, 1, 5, 3, 4} << Ids{2, 1, 5, 3, 4};
    // Pipes 1, 3 and 5 hold the first, third and fifth place of 5, 4, 3, 2, 1 in reverse, and
    // share out just these places again.
    QTest::newRow("others keep their places") << Order{1, 3, 5} << Ids{1, 4, 3, 2, 5};
    QTest::newRow("pipes that are not there") << Order{1, 0, 9, 2} << Ids{5, 4, 3, 1, 2};
    QTest::newRow("none") << Order{} << Ids{5, 4, 3, 2, 1};
}

void PipeGraphTest::sortsSomeOfAList()
{
    QFETCH(const std::vector<pipe_id_t>, order);
    MidiPipes pipes;
    PipeGraph graph(pipes);
    // A new input goes to the front of its port list, which gives 5, 4, 3, 2, 1 before the
    // sorting.
    for (int i = 0; i < 5; ++i)
        graph.insertPipe(0, make_input_pipe(3));
    graph.sortList(3, order);
    QTEST(ids(pipes.portList(3)), "after");
}

void PipeGraphTest::marksWhatWouldCloseALoop()
{
    constexpr port_t midiA = 0, virtualA = 8, virtualB = 9;
    MidiPipes pipes;
    PipeGraph graph(pipes);
    const pipe_id_t input = graph.insertPipe(0, make_input_pipe(midiA));
    const pipe_id_t output = graph.insertPipe(input, make_output_pipe(virtualA));
    const pipe_id_t other = graph.insertPipe(0, make_input_pipe(virtualA));
    graph.insertPipe(other, make_output_pipe(virtualB));

    // An own loop, one through the other chain, and none.
    graph.setParam(input, 1, virtualA);
    QVERIFY(pipes.pipe(input).isBroken());
    QCOMPARE(ids(pipes.portList(virtualA)), (Ids{input, other}));
    // Now the loop takes both chains: in at port 9 and out at 8, then in at 8 and out at 9 again.
    graph.setParam(input, 1, virtualB);
    QVERIFY(pipes.pipe(input).isBroken());
    QVERIFY(!graph.loopsForChain(output)[virtualA]);
    QVERIFY(graph.loopsForChain(output)[virtualB + 1]);
    QVERIFY(!graph.loopsForOutput(input)[virtualB]);
    QVERIFY(graph.loopsForOutput(input)[midiA]);
    graph.setParam(input, 1, midiA);
    QVERIFY(!pipes.pipe(input).isBroken());
    QCOMPARE(MidiPipeline::check(pipes), MidiPipeline::Ok);
}

void PipeGraphTest::movesGenerators_data()
{
    QTest::addColumn<Ids>("before");
    QTest::addColumn<int>("moved");
    QTest::addColumn<int>("order");
    QTest::addColumn<Ids>("after");
    // The last pipe goes from 3 to 1, so those at 1 and 2 move on to 2 and 3.
    QTest::newRow("up") << Ids{0, 1, 2, 3} << 3 << 1 << Ids{0, 2, 3, 1};
    QTest::newRow("down") << Ids{0, 1, 2, 3} << 0 << 2 << Ids{2, 0, 1, 3};
    // Nobody holds order 2, so the others keep theirs: 0, 1, 3 becomes 0, 1, 2.
    QTest::newRow("onto a gap") << Ids{0, 1, 3} << 2 << 2 << Ids{0, 1, 2};
}

void PipeGraphTest::movesGenerators()
{
    QFETCH(const Ids, before);
    QFETCH(const int, moved);
    QFETCH(const int, order);
    MidiPipes pipes;
    for (std::size_t i = 0; i < before.size(); ++i) {
        pipe_t pipe = make_input_pipe(0);
        // Byte 1 is the order. Writing it straight into the store makes a gap possible, as the
        // third row needs.
        pipe[1] = static_cast<std::uint8_t>(before[i]);
        pipes.setPipe(static_cast<pipe_id_t>(i + 1), pipe);
    }
    pipes.setGeneratorOrder(static_cast<pipe_id_t>(moved + 1), static_cast<std::uint8_t>(order));
    Ids after;
    for (std::size_t i = 0; i < before.size(); ++i)
        after.push_back(generator_get_order(pipes.pipe(static_cast<pipe_id_t>(i + 1))));
    QTEST(after, "after");
}

void PipeGraphTest::turnsOctavesAroundOnTheDevice()
{
    struct Device final : Mirror {
        void onParamChanged(pipe_id_t id, ParamIndex param, std::uint32_t value) override
        {
            // A plain change from 4 octaves to -4 gets lost on this device: it holds 12 and
            // receives 4, and 4 + 8 = 12 looks like no change. A single notice with the new value
            // is therefore not enough.
            if (pipe_get_param(pipe(id), param) != value + 8) // it has these octaves: no change
                Mirror::onParamChanged(id, param, value);
        }
    } device;
    MidiPipes pipes;
    pipes.setListener(&device);
    PipeGraph graph(pipes);
    const pipe_id_t id =
        graph.insertPipe(graph.insertPipe(0, make_input_pipe(0)), make_pipe(kind::arpeggiator, {}));
    // As unsigned numbers -4 and -7 wrap around, and adding 8 wraps them back to 4 and 1.
    for (const std::uint32_t octaves : {4, -4, 4, 1, -7}) {
        graph.setParams(id, {
                                {7, octaves + 8}
        });
        QCOMPARE(pipe_get_param(device.pipe(id), 7), octaves + 8);
    }
}

// An undone edit brings back a record from when the pipes behind it had other numbers.
void PipeGraphTest::keepsLinksWhenARecordIsStored()
{
    MidiPipes pipes;
    PipeGraph graph(pipes);
    const pipe_id_t input = graph.insertPipe(0, make_input_pipe(3));
    const pipe_id_t delay = graph.insertPipe(input, make_pipe(kind::delay, {}));
    const pipe_id_t second = graph.insertPipe(0, make_input_pipe(3));
    pipe_t record = make_input_pipe(3);
    pipe_set_bypassed(record, true);
    // A link from another time: slot 77 is empty here, and taking it over would cut the delay off
    // from the chain.
    record.setNext(77);
    graph.updateRouting(input, record);
    graph.updateRouting(second, record);
    QVERIFY(pipe_is_bypassed(pipes.pipe(input)));
    QCOMPARE(ids(pipes.chain(input)), (Ids{input, delay}));
    QCOMPARE(ids(pipes.portList(3)), (Ids{second, input}));
    QCOMPARE(generator_get_order(pipes.pipe(second)), 1);
}

void PipeGraphTest::takesSlotsThatChainsRanInto()
{
    MidiPipes pipes;
    PipeGraph graph(pipes);
    const pipe_id_t input = graph.insertPipe(0, make_input_pipe(0));
    const pipe_id_t transpose = graph.insertPipe(input, make_pipe(kind::transpose, {}));
    pipe_t record = pipes.pipe(transpose);
    // Slot 3 is still empty, so the chain ends there and the check accepts it.
    record.setNext(3);
    pipes.setPipe(transpose, record);
    QCOMPARE(MidiPipeline::check(pipes), MidiPipeline::Ok);

    QCOMPARE(graph.insertPipe(input, make_pipe(kind::limiter, {})), 3);
    // The limiter got slot 3, to which the transpose still pointed. That old link must go, or the
    // chain would run in a circle from 3 to the transpose and back.
    QCOMPARE(ids(pipes.chain(input)), (Ids{input, 3, transpose}));
}

void PipeGraphTest::staysSoundThroughRandomEdits()
{
    for (int seed = 0; seed < 40; ++seed) {
        // Every other run has just 24 slots, few enough for the edits to meet a full store.
        Editor editor(seed, seed % 2 ? MidiPipes::maxSlots : 24);
        for (int i = 0; i < 500; ++i) {
            editor.edit();
            editor.check();
            // A failed QCOMPARE in Editor returns from that method alone, so the loop has to ask
            // for itself and stop at the first bad edit.
            if (QTest::currentTestFailed())
                return qWarning("seed %d, edit %d", seed, i);
        }
    }
}

void PipeGraphTest::survivesAnyContent()
{
    for (int seed = 0; seed < 2000; ++seed) {
        Random random(seed);
        MidiPipes pipes(random.upTo(MidiPipes::maxSlots));
        // Goes straight into the store, without PipeGraph to put anything right, so links may form
        // circles or lead outside.
        for (int id = 0; id < pipes.capacity(); ++id)
            pipes.setPipe(static_cast<pipe_id_t>(id), random.record());
        for (int list = 0; list < MidiPipes::listCount; ++list)
            pipes.setPortHead(list, random.id());

        PipeGraph graph(pipes);
        for (int i = 0; i < 20; ++i) {
            // Circular links could keep a walk going for ever; it may not visit more pipes than
            // there are slots.
            QVERIFY(static_cast<int>(ids(pipes.chain(random.id())).size()) <= pipes.capacity());
            QVERIFY(static_cast<int>(ids(pipes.portList(i)).size()) <= pipes.capacity());
            graph.loopsForChain(random.id());
            graph.loopsForOutput(random.id());
            graph.removePipe(random.id());
            graph.insertPipe(random.upTo(1) ? random.id() : 0, random.record());
            graph.updateRouting(random.id(), random.record());
            graph.setParam(random.id(), random.upTo(70), random.upTo(255));
            pipes.setGeneratorOrder(random.id(), random.id());
            MidiPipeline::check(pipes);
        }
        for (int id = 1; id < pipes.capacity(); ++id)
            graph.removePipe(static_cast<pipe_id_t>(id));
        // Whatever the links were, removing each id in turn must leave nothing but slot 0.
        QCOMPARE(pipes.usedCount(), 1);
    }
}

QTEST_GUILESS_MAIN(PipeGraphTest)
#include "pipe_graph_test.moc"
