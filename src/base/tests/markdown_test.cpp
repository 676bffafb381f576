/*
 * Compares converted Markdown with expected HTML, then checks that typed tags work in one mode and
 * turn into plain letters in the other.
 */
#include "base/markdown.h"

#include <QRegularExpression>
#include <QTest>

class MarkdownTest : public QObject
{
    Q_OBJECT

private slots:
    void convertsText_data();
    void convertsText();
    void showsTypedTags();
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
    // Text without typed tags or images must come out the same in both modes.
    QTEST(markdownToHtml(markdown, TypedTags::Work), "html");
    QTEST(markdownToHtml(markdown, TypedTags::Shown), "html");
}

void MarkdownTest::showsTypedTags()
{
    // Tags stand at the start, within a paragraph, in a link's address and after a blank line; the
    // image asks for a height of 9999999.
    const QByteArray typed = "<table><tr><td>a\n\n*b*<img src='c'>[d](raw:<table>)"
                             "![e](f =1x9999999)\n\n<style>g</style>";
    QVERIFY(markdownToHtml(typed, TypedTags::Work).contains("<table>"));
    const QString html = markdownToHtml(typed, TypedTags::Shown);
    // Only the opening bracket is escaped, which is enough to make the tag plain text.
    QVERIFY(html.contains("&lt;table>"));
    // Finds a "<" that doesn't begin a p or em tag: "</em>" passes, "<img" or "<a" would fail.
    QVERIFY(!html.contains(QRegularExpression("<(?!/?(p|em)>)")));
}

QTEST_GUILESS_MAIN(MarkdownTest)
#include "markdown_test.moc"
