#pragma once

#include "engine/kinds/io_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"
#include "testing/engine_host.h"
#include "testing/event_text.h"

#include <QtTest>

// Plays events through the chains of a preset. The script and the answer are both lists of events
// (event_text.h), like "on 60, wait 100, off 60, clock*24". In the script may stand, too:
//   wait N          N steps of 320 microseconds
//   set P V [ID]    parameter P becomes V
//   turn P V [ID]   a controller that is mapped to parameter P moves to V (0-127)
//   get P [ID]      answers with the parameter: "P=V"
//   draw N          the next random number
// Pipes have their place in the chains as ID. Without one it is the first that is no Input pipe.
class PipePlayer final : private IMidiEventTransport
{
public:
    explicit PipePlayer(const std::vector<std::vector<pipe_t>> &chains)
        : m_subject(chains[0][0].kind() == kind::input ? 2 : 1)
    {
        PipeGraph graph(preset);
        for (const std::vector<pipe_t> &chain : chains) {
            pipe_id_t last = 0;
            for (const pipe_t &pipe : chain)
                last = graph.insertPipe(last, pipe);
        }
        pipeline.validate();
    }

    QString play(const QString &script)
    {
        m_played.clear();
        for (const QString &step : script.split(',', Qt::SkipEmptyParts)) {
            const QStringList repeated = step.split('*');
            for (int i = repeated.value(1, "1").toInt(); i > 0; --i)
                playStep(repeated.first().simplified());
        }
        return collapsed(m_played).join(", ");
    }

    EngineHost host;
    HeapPipes preset{MidiPipes::maxSlots, 100};
    MidiPipeline pipeline{preset, host, *this};

private:
    void playStep(const QString &step)
    {
        const QStringList words = step.split(' ');
        const int first = words.value(1).toInt(), second = words.value(2).toInt();
        const auto pipe = [&](int place) {
            return words.size() > place ? static_cast<pipe_id_t>(words[place].toInt()) : m_subject;
        };
        if (words.first() == "wait")
            wait(first);
        else if (words.first() == "set")
            pipeline.setParam(pipe(3), first, second);
        else if (words.first() == "turn")
            turn(pipe(3), first, second);
        else if (words.first() == "get")
            m_played << QString("%1=%2").arg(first).arg(int(pipeline.getParam(pipe(2), first)));
        else if (words.first() == "draw")
            host.draws.push_back(first);
        else
            pipeline.processEvent(event_text::parse(step));
    }

    void wait(int steps)
    {
        for (; steps > 0; --steps) {
            ++host.ticks;
            pipeline.tick(1);
        }
    }

    void turn(pipe_id_t pipe, ParamIndex param, int value)
    {
        constexpr int port = 15, channel = 15;
        preset.addMapping(pipe, param, port, channel, param, ParamMapping::Scale,
                          ParamMapping::ControlChange, true);
        pipeline.processEvent(midi_event_t::controlChange(channel, param, value).withCable(port));
    }

    void send(const midi_event_t &event) override
    {
        if (host.ticks != m_lastPlayed)
            m_played << "wait " + QString::number(host.ticks - m_lastPlayed);
        m_lastPlayed = host.ticks;
        m_played << event_text::print(event);
    }

    static QStringList collapsed(const QStringList &steps)
    {
        QStringList shorter;
        for (int i = 0, same = 0; i < steps.size(); i += same) {
            for (same = 1; i + same < steps.size() && steps[i + same] == steps[i];)
                ++same;
            shorter << (same == 1 ? steps[i] : steps[i] + '*' + QString::number(same));
        }
        return shorter;
    }

    const pipe_id_t m_subject;
    std::uint64_t m_lastPlayed = 0;
    QStringList m_played;
};

inline pipe_t with(pipe_t pipe, std::initializer_list<std::pair<ParamIndex, std::uint32_t>> params)
{
    for (const auto &[param, value] : params)
        pipe_set_param(pipe, param, value);
    return pipe;
}

// Tables of scripts: each row plays one through a pipe that stands between port 0 and port 0, or
// starts the chain if it makes events itself.
struct PlayedRow {
    const char *name;
    pipe_t pipe;
    const char *in, *out;
};
Q_DECLARE_METATYPE(PlayedRow)

inline void addPlayedRows(std::initializer_list<PlayedRow> rows)
{
    QTest::addColumn<PlayedRow>("row");
    for (const PlayedRow &row : rows)
        QTest::newRow(row.name) << row;
}

inline void playRow()
{
    QFETCH(const PlayedRow, row);
    std::vector<pipe_t> chain{row.pipe, make_output_pipe(0)};
    if (!pipe_is_generator(row.pipe))
        chain.insert(chain.begin(), make_input_pipe(0));
    QCOMPARE(PipePlayer({chain}).play(row.in), QString(row.out));
}
