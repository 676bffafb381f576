/*
 * Checks on a screen with scale factor 2 that a lazy icon's pixmap is scaled once and filled to
 * its edge.
 */
#include "base/lazy_icon.h"

#include <QTest>

class LazyIconTest : public QObject
{
    Q_OBJECT

public:
    // Qt Test calls this before it makes the application, which reads the scale factor at its
    // start.
    static void initMain()
    {
        qputenv("QT_SCALE_FACTOR", "2");
        QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    }

private slots:
    void fitsItsPlaceOnADenseScreen()
    {
        QPixmap large(128, 128);
        large.fill(Qt::red);
        const QIcon icon(large);
        const QPixmap picture = lazyIcon([icon] { return icon; }).pixmap(16);
        // 16 × 2 = 32 pixels, so (31, 31) is the last corner.
        QCOMPARE(picture.size(), QSize(32, 32));
        QCOMPARE(picture.devicePixelRatio(), 2);
        QCOMPARE(picture.toImage().pixelColor(31, 31), Qt::red);
    }
};

QTEST_MAIN(LazyIconTest)
#include "lazy_icon_test.moc"
