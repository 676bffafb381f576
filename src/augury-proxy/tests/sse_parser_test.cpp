/*
 * Feeds event streams to SseParser and compares the data texts that reach its callback. The table
 * covers the grammar, and every stream is fed in two pieces, cut at each possible place. The other
 * tests cover a callback that refuses an event and the size limit of a single event.
 */
#include "augury-proxy/sse_parser.h"

#include <QTest>

using namespace mcp_stdio_http;

class SseParserTest : public QObject
{
    Q_OBJECT

private slots:
    void deliversMessageEvents_data()
    {
        QTest::addColumn<QString>("stream");
        QTest::addColumn<QString>("events"); // each followed by a bar

        QTest::newRow("nothing") << ""
                                 << "";
        QTest::newRow("two data lines") << "data: a\ndata: b\n\n"
                                        << "a\nb|";
        // Only the first blank after the colon is dropped, so two blanks leave " c:d".
        QTest::newRow("one blank goes") << "data:a\n\ndata: b\n\ndata:  c:d\n\n"
                                        << "a|b| c:d|";
        QTest::newRow("line ends") << "data:a\r\rdata:b\r\ndata:c\r\n\r\ndata:d\n\n"
                                   << "a|b\nc|d|";
        QTest::newRow("typed") << "event:ping\ndata:a\n\ndata:b\n\nevent:message\ndata:c\n\n"
                               << "b|c|";
        QTest::newRow("other lines") << ":data:x\nid:1\nretry:2\ndata:a\ndatas:b\n\n"
                                     << "a|";
        QTest::newRow("empty data") << "data\n\ndata:\n\n"
                                    << "";
        // finish() delivers the last event although no blank line closes it.
        QTest::newRow("unfinished") << "data:a\n\ndata:{}"
                                    << "a|{}|";
    }

    void deliversMessageEvents()
    {
        QFETCH(QString, stream);
        QFETCH(QString, events);
        const std::string bytes = stream.toStdString();

        // Includes an empty first and an empty last piece, and cuts between \r and \n, which must
        // still count as one line end.
        for (std::size_t cut = 0; cut <= bytes.size(); ++cut) {
            std::string delivered;
            SseParser parser([&](const std::string &data) {
                delivered += data + '|';
                return true;
            });
            QVERIFY(parser.feed(bytes.substr(0, cut)) && parser.feed(bytes.substr(cut)));
            QVERIFY(parser.finish());
            QCOMPARE(QString::fromStdString(delivered), events);
        }
    }

    void stopsAtRefusedEvent()
    {
        int offered = 0;
        // Returns true for the first event and false for the second. The third must not be
        // offered, so the count stays at 2.
        SseParser parser([&](const std::string &) { return ++offered < 2; });
        QVERIFY(!parser.feed("data:a\n\ndata:b\n\ndata:c\n\n"));
        QCOMPARE(offered, 2);
    }

    void boundsOneEvent()
    {
        // With the 5 bytes of "data:" the line is exactly 16 MiB long, which is still accepted.
        const std::string longest = "data:" + std::string(16 * 1024 * 1024 - 5, 'x');
        QCOMPARE(parse_sse_messages("data:a\n\n" + longest + "\n\n").messages.size(), 2u);

        // The extra "data" line belongs to the same event and takes it over the limit. The event
        // before it is kept.
        const SseParseResult tooLong = parse_sse_messages("data:a\n\ndata\n" + longest + "\n\n");
        QVERIFY(!tooLong.ok);
        QCOMPARE(tooLong.messages, std::vector<std::string>{"a"});
        QCOMPARE(tooLong.error.c_str(), "invalid or oversized SSE event");
    }
};

QTEST_APPLESS_MAIN(SseParserTest)
#include "sse_parser_test.moc"
