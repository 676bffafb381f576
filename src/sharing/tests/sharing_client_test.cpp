/*
 * Tests the client below the model: loading the service's lists, walking through pages, parsing
 * patches and downloading files. Most cases give the fake service one bad answer and compare the
 * result code, which codeOf() makes a plain number with 0 for success. The tables change a single
 * spot of a valid page, so that a refusal can have just one cause. readyClient() has loaded the
 * lists, which queries and downloads here build on, while newClient() has not.
 */
#include "sharing/client.h"

#include "testing/files.h"
#include "testing/services/fake_presetgarden.h"

#include <QTest>

using namespace presetgarden;

using Reply = FakePresetgarden::Answer;
// Lets a reply be a column of the test tables.
Q_DECLARE_METATYPE(Reply)

namespace {

// A page with one patch that passes as it stands. The view count is beyond 32 bits on purpose.
constexpr char onePage[] = R"([{"id": 1, "self": "", "link": "", "slug": "", "title": "T",
    "created_at": "", "updated_at": "2021-06-01T12:00:00+00:00", "excerpt": "",
    "comment_count": 0, "view_count": 5000000000, "like_count": 0, "download_count": 0,
    "categories": [], "tags": [], "platform": {}, "state": {}, "artwork": null, "author": {}}])";

// The two headers carry the paging. A list without them is refused, so each reply that should get
// as far as the parser needs them.
Reply list(const QByteArray &body, const QByteArray &total = "1", const QByteArray &pages = "1")
{
    Reply reply{200, body};
    reply.headers["x-wp-total"] = total;
    reply.headers["x-wp-totalpages"] = pages;
    return reply;
}

// Replaces each occurrence, and leaves the page sound if there is none, so `before` has to occur
// exactly once.
Reply pageWith(const char *before, const char *after)
{
    return list(QByteArray(onePage).replace(before, after));
}

Reply redirect(const QByteArray &location)
{
    Reply reply{302};
    reply.headers["Location"] = location;
    return reply;
}

template <typename Value> result_t codeOf(const Answer<Value> &answer)
{
    return answer ? RESULT_OK : answer.error();
}

} // namespace

class SharingClientTest : public QObject
{
    Q_OBJECT

    std::optional<FakePresetgarden> m_service;

    Client newClient() const
    {
        return {
            m_service->origin(), "A/B", {1, 17, 0, {}},
              "Vornik"
        };
    }

    // The outcome of init() is not checked. If it failed, the tests that use the client would fail
    // in its place.
    Client readyClient() const
    {
        Client client = newClient();
        client.init(FakePresetgarden::authorityFile());
        return client;
    }

private slots:
    void init() { m_service.emplace(); }

    void loadsListsOnce()
    {
        Client client = readyClient();
        QCOMPARE(client.platformId("Zentrix"), 5);
        // Names are compared with case, and 0 means unknown.
        QCOMPARE(client.platformId("zentrix"), 0);
        // Succeeds without an authority file because nothing is requested any more: the count
        // stays at 8.
        QVERIFY(client.init({}));
        QCOMPARE(m_service->targets().size(), 8);
        QCOMPARE(m_service->targets().last(), "/api/alpha/licenses/?page=2&per_page=30");
        // The slash in "A/B" becomes an underscore, as a slash separates name and version in this
        // header.
        QCOMPARE(m_service->userAgent(),
                 "A_B/1.17.0 ['Vornik'] Linux x64 (libpresetgarden: 0.9.0-Release)");
    }

    // The fake's certificate comes from its own authority, so without that file the connection
    // must fail.
    void trustsNoStranger() { QCOMPARE(codeOf(newClient().init({})), RESULT_REQUEST_FAILED); }

    void refusesBrokenLists_data()
    {
        QTest::addColumn<Reply>("reply");
        QTest::addColumn<int>("code");
        const QByteArray huge = "999999999999999999";
        QTest::newRow("refused") << Reply{500} << -1;
        QTest::newRow("no paging headers") << Reply{200, "[]"} << -1;
        QTest::newRow("empty") << list("[]", "0") << -4;
        QTest::newRow("no description")
            << list(R"([{"id": 1, "self": "", "name": "", "slug": ""}])") << -4;
        // The headers promise pages without end while the list is empty. The client has to stop by
        // itself.
        QTest::newRow("endless") << list("[]", huge, huge) << -4;
        const QByteArray entry =
            R"([{"id": 1, "self": "", "name": "", "description": "", "slug": ""}])";
        // Here each page has a valid entry and 6 MiB of blanks, so it is the amount of data that
        // must end the loading.
        QTest::newRow("endless long pages")
            << list(entry + QByteArray(6 << 20, ' '), huge, huge) << -1;
    }

    void refusesBrokenLists()
    {
        QFETCH(Reply, reply);
        m_service->answer("/states/", reply);
        Client client = newClient();
        QTEST(codeOf(client.init(FakePresetgarden::authorityFile())), "code");
        // Only the list of states was broken, yet nothing of the others may be used after a failed
        // init().
        QCOMPARE(client.platformId("Zentrix"), 0);
    }

    void walksPages()
    {
        QueryParams params;
        params.perPage = 5;
        Query query = readyClient().query(params);
        QCOMPARE(query.fetchNext().value().size(), 5);
        QCOMPARE(query.total(), 8u);
        // Eight patches at five a page make two pages. After the first, both are true: there is
        // more, and the page to come is the last.
        QVERIFY(query.hasMore() && query.isLastPage());

        m_service->answer("page=2", list("{", "8", "2"));
        QCOMPARE(codeOf(query.fetchNext()), RESULT_INVALID_JSON);
        m_service->behave();
        // A failed fetch does not move on, so the same page is asked for again. Pages 1, 2 and 2
        // make the three requests counted below, and the call past the end sends none.
        QCOMPARE(query.fetchNext().value().first().title, "Meantone organ");
        QVERIFY(!query.hasMore() && query.fetchNext().value().isEmpty());
        QCOMPARE(m_service->targets("/patches/").size(), 3);
        QCOMPARE(codeOf(Query().fetchNext()), RESULT_NO_QUERY);
    }

    // In the codes, -1 means that the request failed, -3 that the text is not JSON, and -4 that it
    // is JSON of the wrong shape.
    void judgesPages_data()
    {
        QTest::addColumn<Reply>("reply");
        QTest::addColumn<int>("code");
        QTest::newRow("sound") << list(onePage) << 0;
        QTest::newRow("no matches") << list("[]", "0", "0") << 0;
        // Seven matches cannot fit on zero pages.
        QTest::newRow("counts disagree") << list("[]", "7", "0") << -4;
        QTest::newRow("no list") << list("{}") << -4;
        QTest::newRow("a number for a patch") << pageWith("}]", "}, 1]") << -4;
        // The patch without its brackets: ten copies put before the original make eleven on the
        // page.
        const QByteArray patchAndComma = QByteArray(onePage).mid(1).chopped(1) + ',';
        QTest::newRow("more patches than anybody asks for")
            << pageWith("[{", '[' + patchAndComma.repeated(10) + '{') << -4;
        QTest::newRow("text after the end") << pageWith("}]", "}] x") << -3;
        QTest::newRow("comment") << pageWith("}]", "}/**/]") << -3;
        // Three million open brackets must give an error, not exhaust the stack.
        QTest::newRow("deep nesting") << list(QByteArray(3 << 20, '[')) << -3;
        // The body is valid JSON, so only its 17 MiB can be the reason to refuse it.
        QTest::newRow("unpacks without end") << list(QByteArray(17 << 20, ' ') + "[]") << -1;
        QTest::newRow("redirect to no port") << redirect("https://a:99999999999999/") << -1;
        QTest::newRow("id as text") << pageWith(R"("id": 1)", R"("id": "1")") << -4;
        // What counts is the value, not the spelling: 1.0 is whole, 1.5 is not. 2147483648 is one
        // more than a signed 32-bit id can hold.
        QTest::newRow("whole id with a point") << pageWith(R"("id": 1)", R"("id": 1.0)") << 0;
        QTest::newRow("id with a fraction") << pageWith(R"("id": 1)", R"("id": 1.5)") << -4;
        QTest::newRow("id too large") << pageWith(R"("id": 1)", R"("id": 2147483648)") << -4;
        QTest::newRow("number for a text") << pageWith(R"("T")", "99999999999999999999999") << -4;
        QTest::newRow("artwork false") << pageWith("null", "false") << -4;
        QTest::newRow("artwork without URL") << pageWith("null", "{}") << 0;
        QTest::newRow("no author") << pageWith(R"("author": {})", R"("author": null)") << -4;
    }

    void judgesPages()
    {
        QFETCH(Reply, reply);
        m_service->answer("/patches/", reply);
        QTEST(codeOf(readyClient().query({}).fetchNext()), "code");
    }

    void isLenientInsidePatch()
    {
        // Put in place of the empty tags, this gives the patch a second title as well.
        const char tags[] = R"("title": "second",
            "tags": [3, {"id": 4, "name": "n"}, {"id": 5, "slug": "s\u0000x", "name": "n"}])";
        const Patch patch = parsePatchPage(pageWith(R"("tags": [])", tags).body).value().first();
        // Of two equal keys the first one counts. An empty time becomes -1.
        QCOMPARE(patch.title, "T");
        QCOMPARE(patch.created_at, -1);
        QCOMPARE(patch.updated_at, 1622548800);
        QCOMPARE(patch.view_count, 5000000000);
        QStringList entries;
        for (const TaxonomyInline &tag : patch.tags)
            entries += QString::number(tag.id) + tag.slug + tag.name;
        // Broken tags keep their place as empty entries with id 0: first the plain number, then
        // the one without a slug. In the third, the slug ends at its null character, so "s"
        // remains of it.
        QCOMPARE(entries, QStringList({"0", "0", "5sn"}));
    }

    void fetchesRecordAndFile()
    {
        const Client client = readyClient();
        Patch listed;
        listed.id = 108;
        listed.title = "As listed";
        const PatchExtended patch = client.fetchPatch(listed).value();
        // What the list said takes precedence over the fetched record.
        QCOMPARE(patch.title, "As listed");
        m_service->answer("/moved", redirect(patch.files.first().url.toUtf8()));
        // Scheme and host are the same in capitals, so the upper-case origin must be accepted too.
        for (const QByteArray &site : {m_service->origin(), m_service->origin().toUpper()})
            QCOMPARE(client.download(site + "/moved").value(),
                     fileBytes(FakePresetgarden::snapshotFolder() + "/octave_up.zxp"));
        listed.id = 9;
        QCOMPARE(codeOf(client.fetchPatch(listed)), RESULT_REQUEST_FAILED);
    }

    void givesUpOnEndlessAnswer()
    {
        const Connection connection{m_service->origin(), "", FakePresetgarden::authorityFile()};
        const auto get = [&connection](const char *target) {
            // At most 1 MiB and half a second. The redirected request must end as well, so a
            // redirect gives no way around the limits.
            return connection.get(target, {1 << 20, std::chrono::milliseconds(500)}, {});
        };
        Reply endless{200};
        endless.isEndless = true;
        m_service->answer("/slow", endless);
        m_service->answer("/moved", redirect("/slow"));
        for (const char *const target : {"/slow", "/moved"})
            QVERIFY(!get(target));
    }

    void takesNoErrorPageForFile()
    {
        const Client client = readyClient();
        // An error page has a body too, which must not be passed off as the file. 404 and 503 have
        // codes of their own, the others share -1.
        for (const auto &[status, code] : {
                 std::pair(404, -4), {503, -6},
                   {403, -1},
                   {500, -1}
        }) {
            m_service->answer("/file", {status, "<h1>Sorry</h1>"});
            QCOMPARE(codeOf(client.download(m_service->origin() + "/file")), code);
        }
        // A file on another host is refused with the same code as a missing one.
        QCOMPARE(codeOf(client.download("https://elsewhere.example/files/101.png")), -4);
        const QByteArray url = m_service->origin() + "/files/101.png";
        // The URL was put together before, as it needs the service. With the server gone, the code
        // says that nobody answered, not that the request was refused.
        m_service.reset();
        QCOMPARE(codeOf(client.download(url)), RESULT_NO_RESPONSE);
    }
};

// No widgets are used, so the tests run without a display.
QTEST_GUILESS_MAIN(SharingClientTest)
#include "sharing_client_test.moc"
