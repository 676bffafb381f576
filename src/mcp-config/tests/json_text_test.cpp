/*
 * Runs insertMember() and removeMember() over small JSON texts and compares the whole result, so
 * that comments, spacing and line ends around the edit count as well. Each _data() slot fills a
 * table, and Qt Test runs the slot of the same name once per row. The texts go in through json()
 * and come back through shown(), which swap the quotes.
 */
#include "mcp-config/json_text.h"

#include <QTest>

namespace {

// The texts of the tables have ' for ".
std::string json(QString text) { return text.replace('\'', '"').toStdString(); }
QString shown(const std::string &text) { return QString::fromStdString(text).replace('"', '\''); }

void addRow(const char *name, const char *before, const char *after)
{
    QTest::newRow(name) << before << after;
}

} // namespace

class JsonTextTest : public QObject
{
    Q_OBJECT

private slots:
    void insertsMember_data()
    {
        QTest::addColumn<QString>("before");
        QTest::addColumn<QString>("after");
        addRow("only spaces", "{   }", "{\n  'x': 1\n}");
        addRow("one line", "{'a':0}", "{'a':0,\n  'x': 1\n}");
        addRow("comma and comment", "{'a':0, // c\n}", "{'a':0, // c\n  'x': 1\n}");
        // The comma belongs right behind the 0: at the end of the comment line it would be part of
        // the comment. The brace in that comment must not pass for the end of the object.
        addRow("comment last", "{'a':0\n// 'b':}\n}", "{'a':0,\n// 'b':}\n  'x': 1\n}");
        // The new member is expected with the three spaces of the 0, not with the single one
        // before 'a'.
        addRow("one space is no unit", "{\n 'a':[\n   0]\n}", "{\n 'a':[\n   0],\n   'x': 1\n}");
        addRow("no object", "[]", "[]");
    }
    void insertsMember()
    {
        QFETCH(QString, before);
        QTEST(shown(insertMember(json(before), {}, "x", "1")), "after");
    }

    void removesMember_data()
    {
        QTest::addColumn<QString>("before");
        QTest::addColumn<QString>("after");
        addRow("only", "{'x/':1}", "{}");
        addRow("first", "{'x/':1, 'a':0}", "{ 'a':0}");
        // The key is written x\/ here, which is JSON for x/. The bracket inside the string ']'
        // must not end the array.
        addRow("last", "{'a':0, 'x\\/':[1, {'b':']'}]}", "{'a':0}");
        addRow("whole line", "{\r\n  'x/':1,\r\n  'a':0\r\n}", "{\r\n  'a':0\r\n}");
        addRow("comma first", "{'a':0\r\n  , 'x/':1\r\n}", "{'a':0}");
        addRow("next comma first", "{'x/':1\r\n  , 'a':0\r\n}", "{ 'a':0\r\n}");
        addRow("comma in a comment", "{\n// a,\n 'x/':1\n}", "{\n// a,\n}");
        addRow("only in a comment", "{/* 'x/':1, */'a':0}", "{/* 'x/':1, */'a':0}");
        addRow("only further down", "{'a':{'x/':1}}", "{'a':{'x/':1}}");
        // The text ends in the middle of an escape, and has to come back unchanged.
        addRow("cut short", "{'a':['\\", "{'a':['\\");
    }
    void removesMember()
    {
        QFETCH(QString, before);
        QTEST(shown(removeMember(json(before), {"x/"})), "after");
    }
};

QTEST_APPLESS_MAIN(JsonTextTest)
#include "json_text_test.moc"
