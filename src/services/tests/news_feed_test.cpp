/*
 * Checks how signed news feeds are read and judged. Most tests build a JSON text with FeedContent,
 * change one thing, sign it with the key pair of the test and parse it with the matching public
 * key. Because the signing comes after the change, a refusal is then due to the content and not to
 * the signature; the rows about bad signatures alter the text afterwards or use another key.
 * Further tests cover the decisions based on a feed, whether an announcement is active and whether
 * an update is offered. The last two check the feed that is compiled in and the command line tools
 * that make keys and sign.
 */
#include "services/news_feed.h"

#include "product_keys.h"
#include "testing/files.h"
#include "testing/services/web_host.h"

#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

class NewsFeedTest : public QObject
{
    Q_OBJECT

private slots:
    void readsAFeed();
    void accepts_data();
    void accepts();
    void announcementIsActive_data();
    void announcementIsActive();
    void offersAnUpdate_data();
    void offersAnUpdate();
    void builtInFeedFitsTheBuiltInKey();
    void toolSignsOnceAndAgain();

private:
    // Uses the same key pair as parse(), so whatever is signed here passes the check of the
    // signature there.
    QByteArray sign(const QByteArray &json) const { return signedFeed(json, m_keys); }
    std::optional<NewsFeed> parse(const QByteArray &text,
                                  FeedCheck check = FeedCheck::SignatureAndSchema) const
    {
        return parseSignedNewsFeed(text, {m_keys.publicKey()}, check);
    }

    const KeyPair m_keys;
};

void NewsFeedTest::readsAFeed()
{
    FeedContent content;
    content.editor = {"1.18.0", true, "https://host/editor", "e1"};
    content.firmware = {"1.17.2", false, "https://host/firmware", "f1"};
    // The first day has two messages for the editor, of which the later one wins, along with its
    // missing link. That message also names the firmware, but its text is given only once, on the
    // editor's side; the firmware gets just its version.
    content.entries = R"(
        "2030.02.01": {"messages": [
            {"text": "Replaced", "tags": [{"name": "editor", "version": "0"}],
             "discussion_url": "a"},
            {"text": "Both ✓", "tags": [{"name": "editor", "version": "1.18.0"},
                                        {"name": "firmware", "version": "1.17.2"}]}]},
        "2030.01.01": {"messages": [
            {"text": "Fix", "tags": [{"name": "firmware", "version": "1.17.1"}],
             "discussion_url": "b"}]})";
    const std::optional<NewsFeed> feed = parse(sign(content.json()));
    QVERIFY(feed);

    const auto &[wversion, editor, firmware] = feed->latest;
    QCOMPARE(wversion, 50u);
    QCOMPARE(QStringList({editor.version, editor.url, editor.sha256}),
             QStringList({"1.18.0", "https://host/editor", "e1"}));
    QCOMPARE(QStringList({firmware.version, firmware.url, firmware.sha256}),
             QStringList({"1.17.2", "https://host/firmware", "f1"}));
    QVERIFY(editor.important && !firmware.important);

    QStringList days;
    // Joins the fields of a day with bars, so that empty ones stay visible in the comparison. The
    // days are expected with the newest first.
    for (const auto &[date, e, f] : feed->entries)
        days << QStringList(
                    {date, e.version, e.text, e.discussionUrl, f.version, f.text, f.discussionUrl})
                    .join('|');
    QCOMPARE(days,
             QStringList({"2030.02.01|1.18.0|Both ✓||1.17.2||", "2030.01.01||||1.17.1|Fix|b"}));
}

void NewsFeedTest::accepts_data()
{
    QTest::addColumn<QByteArray>("text");
    QTest::addColumn<bool>("withSchema");
    QTest::addColumn<bool>("withoutSchema");

    const QByteArray json = FeedContent().json(), good = sign(json);
    // `before` has to occur in the JSON. Otherwise the text stays as it was, the good feed is
    // signed, and a row that expects a refusal fails.
    const auto signedWith = [&](const char *before, const char *after) {
        return sign(QByteArray(json).replace(before, after));
    };
    QTest::newRow("good") << good << true << true;
    // The last byte may be a zero but must not be missing, as the next row shows.
    QTest::newRow("ends with a zero byte") << good.chopped(1) + '\0' << true << true;
    QTest::newRow("lacks its last byte") << good.chopped(1) << false << false;
    // Altered after the signing, unlike the rows made with signedWith().
    QTest::newRow("changed") << QByteArray(good).replace("1.17.0", "9.17.0") << false << false;
    QTest::newRow("signed by somebody else") << signedFeed(json, KeyPair()) << false << false;
    QTest::newRow("not signed") << json << false << false;
    QTest::newRow("empty") << QByteArray() << false << false;
    // A format number that is not known is refused even without the schema. A missing number, in
    // the next row, is a matter for the schema alone.
    QTest::newRow("later format") << signedWith(R"({"version": 1)", R"({"version": 2)") << false
                                  << false;
    QTest::newRow("no format") << signedWith(R"({"version": 1, )", "{") << false << true;
    QTest::newRow("date with hyphens") << signedWith("2030.02.01", "2030-02-01") << false << true;
    QTest::newRow("unknown tag") << signedWith(R"("name": "editor")", R"("name": "x")") << false
                                 << true;
    QTest::newRow("platform missing") << signedWith("Linux ARM", "Other") << false << true;
    // JSON knows no comments, so this text cannot be read at all, and leaving out the schema does
    // not help.
    QTest::newRow("comment") << signedWith(R"("latest")", R"(/**/"latest")") << false << false;
}

void NewsFeedTest::accepts()
{
    QFETCH(QByteArray, text);
    QTEST(parse(text).has_value(), "withSchema");
    // The same text once more without the schema. Where the two results differ, the signature is
    // good and only the schema objects.
    QTEST(parse(text, FeedCheck::SignatureOnly).has_value(), "withoutSchema");
}

void NewsFeedTest::announcementIsActive_data()
{
    QTest::addColumn<QString>("start");
    QTest::addColumn<QString>("end");
    QTest::addColumn<QString>("contents");
    QTest::addColumn<bool>("isActive");

    // So far away that the results do not depend on the day of the test.
    const char *const past = "2001-01-01T00:00:00Z", *const future = "2999-01-01T00:00:00Z";
    QTest::newRow("now") << past << future << "Hello" << true;
    QTest::newRow("over") << past << past << "Hello" << false;
    QTest::newRow("to come") << future << future << "Hello" << false;
    // A date that cannot be read makes the announcement inactive and does not spoil the feed:
    // value() in the test would throw if the feed were refused.
    QTest::newRow("start is no date") << "soon" << future << "Hello" << false;
    QTest::newRow("says nothing") << past << future << "" << false;
}

void NewsFeedTest::announcementIsActive()
{
    QFETCH(QString, start);
    QFETCH(QString, end);
    QFETCH(QString, contents);
    FeedContent content;
    // The texts are put between the quotes without escaping, so the rows must not contain quotes
    // or backslashes.
    content.message = QString(R"({"version": 3, "start": "%1", "end": "%2", "contents": "%3"})")
                          .arg(start, end, contents)
                          .toUtf8();
    QTEST(parse(sign(content.json())).value().message.isActive(), "isActive");
}

void NewsFeedTest::offersAnUpdate_data()
{
    QTest::addColumn<QString>("installed");
    QTest::addColumn<QString>("latest");
    QTest::addColumn<bool>("important");
    QTest::addColumn<bool>("isOffered");

    QTest::newRow("older") << "1.17.0"
                           << "1.17.1" << false << true;
    // As numbers, 10 is more than 9; as text, "1.10" would come before "1.9.0".
    QTest::newRow("by number, not by text") << "1.9.0"
                                            << "1.10" << false << true;
    // A missing last part counts as zero, so 1.17 is no newer than 1.17.0.
    QTest::newRow("shorter text") << "1.17.0"
                                  << "1.17" << false << false;
    // A version with anything but numbers in it is not offered, although its number would be
    // higher.
    QTest::newRow("no number") << "1.17.0"
                               << "1.17.1-beta" << false << false;
    QTest::newRow("newer") << "1.18.0"
                           << "1.17.5" << false << false;
    // An important release is offered even to a newer editor, which allows a return to an older
    // version. Only the same version, in the next row, is not offered again.
    QTest::newRow("newer than an important one") << "1.18.0"
                                                 << "1.17.5" << true << true;
    QTest::newRow("the important one") << "1.17.5"
                                       << "1.17.5" << true << false;
    // Without a version there is nothing to install, even if the release is marked as important.
    QTest::newRow("no release") << "1.17.0"
                                << "" << true << false;
}

void NewsFeedTest::offersAnUpdate()
{
    QFETCH(QString, installed);
    QFETCH(QString, latest);
    QFETCH(bool, important);
    // The extra parentheses keep the preprocessor from taking the commas between the braces for
    // those between the arguments of the macro.
    QTEST((online_version_t{latest, important, {}, {}}.isUpdateFor(installed)), "isOffered");
}

// As configured, and as compiled in: a build with keys of its own has signed the feed anew.
void NewsFeedTest::builtInFeedFitsTheBuiltInKey()
{
    // The schema is left out here: the question is whether the key and the feed belong together.
    const auto read = [](const QByteArray &text, const char *key) {
        return parseSignedNewsFeed(text, {QByteArray::fromBase64(key)}, FeedCheck::SignatureOnly);
    };
    QVERIFY(read(fileBytes(BUILT_IN_FEED), FEED_KEY));
    const std::optional<NewsFeed> feed = read(product::embeddedNewsFeed, product::feedKey);
    QVERIFY(feed);
    QCOMPARE(feed->latest.firmware.version, "1.17.0");
}

void NewsFeedTest::toolSignsOnceAndAgain()
{
    const QTemporaryDir folder;
    const QString key = folder.filePath("key.pem");
    // Returns what the tool printed, or "failed" if it could not finish within two minutes or
    // ended with an error. An empty result therefore means success without output.
    const auto run = [](const QString &tool, const QStringList &arguments) -> QByteArray {
        QProcess process;
        process.start(TOOLS "/" + tool, arguments);
        return process.waitForFinished(120'000) && process.exitCode() == 0
                   ? process.readAllStandardOutput()
                   : "failed";
    };
    QByteArray text = FeedContent().json();
    putFile(folder.filePath("feed.json"), text);
    // The key file does not exist yet, and the tool must report that as an error.
    QCOMPARE(run("sign-feed", {key, folder.filePath("feed.json")}), "failed"); // without a key
    QCOMPARE(run("make-key-pair", {key}), "");
    // The second round signs the output of the first, which already has a signature. It must be
    // replaced, not added to, so the count stays at one, and the result must be valid again.
    for (int round = 0; round < 2; ++round) {
        putFile(folder.filePath("feed.json"), text);
        text = run("sign-feed", {key, folder.filePath("feed.json")});

        // The tool that makes the keys puts the public one beside key.pem, as base64 text.
        const PublicKey publicKey{QByteArray::fromBase64(fileBytes(folder.filePath("key.public")))};
        QCOMPARE(publicKey.der.size(), 270);
        QCOMPARE(text.count("signature"), 1);
        QVERIFY(parseSignedNewsFeed(text, publicKey, FeedCheck::SignatureAndSchema));
    }
}

QTEST_GUILESS_MAIN(NewsFeedTest)
#include "news_feed_test.moc"
