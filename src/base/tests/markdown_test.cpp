#include "base/markdown.h"

#include <QTest>

class MarkdownTest : public QObject
{
    Q_OBJECT

private slots:
    void convertsText_data();
    void convertsText();
};

void MarkdownTest::convertsText_data()
{
    QTest::addColumn<QByteArray>("markdown");
    QTest::addColumn<QByteArray>("html");
    QTest::newRow("nothing") << QByteArray() << QByteArray();
    QTest::newRow("inline") << QByteArray("Größe *eins* & [zwei](http://zwei.example)")
                            << QByteArray("<p>Größe <em>eins</em> &amp; "
                                          "<a href=\"http://zwei.example\">zwei</a></p>");
    QTest::newRow("blocks") << QByteArray("# Scene\n\n- one\n- two\n")
                            << QByteArray("<h1>Scene</h1>\n\n<ul>\n<li>one</li>\n<li>two</li>\n"
                                          "</ul>\n");
}

void MarkdownTest::convertsText()
{
    QFETCH(QByteArray, markdown);
    QTEST(markdownToHtml(markdown), "html");
}

QTEST_GUILESS_MAIN(MarkdownTest)
#include "markdown_test.moc"
