/*
 * Checks that an error box shows an ordinary text unchanged, cuts an overlong one to at most 2000
 * characters and stays within the primary screen's available area.
 */
#include "base/message_boxes.h"

#include "testing/modal_dialog.h"

#include <QScreen>
#include <QTest>

class MessageBoxesTest : public QObject
{
    Q_OBJECT

private slots:
    void cutsWhatIsTooLong_data();
    void cutsWhatIsTooLong();
};

void MessageBoxesTest::cutsWhatIsTooLong_data()
{
    QTest::addColumn<QString>("text");
    QTest::addColumn<bool>("isWhole");
    QTest::newRow("usual") << QString("This preset couldn't be loaded! ").repeated(10) << true;
    QTest::newRow("one word") << QString("w").repeated(1'000'000) << false;
    // The 60 rows make 1800 characters, fewer than the 2000 allowed, so this text has to be cut
    // for its height and not for its length.
    QTest::newRow("list") << QString("Row 1 pipe 2: unknown product\n").repeated(60) << false;
}

void MessageBoxesTest::cutsWhatIsTooLong()
{
    QFETCH(QString, text);
    QString shown;
    QSize size;
    // Text and size are copied out of the box here, because the checks below run after showError()
    // has returned.
    answerAndClose([&](QWidget &box) {
        shown = qobject_cast<QMessageBox *>(&box)->text();
        size = box.size();
    });
    showError(nullptr, text);

    QTEST(shown == text, "isWhole");
    QVERIFY(shown.size() <= 2000);
    const QSize screen = QGuiApplication::primaryScreen()->availableSize();
    QVERIFY(size.width() <= screen.width() && size.height() <= screen.height());
}

QTEST_MAIN(MessageBoxesTest)
#include "message_boxes_test.moc"
