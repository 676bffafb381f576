/*
 * Checks two helpers for painting: elidedMultilineText(), which breaks a text into the lines that
 * fit a box and marks what is left over with an ellipsis, and highlightColors(), whose text colour
 * depends on an item's state and base colour. Each test runs once per row of its _data() function
 * and fetches the columns by name.
 */
#include "base/elided_text.h"
#include "base/highlight_colors.h"

#include <QFontMetrics>
#include <QStyleOptionViewItem>
#include <QTest>

class PaintingTest : public QObject
{
    Q_OBJECT

private slots:
    void breaksTextIntoLines_data();
    void breaksTextIntoLines();
    void highlightsReadably_data();
    void highlightsReadably();
};

void PaintingTest::breaksTextIntoLines_data()
{
    // The box is as wide as "wwwww wwwww" and as high as so many lines.
    QTest::addColumn<QString>("text");
    QTest::addColumn<int>("lines");
    QTest::addColumn<QString>("expected");
    // Blanks at the ends of a line are dropped, but the empty line between the paragraphs stays
    // and takes one of the three lines.
    QTest::newRow("fits") << " www \n\nww" << 3 << "www\n\nww";
    QTest::newRow("wraps") << "wwwww wwwww wwwww" << 2 << "wwwww wwwww\nwwwww";
    // The third paragraph has no room, so the second line gets the ellipsis although it is not too
    // wide itself.
    QTest::newRow("paragraph left") << "ww\nwww\nwwww" << 2 << "ww\nwww…";
    // The ellipsis must fit into the width too, so the last two letters of the second word give
    // way to it.
    QTest::newRow("line left") << "wwwww wwwww wwwww" << 1 << "wwwww www…";
    QTest::newRow("no room") << "www" << 0 << "";
}

void PaintingTest::breaksTextIntoLines()
{
    QFETCH(QString, text);
    QFETCH(int, lines);
    QFont font;
    font.setPixelSize(20);
    const QFontMetrics metrics(font);
    const int width = metrics.horizontalAdvance("wwwww wwwww") + 2;
    QTEST(elidedMultilineText(text, font, QTextOption(), metrics, width,
                              lines * metrics.lineSpacing()),
          "expected");
}

void PaintingTest::highlightsReadably_data()
{
    QTest::addColumn<int>("state");
    QTest::addColumn<QColor>("base");
    QTest::addColumn<QColor>("text");
    constexpr int enabled = QStyle::State_Enabled, hovered = enabled | QStyle::State_MouseOver;
    QTest::newRow("plain") << enabled << QColor(Qt::white) << QColor(Qt::magenta);
    QTest::newRow("hovered, light") << hovered << QColor(Qt::white) << QColor(Qt::black);
    QTest::newRow("hovered, black") << hovered << QColor(Qt::black) << QColor(Qt::white);
    QTest::newRow("hovered, dark") << hovered << QColor(42, 46, 50) << QColor(Qt::white);
    // The selection outweighs the hovering: on the same black base the hovered item above gets
    // white text, this one a dark grey.
    QTest::newRow("selected, dark")
        << (hovered | int(QStyle::State_Selected)) << QColor(Qt::black) << QColor(22, 22, 22);
}

void PaintingTest::highlightsReadably()
{
    QFETCH(int, state);
    QFETCH(QColor, base);
    QStyleOptionViewItem option;
    option.state = QStyle::State(state);
    option.palette.setColor(QPalette::Base, base);
    // No hovered or selected row expects magenta, so the result tells whether the palette's own
    // text colour was kept, as for the plain item, or replaced.
    option.palette.setColor(QPalette::Text, Qt::magenta);
    QTEST(highlightColors(option).text, "text");
}

QTEST_MAIN(PaintingTest)
#include "painting_test.moc"
