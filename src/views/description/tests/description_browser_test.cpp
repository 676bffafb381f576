/*
 * Shows small HTML documents in a PGDescriptionBrowser and checks what its overrides make of them:
 * how lists and colours look, which files stay unread, and which links are handed on. Each test
 * function builds a browser of its own. For links the test object registers itself as URL handler,
 * so an opened link ends up in m_opened and not on the desktop.
 */
#include "views/description/pg_description_browser.h"

#include "testing/files.h"

#include <QDesktopServices>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTextList>

class DescriptionBrowserTest : public QObject
{
    Q_OBJECT

private slots:
    void styleDecidesOnBullets_data();
    void styleDecidesOnBullets();
    void followsThePalette();
    void opensNoFile();
    void followsWebAndMailLinks();

public slots:
    // QDesktopServices calls it by name, so it must be a slot, and a public one, because Qt Test
    // runs private slots as tests.
    void open(const QUrl &url) { m_opened << url.toString(); }

private:
    QStringList m_opened;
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
    // A plain "ul" gets discs from Qt; "list-style-type: none" in the first style sheet takes them
    // away.
    QCOMPARE(list->format().style() == QTextListFormat::ListDisc, hasBullets);
}

void DescriptionBrowserTest::followsThePalette()
{
    PGDescriptionBrowser browser;
    // Small, so that fifty paragraphs overflow it and the scroll bar can reach 70.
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
    // Three parts text and one part base: (3 * 220 + 30) / 4 = 690 / 4, which is 172 in whole
    // numbers.
    QCOMPARE(colorOf(browser.document()->firstBlock()), QColor(172, 172, 172));
    QCOMPARE(colorOf(browser.document()->lastBlock()), QColor(220, 220, 220));
    // changeEvent reads the position before it sets the HTML again, and puts it back afterwards.
    QCOMPARE(browser.verticalScrollBar()->value(), 70);
}

void DescriptionBrowserTest::opensNoFile()
{
    const QTemporaryDir folder;
    const QString picture = folder.filePath("secret.png"), style = folder.filePath("secret.css");
    // Both files exist and would show: either one, once loaded, makes the document at least 400
    // pixels high.
    QVERIFY(QImage(400, 400, QImage::Format_Mono).save(picture));
    putFile(style, "p { margin-top: 400px; }");

    PGDescriptionBrowser browser;
    browser.show();
    const QString link = R"(<head><link rel="stylesheet" type="text/css" href="%1"></head>)";
    const QString image = "<img src=\"%1\">";
    // The last source asks for one URL twice, as style sheet and then as image, since the answer
    // kept for the first is what the second finds.
    const QString sources[] = {link.arg(style), image.arg(picture), image.arg("file://" + picture),
                               (link + image).arg(picture)};
    for (const QString &source : sources) {
        browser.setHtml("<html>" + source + "<p>one</p><p>two</p></html>");
        QVERIFY(browser.toPlainText().endsWith("two"));
        QVERIFY2(browser.document()->size().height() < 400, qPrintable(source));
    }
}

void DescriptionBrowserTest::followsWebAndMailLinks()
{
    const QStringList followed{"https://vornik.example/", "mailto:ann@vornik.example"};
    PGDescriptionBrowser browser;
    for (const QString &link : followed + QStringList{"file:///etc/passwd", "ssh://host"}) {
        QDesktopServices::setUrlHandler(QUrl(link).scheme(), this, "open");
        browser.setHtml("<a href=\"" + link + "\">link</a>");
        // Tab selects the only link and Return follows it, which emits anchorClicked.
        QTest::keyClick(&browser, Qt::Key_Tab);
        QTest::keyClick(&browser, Qt::Key_Return);
        QDesktopServices::unsetUrlHandler(QUrl(link).scheme());
        QCOMPARE(browser.toPlainText(), QString("link"));
    }
    // The file and ssh links had a handler too, so they are missing here only because openLink
    // dropped them.
    QCOMPARE(m_opened, followed);
}

QTEST_MAIN(DescriptionBrowserTest)
#include "description_browser_test.moc"
