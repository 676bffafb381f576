#include "views/description/description_browser.h"

#include <QScrollBar>
#include <QTest>
#include <QTextList>

class DescriptionBrowserTest : public QObject
{
    Q_OBJECT

private slots:
    void styleDecidesOnBullets_data();
    void styleDecidesOnBullets();
    void followsThePalette();
};

void DescriptionBrowserTest::styleDecidesOnBullets_data()
{
    QTest::addColumn<QString>("style");
    QTest::addColumn<bool>("hasBullets");
    QTest::newRow("without") << "zxi:///style" << false;
    QTest::newRow("with") << "zxi:///style_with_lists" << true;
}

void DescriptionBrowserTest::styleDecidesOnBullets()
{
    QFETCH(QString, style);
    QFETCH(bool, hasBullets);

    PGDescriptionBrowser browser;
    browser.setHtml("<html><head><link rel=\"stylesheet\" type=\"text/css\" href=\"" + style +
                    "\"></head><body><ul><li>Note</li></ul></body></html>");
    const QTextList *const list = browser.document()->lastBlock().textList();
    QVERIFY(list);
    QCOMPARE(list->format().style() == QTextListFormat::ListDisc, hasBullets);
}

void DescriptionBrowserTest::followsThePalette()
{
    PGDescriptionBrowser browser;
    browser.resize(200, 100);
    browser.show();
    browser.setHtml(
        "<html><head><link rel=\"stylesheet\" type=\"text/css\" href=\"zxi:///style\"></head><body>"
        "<p class=\"patch-meta\"><span>by somebody</span></p>" +
        QString("<p>Text</p>").repeated(50) + "</body></html>");
    browser.verticalScrollBar()->setValue(70);

    QPalette dark;
    dark.setColor(QPalette::Base, QColor(30, 30, 30));
    dark.setColor(QPalette::Text, QColor(220, 220, 220));
    browser.setPalette(dark);

    const auto colorOf = [](const QTextBlock &block) {
        return block.begin().fragment().charFormat().foreground().color();
    };
    QCOMPARE(colorOf(browser.document()->firstBlock()), QColor(172, 172, 172));
    QCOMPARE(colorOf(browser.document()->lastBlock()), QColor(220, 220, 220));
    QCOMPARE(browser.verticalScrollBar()->value(), 70);
}

QTEST_MAIN(DescriptionBrowserTest)
#include "description_browser_test.moc"
