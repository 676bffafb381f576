/*
 * Checks two traits of the progress dialogs: their size follows the text within the limits of the
 * parent window, and cancelling is only a request that leaves the dialog open. The caller learns
 * of such a request through the canceled signal.
 */
#include "views/dialogs/progress_dialog.h"

#include <QLabel>
#include <QPushButton>
#include <QSignalSpy>
#include <QTest>

class ProgressDialogTest : public QObject
{
    Q_OBJECT

private slots:
    void followsItsText();
    void staysWithinTheWindow();
    void escapeDoesNotInterrupt();
    void cancelOnlyAsks();
};

namespace {

const QString longText = QString("Reading the memory of the device. ").repeated(20);

} // namespace

void ProgressDialogTest::followsItsText()
{
    QWidget window;
    window.resize(800, 600);
    SizedProgressDialog dialog("Reading...", "Cancel", 0, 10, &window);
    dialog.show();
    QCOMPARE(dialog.width(), 360);
    QVERIFY(dialog.height() >= 120);
    const int height = dialog.height();

    dialog.setLabelText(longText);
    // The new size may come only with later events, so the test waits. The dialog has to grow in
    // both directions, here within a window 800 wide.
    QTRY_VERIFY(dialog.width() > 700 && dialog.height() > height);
    const QLabel &label = *dialog.findChild<QLabel *>();
    QVERIFY(label.heightForWidth(label.width()) <= label.height()); // nothing is cut off

    dialog.setLabelText("Done");
    // A short text must bring back the exact size from before, so growing may not leave a larger
    // minimum behind.
    QTRY_COMPARE(dialog.size(), QSize(360, height));
}

void ProgressDialogTest::staysWithinTheWindow()
{
    QWidget window;
    window.resize(800, 600);
    window.show();
    SizedProgressDialog dialog(longText, "Cancel", 0, 10, &window);
    dialog.show();
    window.resize(300, 600);
    // The parent's width wins over the usual 360, even if it shrinks while the dialog is open.
    QTRY_COMPARE(dialog.width(), 300);
}

void ProgressDialogTest::escapeDoesNotInterrupt()
{
    BProgressDialog dialog("Flashing...", "Cancel", 0, 10);
    QSignalSpy canceled(&dialog, &QProgressDialog::canceled);
    dialog.show();
    // Shortcuts work only in the active window. Without this wait Escape could go unnoticed and
    // the test would pass for the wrong reason.
    QVERIFY(QTest::qWaitForWindowActive(&dialog));
    QTest::keyClick(&dialog, Qt::Key_Escape);
    QVERIFY(dialog.isVisible());
    QCOMPARE(canceled.count(), 0);
}

void ProgressDialogTest::cancelOnlyAsks()
{
    BProgressDialog dialog("Flashing...", "Cancel", 0, 10);
    QSignalSpy canceled(&dialog, &QProgressDialog::canceled);
    QSignalSpy shown(&dialog, &BProgressDialog::shown);
    dialog.show();
    dialog.hide();
    dialog.show();
    // Showing the dialog again counts again, not just the first time.
    QCOMPARE(shown.count(), 2);
    QTest::mouseClick(dialog.findChild<QPushButton *>(), Qt::LeftButton);
    QCOMPARE(canceled.count(), 1);
    // Closing is refused but reported like the button, hence the second signal.
    QVERIFY(!dialog.close());
    QCOMPARE(canceled.count(), 2);
    QVERIFY(dialog.isVisible());
}

QTEST_MAIN(ProgressDialogTest)
#include "progress_dialog_test.moc"
