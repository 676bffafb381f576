/*
 * Paints an LFO's cycles or an Equalizer's curve on a yellow ground. createPipePreview() makes the
 * widget for the kinds that have a picture; setPipe() and reset() then replace its two inputs, the
 * record and the random seed, and ask for a repaint. Each paint works out the graph anew, fits the
 * plot between the texts, and draws the curve before the labels.
 */
#include "views/properties/pipe_preview.h"

#include "base/zoom.h"
#include "views/properties/preview_graph.h"

#include <QPainter>
#include <QRandomGenerator>

#include <algorithm>

namespace {

constexpr QColor background(255, 228, 83);

// Leaves room for the texts around it.
QRectF plotArea(const PreviewGraph &graph, const QRectF &widget, const QFontMetricsF &font)
{
    const double line = font.height(), markWidth = font.horizontalAdvance(graph.mark) + line / 2;
    const QRectF room = widget.adjusted(line / 2, 1.75 * line, -line / 2 - markWidth, -1.5 * line);
    if (!graph.isSquare)
        return room;
    // A square is centred in the widget, not in the room, so the width of the mark is taken off
    // once more for the left side. With a line of 16, a mark width of 28 and a widget of 200 by
    // 200, the room is 156 by 148 and the side 128. The lower bound of 0 is for tiny widgets.
    const double side = std::max(0.0, std::min(room.height(), room.width() - markWidth));
    return {widget.center().x() - side / 2, room.center().y() - side / 2, side, side};
}

void drawTexts(QPainter &painter, const PreviewGraph &graph, const QRectF &plot)
{
    const QRectF widget = painter.window();
    const double line = painter.fontMetrics().height(), gap = line / 4;
    // Heights count upwards but pixels downwards: with the bottom at 176, a plot height of 148 and
    // markHeight 0.5, the mark sits at 102.
    const double bottom = plot.bottom() + gap,
                 mark = plot.bottom() - graph.markHeight * plot.height();
    painter.drawText(widget.adjusted(0, gap, 0, 0), Qt::AlignHCenter, graph.title);
    painter.drawText(QRectF(plot.left(), bottom, plot.width(), line), Qt::AlignLeft, graph.first);
    painter.drawText(QRectF(plot.left(), bottom, plot.width(), line), Qt::AlignRight, graph.last);
    painter.drawText(QRectF(plot.right() + gap, mark - line / 2, widget.width(), line),
                     Qt::AlignLeft, graph.mark);
}

void drawCurve(QPainter &painter, const PreviewGraph &graph, const QRectF &plot, double scale)
{
    QTransform toPlot;
    // Points are scaled first and then moved, and the negative height turns the picture upright.
    // Mapping the points, not the painter, keeps the pens equally wide in both directions.
    toPlot.translate(plot.left(), plot.bottom());
    toPlot.scale(plot.width(), -plot.height());

    painter.setPen(QPen(Qt::gray, scale, Qt::DashLine));
    for (const QLineF &line : graph.references)
        painter.drawLine(toPlot.map(line));

    // White alone would hardly show on yellow.
    const QPolygonF curve = toPlot.map(graph.curve);
    const double width = 3 * scale, edge = scale;
    // The margin keeps a curve along the border whole, while one that leaves the plot cannot run
    // through the texts.
    painter.setClipRect(plot.adjusted(-width, -width, width, width));
    for (const auto &[color, penWidth] : {std::pair(background.darker(180), width + 2 * edge),
                                          std::pair(QColor(Qt::white), width)}) {
        painter.setPen(QPen(color, penWidth, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.drawPolyline(curve);
    }
    // The texts lie outside the plot and would be cut off otherwise.
    painter.setClipping(false);
}

} // namespace

PipePreview::PipePreview(const pipe_t &pipe) : m_pipe(pipe)
{
    // Qt no longer clears the ground, so paintEvent() must fill the whole widget.
    setAttribute(Qt::WA_OpaquePaintEvent);
    reset();
}

void PipePreview::setPipe(const pipe_t &pipe)
{
    m_pipe = pipe;
    update();
}

void PipePreview::reset()
{
    QRandomGenerator::global()->fillRange(m_seed.data(), m_seed.size());
    update();
}

// The table above does not grow with the zoom either, and needs its place.
QSize PipePreview::minimumSizeHint() const { return QSize(127, 200) * screenScale(this); }

void PipePreview::paintEvent(QPaintEvent *)
{
    // Whatever is not an Equalizer is drawn as an LFO, so setPipe() should get only kinds that
    // createPipePreview() accepts.
    const PreviewGraph graph =
        m_pipe.kind() == kind::equalizer ? equalizerGraph(m_pipe) : lfoGraph(m_pipe, m_seed);
    const QRectF plot = plotArea(graph, rect(), fontMetrics());
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillRect(rect(), background);
    drawCurve(painter, graph, plot, screenScale(this));
    painter.setPen(Qt::black);
    drawTexts(painter, graph, plot);
}

PipePreview *createPipePreview(const pipe_t &pipe)
{
    // The widget is made without a parent, and the caller has to take it over.
    switch (pipe.kind()) {
    case kind::lfoSource:
    case kind::lfoModifier:
    case kind::equalizer:
        return new PipePreview(pipe);
    default:
        return nullptr;
    }
}
