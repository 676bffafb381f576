#include "app/main_window.h"

#include <QTest>

class MainWindowTest : public QObject
{
    Q_OBJECT

private slots:
    void showsItself();
};

void MainWindowTest::showsItself()
{
    MainWindow window;
    window.show();
    QVERIFY(QTest::qWaitForWindowExposed(&window));
    QCOMPARE(window.windowTitle(), QString("Zentrix Editor"));
}

QTEST_MAIN(MainWindowTest)
#include "main_window_test.moc"
