/*
 * Checks that zoomedScale() multiplies the resolution, here 144 DPI from the callback, by the
 * editor's zoom.
 */
#include "base/zoom.h"

#include <QLabel>
#include <QTest>

class ZoomTest : public QObject
{
    Q_OBJECT

private slots:
    void scalesWithScreenAndZoom();
};

void ZoomTest::scalesWithScreenAndZoom()
{
    const QLabel widget;
    setDpiCallback([] { return 144.0; });
    QCOMPARE(zoomedScale(), 1.5);
    QCOMPARE(zoomedScale(&widget), widget.logicalDpiX() / 96.0); // its own, not the callback's

    setEditorZoom(50);
    QCOMPARE(zoomedScale(), 0.75);
    // 110 is no zoom level and counts as 100, so the result is 1.5 and not 1.65.
    setEditorZoom(110);
    QCOMPARE(zoomedScale(), 1.5);
    QCOMPARE(logicalDpi(), 144.0);
}

QTEST_MAIN(ZoomTest)
#include "zoom_test.moc"
