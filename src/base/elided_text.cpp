/*
 * Lays out each paragraph with QTextLayout and collects lines until their summed spacing reaches
 * the height, then marks the last one if the box is overfull.
 */
#include "base/elided_text.h"

#include <QFontMetrics>
#include <QTextLayout>

QString elidedMultilineText(const QString &text, const QFont &font, const QTextOption &option,
                            const QFontMetrics &metrics, int width, int height)
{
    QStringList lines;
    int used = 0;
    bool isCut = false;
    const QStringList paragraphs = text.split('\n');
    for (const QString &paragraph : paragraphs) {
        QTextLayout layout(paragraph, font);
        layout.setTextOption(option);
        layout.beginLayout();
        for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            line.setLineWidth(width);
            // A line is kept if it starts inside the box: with height 40 and spacing 15, the third
            // starts at 30, a fourth would at 45.
            isCut = used >= height;
            if (isCut)
                break;
            lines << paragraph.mid(line.textStart(), line.textLength()).trimmed();
            used += metrics.lineSpacing();
        }
        layout.endLayout();
    }
    if (lines.isEmpty() || (!isCut && used <= height))
        return lines.join('\n');

    QString &last = lines.last();
    const QString elided = metrics.elidedText(last, Qt::ElideRight, width);
    // elidedText() returns a line that fits unchanged, so the mark is added here, and the result
    // shortened again if that made it too wide.
    last =
        elided == last ? metrics.elidedText(last + QChar(0x2026), Qt::ElideRight, width) : elided;
    return lines.join('\n');
}
