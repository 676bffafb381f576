/*
 * Checks how times, versions, queries, searches, HTML and pictures of shared patches are read,
 * bounded and written back. A slot whose name ends in _data fills a table, and Qt Test runs the
 * slot of the same name once for each row. In the tables for times and searches the row's name is
 * itself the input, so renaming a row changes what is tested. Refused input is written as the text
 * "refused", an empty query or a size of zero, depending on the table.
 */
#include "sharing/presentation.h"
#include "sharing/search_terms.h"

#include <QBuffer>
#include <QTest>

using namespace presetgarden;

class SharingFormatsTest : public QObject
{
    Q_OBJECT

private slots:
    void readsTimes_data()
    {
        QTest::addColumn<QString>("utc");
        // The offset is taken away to get UTC: 12:00 at +02:00 is 10:00, and 12:00 at -01:30 is
        // 13:30.
        QTest::newRow("2021-06-01T12:00:00+02:00") << "2021-06-01T10:00:00Z";
        QTest::newRow("2021-06-01T12:00:00-01:30") << "2021-06-01T13:30:00Z";
        // A Z is accepted after a fraction of a second but not straight after the seconds, as a
        // refused row below shows.
        QTest::newRow("2021-06-01T12:00:00.000Z") << "2021-06-01T12:00:00Z";
        // A day may run over the end of its month: 30 February is two days after the 28th, so it
        // becomes 2 March. An offset whose hours are no number counts as zero.
        QTest::newRow("2021-02-30T12:00:00+xx:00") << "2021-03-02T12:00:00Z";
        QTest::newRow("2021-06-01T12:00:00Z") << "refused";
        QTest::newRow("2021-13-01T12:00:00+00:00") << "refused";
        // Time zero stands for no limit, so it is written as the last second of the year 9999.
        QTest::newRow("1970-01-01T00:00:00+00:00") << "9999-12-31T23:59:59Z";
        // This year can be read but gives an empty text, which is not the same as a refusal.
        QTest::newRow("0999-06-01T12:00:00+00:00") << "";
    }

    void readsTimes()
    {
        const std::optional<Timestamp> time = parseTimestamp(QTest::currentDataTag());
        QTEST(QString(time ? formatTimestamp(*time) : "refused"), "utc");
    }

    void readsVersions()
    {
        // A suffix after a hyphen belongs to the version, but a letter straight after the last
        // number is dropped.
        QCOMPARE(formatVersion(parseVersion("2.1.7-beta").value()), "2.1.7-beta");
        QCOMPARE(formatVersion(parseVersion("1.2.3x").value()), "1.2.3");
        for (const char *const text : {"1..3", "1.2", "70000.0.0", "v1.2.3"})
            QVERIFY2(!parseVersion(text), text);
    }

    void setsKeysFromText_data()
    {
        QTest::addColumn<int>("id");
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("query"); // empty: refused
        // Key 0 is the page size. Its default of 10 is written even if nobody sets it, as the
        // other rows show.
        QTest::newRow("page size") << 0 << "12"
                                   << "per_page=12";
        QTest::newRow("no number") << 0 << "12a"
                                   << "";
        // Escapes are decoded first and the result is encoded anew. So %41 becomes A, while %zz
        // and the cut off %4 are no escapes and their percent signs become %25. A plus stays a
        // plus and doesn't turn into a space.
        QTest::newRow("search") << 1 << "%41+%zz/é\t(~)%4"
                                << "per_page=10&search=A%2b%25zz%2f%c3%a9%09(%7e)%254";
        // An empty search is a value of its own and is sent, unlike a refused text.
        QTest::newRow("empty search") << 1 << ""
                                      << "per_page=10&search=";
        // Time zero is accepted, but as it sets no limit, the key is left out.
        QTest::newRow("no limit") << 2 << "1970-01-01T00:00:00+00:00"
                                  << "per_page=10";
        // %2c is decoded before the list is split, so 1 and 2 are two ids. The entry that is no
        // number and the empty one are skipped, but the negative one stays.
        QTest::newRow("ids") << 4 << "1%2c2,x,,-3"
                             << "per_page=10&include=1%2c2%2c-3";
        QTest::newRow("order") << 8 << "like_count"
                               << "per_page=10&orderby=like_count";
        QTest::newRow("unknown order") << 7 << "ASC"
                                       << "";
        // Unlike in a list of ids, the empty entry between two commas is kept.
        QTest::newRow("slugs") << 9 << "a b,,c"
                               << "per_page=10&slug=a%20b%2c%2cc";
        QTest::newRow("last key") << 19 << "4"
                                  << "per_page=10&tags_exclude=4";
        QTest::newRow("no key") << 20 << "4"
                                << "";
    }

    void setsKeysFromText()
    {
        QFETCH(int, id);
        QFETCH(QString, text);
        QFETCH(QString, query);
        QueryParams params;
        QCOMPARE(params.setFromText(id, text.toUtf8()), !query.isEmpty());
        // A refused text must leave all parameters at their defaults.
        if (query.isEmpty())
            QVERIFY(params == QueryParams());
        else
            QCOMPARE(QString(patchListPath(params)), "/api/alpha/patches/?" + query);
    }

    void namesKeys()
    {
        QueryParams params;
        params.statesExclude = IdList{4, 5};
        QCOMPARE(params.valueText(QueryParams::keyId("states_exclude")), "4%2c5");
        // A page size that nobody set has an empty text, although the path contains per_page=10.
        QCOMPARE(params.valueText(QueryParams::keyId("per_page")), "");
        QCOMPARE(QueryParams::keyName(18), "tags");
        // Names and numbers don't always lead back to each other: key 18 is called tags, but that
        // name finds no key.
        QCOMPARE(QueryParams::keyId("tags"), -1);
    }

    void readsSearches_data()
    {
        QTest::addColumn<QString>("query");
        QTest::newRow("  drum  loop ") << "&search=drum%20loop";
        // A known slug becomes an id, and the words that remain are searched for. The order in the
        // query doesn't follow the order in the text.
        QTest::newRow("category:ambient pad") << "&search=pad&categories=7";
        QTest::newRow("tag:ambient author:mara tag:ambient") << "&author=7&tags=21%2c21";
        // The slug is known for an author but not for a category, so the prefix is dropped and the
        // rest is searched for like a word.
        QTest::newRow("category:mara pad") << "&search=mara%20pad";
        // Prefixes are matched with their case, so this is an ordinary word, colon included.
        QTest::newRow("Tag:ambient") << "&search=Tag%3aambient";
        QTest::newRow("before:2021-06-01T12:00:00+02:00") << "&before=2021-06-01T10:00:00Z";
        QTest::newRow("after:2021-06-01T12:00:00+00:00") << "&after=2021-06-01T12:00:00Z";
        // The later term wins even if it can't be read: it takes away the limit that the first one
        // set.
        QTest::newRow("before:2021-06-01T12:00:00+02:00 before:x") << "";
    }

    void readsSearches()
    {
        QFETCH(QString, query);
        Patch patch; // a slug and an id that two kinds have
        // The slug ambient is category 7 and tag 21, and id 7 is a category and an author. A
        // lookup that forgets the kind would mix them up.
        patch.categories += {7, "ambient", "Ambient"};
        patch.tags += {21, "ambient", "ambient"};
        patch.author = {
            {7, "mara", "Mara"}
        };
        SearchTerms terms;
        terms.learn(patch);
        QCOMPARE(QString(patchListPath(terms.parse(QTest::currentDataTag()))),
                 "/api/alpha/patches/?per_page=10" + query);
        QCOMPARE(terms.termFor(TT_CATEGORY, 7), "category:ambient");
        QCOMPARE(terms.termFor(TT_TAG, 7), "");
    }

    void makesHostileHtmlPlain()
    {
        QCOMPARE(htmlToPlainText("<p>a &amp; <img src='x'><b>b</b></p><p>c</p>"), "a & b\nc");
        // Reading this device never ends, so the test would hang if the link were followed.
        QCOMPARE(htmlToPlainText("a<link type='text/css' href='file:///dev/zero'>"), "a");
        QCOMPARE(htmlToPlainText("a<table cols='2'<td>b<BR />c</TD>d<style"), "a\nb\nc\nd");
        // The emoji takes two UTF-16 units, so this is a lone surrogate. What becomes of it is
        // left open: the comparison stops after three characters.
        const QString halfACharacter = QString("😀").left(1);
        QCOMPARE(htmlToPlainText("<ul><li>a</li></ul><style>b</style>" + halfACharacter).left(3),
                 "a\nb");
        // Deep nesting must neither exhaust the stack nor lose the text in front of it.
        for (const QString tag : {"<div>", "<b>", "<table><tr><td>", "<ul><li>"})
            QCOMPARE(htmlToPlainText("a" + tag.repeated(100'000)).left(1), "a");
    }

    void cutsThumbnailFromMiddle()
    {
        QImage image(30'000, 2, QImage::Format_RGB32);
        image.fill(Qt::red);
        // These four pixels are the square in the middle: (30000 - 2) / 2 = 14999 is its left
        // column. If the cut were one pixel off, a corner of the thumbnail would be red.
        for (const QPoint point : {
                 QPoint(14'999, 0), {14'999, 1},
                   {15'000, 0},
                   {15'000, 1}
        })
            image.setPixelColor(point, Qt::blue);
        const QImage thumbnail = makeThumbnail(image);
        // The size is 80 by 80 in logical pixels. The last pixel is 159, as there are two device
        // pixels to a logical one.
        QCOMPARE(thumbnail.size() / thumbnail.devicePixelRatio(), QSize(80, 80));
        QCOMPARE(thumbnail.pixelColor(0, 0), QColor(Qt::blue));
        QCOMPARE(thumbnail.pixelColor(159, 159), QColor(Qt::blue));
    }

    void boundsArtwork_data()
    {
        QTest::addColumn<QByteArray>("file");
        QTest::addColumn<QSize>("size");
        const auto picture = [](int width, int height, const char *format, int texts = 0) {
            QImage image(width, height, QImage::Format_Mono);
            image.fill(0);
            for (int i = 0; i < texts; ++i)
                image.setText(QString::number(i), QString(100, 'a')); // long enough to be packed
            QBuffer file;
            image.save(&file, format);
            return file.data();
        };
        // The saved picture has one scan marker already, so count - 1 are added. They stand behind
        // the end of the picture and still count.
        const auto jpegWithScans = [&](int count) {
            return picture(9, 9, "JPEG") + QByteArray("\xFF\xDA").repeated(count - 1);
        };
        // The size of a null image, which is what a refused file gives.
        const QSize none(0, 0);
        const auto gif = [](const QByteArray &screen) {
            return QByteArray::fromHex("474946383961" + screen +
                                       "800000ffffff000000"
                                       "2c00000000010001000002024401003b");
        };
        QTest::newRow("GIF") << gif("01000100") << QSize(1, 1);
        // The frame is the same as in the row above, so the size of the screen is enough for a
        // refusal.
        QTest::newRow("GIF with a small frame") << gif("401f401f") << none;
        QTest::newRow("WebP") << QByteArray::fromHex("524946461c000000574542505650384c0f000000"
                                                     "2f010000000710fd8ffe0722a2ff0100")
                              << QSize(2, 1);
        QTest::newRow("large") << picture(4000, 2000, "JPEG") << QSize(400, 200);
        QTest::newRow("huge") << picture(8000, 8000, "PNG") << none;
        // A BMP has its signed height at byte 22, and a negative one means that rows go from top
        // to bottom. Such a height must not slip below the limit.
        QTest::newRow("huge upside down")
            << picture(8000, 1, "BMP").replace(22, 4, QByteArray::fromHex("c0e0ffff")) << none;
        QTest::newRow("packed texts") << picture(9, 9, "PNG", 10) << QSize(9, 9);
        QTest::newRow("too many packed texts") << picture(9, 9, "PNG", 11) << none;
        QTest::newRow("scans") << jpegWithScans(100) << QSize(9, 9);
        QTest::newRow("too many scans") << jpegWithScans(101) << none;
        const auto jpegWithComments = [&](int count) {
            // The comments go behind the two bytes that start a JPEG. The length of 5 is given
            // because a null byte within would end the text early.
            return picture(9, 9, "JPEG").insert(2, QByteArray("\xFF\xFE\0\3a", 5).repeated(count));
        };
        QTest::newRow("comments") << jpegWithComments(9'000) << QSize(9, 9);
        QTest::newRow("too many comments") << jpegWithComments(10'001) << none;
        QTest::newRow("SVG")
            << QByteArray(R"(<svg width="9" height="9"><rect width="9" height="9"/></svg>)")
            << none;
    }

    void boundsArtwork()
    {
        QFETCH(QByteArray, file);
        const QImage image = decodeArtwork(file);
        QTEST(image.size(), "size");
        QCOMPARE(image.textKeys(), QStringList()); // they stay in memory as long as the picture
    }

    void tellsHowLongAgo_data()
    {
        QTest::addColumn<int>("age");
        QTest::addColumn<QString>("text");

        const int hour = 3600, day = 24 * hour;
        QTest::newRow("future") << -hour << "Moments ago";
        QTest::newRow("moments") << 59 << "Moments ago";
        QTest::newRow("minutes") << 60 << "A few minutes ago";
        QTest::newRow("most minutes") << hour - 1 << "A few minutes ago";
        QTest::newRow("hour") << hour << "1 hour ago";
        QTest::newRow("hours") << 2 * hour << "2 hours ago";
        QTest::newRow("week") << 7 * day << "1 week ago";
        // One second less than 365 days is still told in months.
        QTest::newRow("months") << 365 * day - 1 << "12 months ago";
        QTest::newRow("year") << 365 * day << "1 year ago";
    }

    void tellsHowLongAgo()
    {
        QFETCH(int, age);
        const std::uint32_t now = 1'800'000'000;
        qApp->setProperty("editorUiFixtureNow", QDateTime::fromSecsSinceEpoch(now));
        Patch patch;
        // For the future row the age is negative. The unsigned subtraction wraps around and gives
        // now + 3600, as it should.
        patch.updated_at = now - age;
        QTEST(modifiedText(patch), "text");
    }

    void boundsWordsOfItem()
    {
        Patch patch;
        patch.title = "One<br>two <p>three";
        patch.author.name = QString(1 << 20, 'a');
        // The copies share one text of 2 MiB, since QString copies only on a write. Otherwise the
        // tags would need about 20 GB.
        patch.tags.fill(patch.author, 10'000);
        makePlain(patch);
        // In a title, line breaks and paragraphs become single spaces, as it has to fit on one
        // line.
        QCOMPARE(patch.title, "One two three");
        QCOMPARE(patch.author.name.size(), 200);
        QCOMPARE(patch.tags.size(), 20);
        QCOMPARE(patch.tags.last().name.size(), 200);
    }
};

QTEST_MAIN(SharingFormatsTest)
#include "sharing_formats_test.moc"
