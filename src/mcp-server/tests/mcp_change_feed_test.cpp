/*
 * Tests how changes in the editor reach a subscribed client as notices. A Feed pairs a FakeEditor
 * with a client that has subscribed to the document snapshot; a test changes canned replies, ends
 * the open poll with answerPoll, and then reads the notice or waits for the next poll. The order
 * matters: a reply has to be changed before the poll is answered, as the program may read it at
 * once. That nothing was announced is shown by a ping whose answer comes first.
 */
#include "mcp-server/tests/fake_editor.h"
#include "mcp-server/tests/mcp_client.h"

#include <QElapsedTimer>

namespace {

constexpr int patience = 30'000;

QByteArray uriParams(const QByteArray &resource)
{
    return "{'uri':'zentrix-mcp://" + resource + "'}";
}

QJsonObject notice(const QByteArray &resource)
{
    return json("{'jsonrpc':'2.0','method':'notifications/resources/updated','params':" +
                uriParams(resource) + '}');
}

QByteArray changed(const QByteArray &resource)
{
    // The null entry has to be skipped by the program. latestSeq is 42, unlike the 7 given at
    // registration, so the next poll shows which one was taken.
    return "{'ok':true,'latestSeq':42,'changedResources':[null,'zentrix-mcp://" + resource + "']}";
}

// An editor, and a client that has subscribed to its snapshot.
struct Feed {
    // Stands before the client, since the editor has to be advertised before the program starts.
    FakeEditor editor;
    McpClient client;

    Feed()
    {
        editor.answer("document-snapshot", "{'revision':1}");
        client.request("resources/subscribe", uriParams("document-snapshot"));
    }

    // All that came of the polls before has been written by then.
    bool reachesPoll(int number) const
    {
        // A poll is logged when it arrives: poll 3 means that two have been answered and dealt
        // with.
        return QTest::qWaitFor([&] { return editor.requests("resource-changes").size() == number; },
                               patience);
    }

    // A notice written earlier would be read in place of the ping's answer, and it has no result.
    bool hasNoNotice() { return client.request("ping").contains("result"); }
};

} // namespace

class McpChangeFeedTest : public QObject
{
    Q_OBJECT

private slots:
    void announcesOnlyRealChanges()
    {
        Feed feed;
        // The first change leaves the revision at 1, and the second is of a resource that isn't
        // subscribed; neither may be announced.
        feed.editor.answerPoll(changed("document-snapshot"));
        feed.editor.answerPoll(changed("port-names"));
        QVERIFY(feed.reachesPoll(3));
        QVERIFY(feed.hasNoNotice());

        feed.editor.answer("document-snapshot", "{'revision':2}");
        feed.editor.answerPoll(changed("document-snapshot"));
        QCOMPARE(feed.client.next(), notice("document-snapshot"));
        QCOMPARE(
            feed.editor.requests("mcp-sessions").mid(0, 4),
            QStringList(
                {"POST mcp-sessions/register {}",
                 "POST mcp-sessions/subscriptions "
                 "{'sessionId':'a+b','subscribedUris':['zentrix-mcp://document-snapshot']}",
                 "GET mcp-sessions/resource-changes?sessionId=a%2Bb&sinceSeq=7&timeoutMs=5000",
                 "GET mcp-sessions/resource-changes?sessionId=a%2Bb&sinceSeq=42&timeoutMs=5000"}));
    }

    void catchesUpOnWhatWasSubscribedDuringAPoll()
    {
        Feed feed;
        QVERIFY(feed.reachesPoll(1));
        feed.editor.answer("status", "{'connected':false}");
        QCOMPARE(feed.client.request("resources/subscribe", uriParams("status")).value("result"),
                 QJsonObject());
        // The status changes while the first poll is open, and that poll reports the snapshot
        // alone. The notice shows that the new subscription is compared with its content from when
        // it was made.
        feed.editor.answer("status", "{'connected':true,'syncStatus':1,'syncStatusName':'a'}");
        feed.editor.answerPoll(changed("document-snapshot"));
        QCOMPARE(feed.client.next(), notice("status"));

        // A different syncStatus and its name alone aren't announced.
        feed.editor.answer("status", "{'connected':true,'syncStatus':2,'syncStatusName':'b'}");
        feed.editor.answerPoll(changed("status"));
        QVERIFY(feed.reachesPoll(3));
        QVERIFY(feed.hasNoNotice());
    }

    void followsTheEditorAwayAndBack()
    {
        Feed feed;
        QVERIFY(feed.reachesPoll(1));
        feed.editor.withdraw();
        feed.editor.answerPoll(changed("status"));
        QCOMPARE(feed.client.next(), notice("document-snapshot"));
        // The return is a change as well: from the error content back to revision 1.
        feed.editor.advertise();
        QCOMPARE(feed.client.next(), notice("document-snapshot"));
        QVERIFY(feed.reachesPoll(2));
        QCOMPARE(feed.editor.requests("register").size(), 2);
        QVERIFY(feed.hasNoNotice());
    }

    void tellsOnceThatTheEditorHasGone()
    {
        Feed feed;
        QVERIFY(feed.reachesPoll(1));
        const FakeEditor::Reply stopped{"{'ok':false,'error':'The local API has stopped.'}", 503};
        feed.editor.answer("document-snapshot", {stopped});
        // The 503 replaces the content and is announced once; the loss of the editor afterwards is
        // not announced again.
        feed.editor.answerPoll(changed("document-snapshot"));
        QCOMPARE(feed.client.next(), notice("document-snapshot"));
        QVERIFY(feed.reachesPoll(2));
        feed.editor.withdraw();
        feed.editor.answerPoll(changed("status"));
        QTest::qWait(500); // for the program to find no editor
        QVERIFY(feed.hasNoNotice());
    }

    void registersAgainAfterAPauseWhenTheSessionIsLost()
    {
        Feed feed;
        QVERIFY(feed.reachesPoll(1));
        QElapsedTimer clock;
        clock.start();
        // A latestSeq of -1 means a lost session, even with ok true. The clock is started before
        // the answer, so the whole pause before the new registration is measured.
        feed.editor.answerPoll("{'ok':true,'latestSeq':-1,'changedResources':[]}");
        QVERIFY(feed.reachesPoll(2));
        QCOMPARE(feed.editor.requests("register").size(), 2);
        QVERIFY(clock.elapsed() >= 900);
    }

    void deletesTheSessionWithTheLastSubscription()
    {
        Feed feed;
        QVERIFY(feed.reachesPoll(1));
        COMPARE_MEMBERS(
            feed.client.call("resources_unsubscribe", uriParams("empty-preset")).value("result"),
            "{'structuredContent':{'subscribed':false}}");
        QCOMPARE(feed.editor.requests("delete"), QStringList());
        QCOMPARE(feed.client.request("resources/unsubscribe", uriParams("document-snapshot"))
                     .value("result"),
                 QJsonObject());
        QCOMPARE(feed.editor.requests("delete"),
                 QStringList("POST mcp-sessions/delete {'sessionId':'a+b'}"));

        COMPARE_MEMBERS(
            feed.client.call("resources_subscribe", uriParams("status")).value("result"),
            "{'structuredContent':{'subscribed':true,'uri':'zentrix-mcp://status'}}");
        // The delete has ended poll 1; poll 2 belongs to the session registered for the new
        // subscription.
        QVERIFY(feed.reachesPoll(2));
        QVERIFY(feed.editor.requests("subscriptions").last().endsWith("['zentrix-mcp://status']}"));
    }

    void endsWithTheSessionAndReadsNothingMore()
    {
        Feed feed;
        QVERIFY(feed.reachesPoll(1));
        // Would cause a notice if the program read the snapshot once more while it ends.
        feed.editor.answer("document-snapshot", "{'revision':2}");
        const int before = feed.editor.requests().size();
        QVERIFY(feed.client.finish());
        QCOMPARE(feed.editor.requests().mid(before),
                 QStringList("POST mcp-sessions/delete {'sessionId':'a+b'}"));
        QVERIFY(!feed.client.hasMessage());
    }

    void deletesNoSessionAtAnotherEditor()
    {
        Feed feed;
        QVERIFY(feed.reachesPoll(1));
        // A new owner id at the same address: the session belongs to the owner before, so no
        // delete may be sent.
        feed.editor.advertise();
        feed.client.request("resources/unsubscribe", uriParams("document-snapshot"));
        // Without a delete the poll stays open until it is answered here.
        feed.editor.answerPoll(changed("status"));
        QVERIFY(feed.client.finish());
        QCOMPARE(feed.editor.requests("delete"), QStringList());
    }

    void announcesWhatAToolsScanHasFound()
    {
        FakeEditor editor;
        McpClient client;
        client.request("resources/subscribe", uriParams("available-devices"));
        QTRY_VERIFY_WITH_TIMEOUT(!editor.requests("resource-changes").isEmpty(), patience);
        editor.answer("available-devices", "{'ok':true,'devices':[{}],'deviceCount':1}");
        // No poll is answered, so the notice comes from the scan that the tool causes, and it is
        // written before the tool's own answer.
        QCOMPARE(client.call("connect", "{'serial':'1'}"), notice("available-devices"));
    }
};

QTEST_GUILESS_MAIN(McpChangeFeedTest)
#include "mcp_change_feed_test.moc"
