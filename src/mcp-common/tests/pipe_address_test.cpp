/*
 * Tests the reading of pipe addresses from text and from JSON values, and the wording of refusals.
 * Each table row holds a text and one outcome, which is either the address formatted anew or the
 * error, so a wrongly accepted text fails just like a wrong message. The second test covers the
 * stricter functions that want exactly one segment.
 */
#include "mcp-common/pipe_address.h"

#include <QJsonObject>
#include <QTest>

class PipeAddressTest : public QObject
{
    Q_OBJECT

private slots:
    void parsesText_data()
    {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("outcome"); // the address written anew, or the refusal
        const auto row = [](const char *text, const char *outcome) {
            QTest::newRow(text) << text << outcome;
        };
        row("[ [3, 0] ]", "[[3,0]]");
        row("[[1,2],[3,4]]", "[[1,2],[3,4]]");
        // The largest int passes and one more is refused. 4294967297 is 2^32 + 1 and would turn
        // into a valid-looking 1 if it were cut to 32 bits before the check.
        row("[[2147483647,1]]", "[[2147483647,1]]");
        // The value counts, not the spelling: 3e0 is the whole number 3, and -0.0 equals 0 and so
        // is not negative.
        row("[[3e0,-0.0]]", "[[3,0]]");
        row("[[2147483648,1]]", "Pipe address row at segment 0 must be a non-negative integer.");
        row("[[4294967297,1]]", "Pipe address row at segment 0 must be a non-negative integer.");
        row("[[1.5,0]]", "Pipe address row at segment 0 must be a non-negative integer.");
        row("[[\"1\",0]]", "Pipe address row at segment 0 must be a non-negative integer.");
        row("[[1,-1]]", "Pipe address column at segment 0 must be a non-negative integer.");
        row("[[1,2,3]]", "Pipe address segment 0 must contain exactly two coordinates.");
        // Segments are counted from 0, so the message names the second one.
        row("[[1,2],5]", "Pipe address segment 1 must be an array.");
        row("[]", "Pipe address must contain at least one segment.");
        row("{}", "Pipe address must contain a JSON array of coordinate pairs.");
        row("[[1,", "Pipe address must contain a JSON array of coordinate pairs.");
    }
    void parsesText()
    {
        QFETCH(QString, text);
        const auto address = parsePipeAddress(text);
        QTEST(address ? formatPipeAddress(*address) : address.error(), "outcome");
    }

    void takesOneSegmentForAPipe()
    {
        // Row and column differ, so that swapping them would show.
        const PipeAddressSegment cell{3, 7};
        QVERIFY(parseSinglePipeAddress("[[3,7]]") == cell);
        QVERIFY(parseSinglePipeAddressValue(makePipeAddress(3, 7)) == cell);
        // parsePipeAddress accepts this same text, as the table shows; only the single form
        // refuses it.
        QVERIFY(parseSinglePipeAddress("[[1,2],[3,4]]") ==
                failed("Pipe address must contain exactly one segment in the current build."));
        QVERIFY(parseSinglePipeAddressValue(QJsonObject()) ==
                failed("Pipe address must be an array of coordinate pairs."));
    }
};

QTEST_APPLESS_MAIN(PipeAddressTest)
#include "pipe_address_test.moc"
