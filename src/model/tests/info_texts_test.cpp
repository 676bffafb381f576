/*
 * Checks the texts for ages, timestamps and version numbers at the values where they change or
 * could be misread. Ages are measured against a fixed present, so the results do not depend on the
 * clock.
 */
#include "model/time_texts.h"
#include "model/version_info.h"
#include "testing/persian_desktop.h"

#include <QCoreApplication>
#include <QTest>

class InfoTextsTest : public QObject
{
    Q_OBJECT

private slots:
    void tellsHowLongAgo_data();
    void tellsHowLongAgo();
    void writesTimestampsThatItReads();
    void comparesVersions();
};

void InfoTextsTest::tellsHowLongAgo_data()
{
    QTest::addColumn<int>("age");
    QTest::addColumn<QString>("text");

    const int hour = 3600, day = 24 * hour;
    // A time ahead of the present, as from a clock that runs fast, counts as just now.
    QTest::newRow("future") << -hour << "Moments ago";
    QTest::newRow("moments") << 59 << "Moments ago";
    QTest::newRow("minutes") << 60 << "A few minutes ago";
    QTest::newRow("most minutes") << hour - 1 << "A few minutes ago";
    QTest::newRow("hour") << hour << "1 hour ago";
    QTest::newRow("hours") << 2 * hour << "2 hours ago";
    QTest::newRow("week") << 7 * day << "1 week ago";
    // One second short of 365 days is still told in months.
    QTest::newRow("months") << 365 * day - 1 << "12 months ago";
    QTest::newRow("year") << 365 * day << "1 year ago";
}

void InfoTextsTest::tellsHowLongAgo()
{
    QFETCH(int, age);
    const std::uint32_t now = 1'800'000'000;
    QCoreApplication::instance()->setProperty("editorUiFixtureNow",
                                              QDateTime::fromSecsSinceEpoch(now));
    // The subtraction is unsigned and wraps, so an age of -3600 gives a time one hour after now.
    QTEST(relativeTimeText(now - age), "text");
}

void InfoTextsTest::writesTimestampsThatItReads()
{
    const QDateTime time(QDate(2026, 3, 9), QTime(8, 5, 1, 20), Qt::UTC);
    QCOMPARE(isoTimestamp(time), QString("2026-03-09T08:05:01.020Z"));
    QCOMPARE(parseIsoDateTime(isoTimestamp(time).toLatin1()), time);
    QVERIFY(!parseIsoDateTime("yesterday").isValid());
}

void InfoTextsTest::comparesVersions()
{
    // The low byte is the minor number and the next one the patch: 0x0B is 11 and 0x05 is 5. The
    // major number 1 comes above them, below the flag 0x80.
    const auto version = version_info_t::fromValue(0x8001050B);
    QCOMPARE(formatVersionTriple(version), QString("1.11.5"));
    QCOMPARE(formatVersionHexMinor(version), QString("1.0b"));
    QVERIFY((version == version_info_t{1, 11, 5})); // the flag does not count
    // Minor 11 beats minor 9 whatever the patch numbers are. The inner parentheses keep the commas
    // in braces from splitting the macro's arguments.
    QVERIFY((version > version_info_t{1, 9, 200}));
}

QTEST_GUILESS_MAIN(InfoTextsTest)
#include "info_texts_test.moc"
