/*
 * Computes the preview of an equalizer from its three band gains. With the note number as source,
 * the gain itself is drawn over all notes; with any other, the output over the input, which pitch
 * bend extends to both directions.
 */
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/value_texts.h"
#include "views/properties/preview_graph.h"

#include <algorithm>

namespace {

enum Source { noteNumber, velocity, pitchBend = 5 };

// The parabola through the gains of the three bands.
double gainAt(double x, const pipe_t &pipe)
{
    constexpr double bands[] = {24, 60, 96};
    double gain = 0;
    for (int i = 0; i < 3; ++i) {
        const double next = bands[(i + 1) % 3], last = bands[(i + 2) % 3];
        // Each share is 1 at its own band and 0 at the other two. Halfway between the upper bands,
        // at 78, the shares are -0.125, 0.75 and 0.375. Outside the bands the parabola runs on, so
        // callers clamp the result.
        const double share = (x - next) * (x - last) / ((bands[i] - next) * (bands[i] - last));
        gain += pipe_get_param(pipe, equalizer_param::low + i) / 64.0 * share;
    }
    return gain;
}

QString noteText(int note)
{
    const QString number = QString::number(note);
    if (noteDisplayStyle() == NoteValue::Numbers)
        return number;
    return QString("%1 (%2)").arg(fullNoteText(note), number);
}

// Gains of all notes, with a line where nothing changes.
PreviewGraph gainGraph(const pipe_t &pipe)
{
    // A stored 64 is a gain of 1, and 127 reaches the top of the graph.
    constexpr double neutral = 64 / 127.0; // in gains, as they are stored
    PreviewGraph graph;
    for (int note = 0; note <= 127; ++note)
        graph.curve << QPointF(note / 127.0, std::clamp(gainAt(note, pipe) * neutral, 0.0, 1.0));
    graph.references = {
        {0, neutral, 1, neutral}
    };
    graph.title = "Equalizer Curve";
    graph.first = noteText(0);
    graph.last = noteText(127);
    graph.mark = "100%";
    graph.markHeight = neutral;
    return graph;
}

// Pitch is bent up and down alike, from the centre on.
void mirrorAtCentre(PreviewGraph &graph)
{
    QPolygonF both;
    for (const QPointF &point : graph.curve) {
        // Prepending the mirrored points keeps the curve running from left to right: (1, 1)
        // becomes both (0, 0) and (1, 1).
        both.prepend(QPointF(0.5, 0.5) - point / 2);
        both.append(QPointF(0.5, 0.5) + point / 2);
    }
    graph.curve = both;
    graph.references.emplace_back(0.5, 0, 0.5, 1);
    graph.references.emplace_back(0, 0.5, 1, 0.5);
}

} // namespace

PreviewGraph equalizerGraph(const pipe_t &pipe)
{
    const std::uint32_t source = pipe_get_param(pipe, equalizer_param::source);
    if (source == noteNumber)
        return gainGraph(pipe);

    PreviewGraph graph;
    graph.isSquare = true;
    for (int in = 0; in <= 127; ++in)
        graph.curve << QPointF(in / 127.0, std::clamp(gainAt(in, pipe) * in / 127, 0.0, 1.0));
    graph.references = {
        {0, 0, 1, 1}
    };
    if (source == pitchBend)
        mirrorAtCentre(graph);

    constexpr const char *inputs[] = {"Velocity", "Control Change", "Poly Aftertouch",
                                      "Channel Pressure", "Pitch Bend"};
    // The names start at velocity, as the note number has returned above; pitch bend, 5, takes
    // index 4.
    graph.title = QString("%1 Graph").arg(inputs[source - velocity]);
    graph.first = source == pitchBend ? "-8192" : "0";
    graph.last = graph.mark = source == pitchBend ? "8191" : "127";
    graph.markHeight = 1;
    return graph;
}
