/*
 * Checks that a word-wrapping StatusLabel adapts its own height to its text and its width, with no
 * layout around it.
 */
#include "base/status_label.h"

#include <QTest>

class StatusLabelTest : public QObject
{
    Q_OBJECT

private slots:
    void growsAndShrinksWithItsText();
    void keepsAllLinesWhenItGetsNarrower();
};

void StatusLabelTest::growsAndShrinksWithItsText()
{
    StatusLabel label;
    label.setWordWrap(true);
    label.resize(200, 20);
    label.setText("short");
    const int oneLine = label.height();
    label.setText(QString("a longer text that wraps ").repeated(10));
    // Three lines are a lower bound, since the exact number depends on the font.
    QVERIFY(label.height() >= 3 * oneLine);
    QCOMPARE(label.width(), 200);
    label.setText("short");
    QCOMPARE(label.height(), oneLine);
}

void StatusLabelTest::keepsAllLinesWhenItGetsNarrower()
{
    StatusLabel label;
    label.setWordWrap(true);
    label.resize(400, 20);
    label.setText(QString("a longer text that wraps ").repeated(10));
    const int height = label.height();
    // A hidden widget gets its resize event only when it is shown, so the label must be visible
    // before it is made narrower.
    label.show();
    label.resize(200, height);
    QVERIFY(label.height() > height);
}

QTEST_MAIN(StatusLabelTest)
#include "status_label_test.moc"
