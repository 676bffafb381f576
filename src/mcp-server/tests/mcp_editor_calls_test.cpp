/*
 * Checks the traffic between the MCP program and the editor in both directions. Most tests are
 * tables: a FakeEditor gets a reply for one route, a fresh McpClient calls a tool or reads a
 * resource, and the test compares the request that arrived or the payload that came back. In
 * several tables the row's tag is also the name of the tool, so renaming a row changes what is
 * called. The editor object has to exist before the call, as the program looks for it each time.
 */
#include "mcp-server/tests/fake_editor.h"
#include "mcp-server/tests/mcp_client.h"

// What tools and resources ask of the editor, and what they make of its replies.
class McpEditorCallsTest : public QObject
{
    Q_OBJECT

private slots:
    // The tag of each row is the tool to call, without its zentrix_ prefix.
    void passesToolsOn_data()
    {
        QTest::addColumn<QString>("arguments");
        QTest::addColumn<QString>("route");
        QTest::addColumn<QString>("request");
        // The address travels as compact JSON, percent-encoded: [[2,3]] becomes %5B%5B2%2C3%5D%5D.
        QTest::newRow("read_pipe_mappings") << "{'address':[[2,3]]}"
                                            << "pipe-mappings"
                                            << "GET pipe-mappings?address=%5B%5B2%2C3%5D%5D";
        QTest::newRow("list_probe_slots") << "{}"
                                          << "probe-slots"
                                          << "GET probe-slots";
        // This shares its route with the row above; only the HTTP method tells reading from
        // writing. The null address is passed on, not dropped.
        QTest::newRow("set_probe_slot") << "{'address':null,'slot':1}"
                                        << "probe-slots"
                                        << "POST probe-slots {'address':null,'slot':1}";
        // In the text, &, = and + are encoded, or the editor would read '1&a=+' as two parameters.
        // maxGroups is left out because 1.5 is no integer, while a slot of 0 is kept.
        QTest::newRow("read_probe_events") << "{'slot':0,'sinceSeq':'1&a=+','maxGroups':1.5}"
                                           << "probe-events"
                                           << "GET probe-events?slot=0&sinceSeq=1%26a%3D%2B";
        QTest::newRow("preset_patch")
            << "{'expectedRevision':3,'patch':['é']}"
            << "apply-preset-patch"
            << "POST apply-preset-patch {'expectedRevision':3,'patch':['é']}";
        // The tool says 'preset' where the editor's route says 'default', so the value is
        // translated on the way.
        QTest::newRow("set_default_port_names") << "{'destination':'preset'}"
                                                << "set-port-names"
                                                << "POST set-port-names {'destination':'default'}";
    }

    void passesToolsOn()
    {
        QFETCH(QString, arguments);
        QFETCH(QString, route);
        FakeEditor editor;
        // A connected editor lets preset_patch go straight to its request, with no device question
        // before it.
        editor.answer("status", "{'connected':true}");
        editor.answer(route, "{'ok':true,'revision':4}");
        // The whole result is compared here, not just some members, so the editor's reply must
        // arrive with nothing added.
        QCOMPARE(
            McpClient()
                .call(QTest::currentDataTag(), arguments.toUtf8())
                .value("result")
                .toObject(),
            json("{'content':[],'isError':false,'structuredContent':{'ok':true,'revision':4}}"));
        // The filter leaves out requests to other routes, such as the one for the status.
        QTEST(editor.requests(route).join('\n'), "request");
        QVERIFY(!editor.healthProbeHadToken());
    }

    // Reading and writing treat the same bad reply differently, so most cases come as a pair of a
    // GET and a POST tool.
    void tellsWhatWentWrong_data()
    {
        QTest::addColumn<QString>("tool");
        QTest::addColumn<int>("status");
        QTest::addColumn<QString>("body");
        QTest::addColumn<QString>("payload");
        const QString get = "list_probe_slots", post = "set_probe_slot";
        const QString refusal = "{'ok':false,'error':'Revision mismatch.','revision':4}";
        // A refused GET keeps only the reason and tells that the editor is there; the revision is
        // lost. A refused POST hands on the whole body, revision included.
        QTest::newRow("GET refused")
            << get << 409 << refusal
            << "{'error':'Revision mismatch.','editorAvailable':true,'revision':'absent'}";
        QTest::newRow("POST refused") << post << 409 << refusal << refusal;
        // With an empty body, the HTTP status is all that is left to report.
        QTest::newRow("no reason") << post << 503 << ""
                                   << "{'error':'Editor returned HTTP 503.'}";
        // An error that is not text is treated like a missing one.
        QTest::newRow("reason is no text") << get << 409 << "{'error':5}"
                                           << "{'error':'Editor returned HTTP 409.'}";
        QTest::newRow("GET gives an array") << get << 200 << "[]"
                                            << "{'error':'Editor returned invalid JSON.'}";
        QTest::newRow("POST gives an array") << post << 200 << "[]"
                                             << "{'error':'Invalid JSON payload.'}";
        // An empty object is valid JSON, but as the reply to a POST it counts as invalid.
        QTest::newRow("POST gives nothing") << post << 200 << "{}"
                                            << "{'error':'Editor returned invalid JSON.'}";
        // Without 'ok' the result is marked as an error, yet the body is passed on and no error
        // text is made up.
        QTest::newRow("200, but not ok") << get << 200 << "{'slots':[]}"
                                         << "{'slots':[],'error':'absent'}";
    }

    void tellsWhatWentWrong()
    {
        QFETCH(QString, tool);
        QFETCH(int, status);
        QFETCH(QString, body);
        QFETCH(QString, payload);
        FakeEditor editor;
        // Both tools use this route, so one answer serves the GET and the POST rows.
        editor.answer("probe-slots", {
                                         FakeEditor::Reply{body.toUtf8(), status}
        });
        COMPARE_MEMBERS(McpClient().call(tool.toUtf8()).value("result"),
                        "{'isError':true,'structuredContent':" + payload.toUtf8() + '}');
    }

    void findsTheEditorAnewForEachCall()
    {
        FakeEditor editor;
        editor.answer("status", "{'signedIn':true}");
        McpClient client;
        // The client is already running, so what it finds from here on cannot stem from a lookup
        // at its start.
        editor.withdraw();
        COMPARE_MEMBERS(
            client.read("status"),
            "{'ok':false,'editorAvailable':false,'message':'No running Zentrix Editor detected.'}");
        // A port where nothing answers, a scheme that is not HTTP, and a port far above 65535 must
        // all end in the same message.
        for (const char *const baseUrl :
             {"http://127.0.0.1:1", "ftp://127.0.0.1", "http://localhost:99999999999"}) {
            editor.advertise("secret", baseUrl);
            QVERIFY(client.read("status").value("error").toString().endsWith("is not reachable."));
        }
        // The editor is reachable this time but refuses the request, so it counts as available and
        // its own error is shown.
        editor.advertise("stale");
        COMPARE_MEMBERS(client.read("status"),
                        "{'ok':false,'editorAvailable':true,'error':'Unauthorized.'}");
        editor.advertise();
        const QJsonObject status = client.read("status");
        COMPARE_MEMBERS(
            status,
            "{'ok':true,'editor':{'signedIn':true},'discovery':{'pid':42,'updatedAtMs':'1000'}}");
        // The exact list of keys makes sure that nothing else from the advertisement, such as a
        // token, reaches the client.
        QCOMPARE(status["discovery"].toObject().keys().join(' '), "baseUrl pid updatedAtMs");
    }

    // The content column names only the members to check; 'absent' marks one that must not be
    // there.
    void readsResources_data()
    {
        QTest::addColumn<QString>("resource");
        QTest::addColumn<QString>("reply");
        QTest::addColumn<QString>("content");
        const QString rows = "{'ok':true,'rows':[1]}";
        QTest::newRow("snapshot") << "document-snapshot" << rows << rows;
        QTest::newRow("snapshot with options")
            << "document-snapshot-with-port-options" << rows << rows;
        // The segment decodes to [[0,1]].
        QTest::newRow("pipe") << "pipe-port-options/%5B%5B0%2C1%5D%5D" << rows << rows;
        // Here %25 stands for the percent sign, so %255B becomes %5B and then [. A client that
        // encodes an already encoded address is still understood.
        QTest::newRow("pipe, encoded twice")
            << "pipe-mappings/%255B%255B0%252C1%255D%255D" << rows << rows;
        // The revision may be null, but the next row shows that it may not be missing. The
        // warnings are dropped and the discovery is added.
        QTest::newRow("preset")
            << "current-preset"
            << "{'ok':true,'revision':null,'preset':{'version':1},'warnings':[]}"
            << "{'ok':true,'revision':null,'preset':{'version':1},'warnings':'absent','discovery':{"
               "'pid':42}}";
        QTest::newRow("preset without revision")
            << "current-preset"
            << "{'ok':true,'preset':{}}"
            << "{'error':'Editor returned invalid current preset payload.'}";
        // The braces are left out so that the rows can append a table of their own.
        const QString names =
            "'ok':true,'revision':2,'presetPortNames':{'a':1},'defaultPortNames':{},'"
            "effectivePortNames':{},'portNameOverrideOrder':[],'portNameUtf8BytesTotal':9";
        // The reply says nothing about a connection, so 'connected' is reported as false.
        QTest::newRow("port names")
            << "port-names" << '{' + names + ",'portSummaryTable':[1]}"
            << '{' + names + ",'portSummaryTable':[1],'connected':false,'editorAvailable':true}";
        // A table of the wrong type is dropped, while the rest of the reply still counts.
        QTest::newRow("port names, table is none")
            << "port-names" << '{' + names + ",'portSummaryTable':{}}"
            << "{'ok':true,'portSummaryTable':'absent'}";
        QTest::newRow("port names missing")
            << "port-names" << rows << "{'error':'Editor returned invalid port names payload.'}";
        // The count must be a number; the text '0' makes the whole reply invalid.
        QTest::newRow("device count as text")
            << "available-devices"
            << "{'ok':true,'devices':[],'deviceCount':'0'}"
            << "{'error':'Editor returned invalid available devices payload.'}";
    }

    void readsResources()
    {
        QFETCH(QString, resource);
        QFETCH(QString, reply);
        QFETCH(QString, content);
        FakeEditor editor;
        // The route is the part before the first slash: 'pipe-mappings/%255B…' is answered under
        // 'pipe-mappings'.
        editor.answer(resource.section('/', 0, 0), reply.toUtf8());
        COMPARE_MEMBERS(McpClient().read(resource.toUtf8()), content.toUtf8());
    }

    void refusesBadArgumentsByItself_data()
    {
        QTest::addColumn<QString>("arguments");
        QTest::addColumn<QString>("payload");
        // Segments are counted from 0, so the first pair is the one complained about.
        QTest::newRow("read_pipe_mappings")
            << "{'address':[[0,-1]]}"
            << "{'error':'Pipe address column at segment 0 must be a non-negative integer.'}";
        QTest::newRow("connect_assessment")
            << "{'serial':5,'confirmReplace':1}"
            << "{'errorCode':'invalid_serial','error':'serial must be a string when provided.'}";
        // The arguments are the same as in the row above, but connect ignores a serial that is no
        // text and objects to the flag instead.
        QTest::newRow("connect")
            << "{'serial':5,'confirmReplace':1}"
            << "{'errorCode':'invalid_confirm_replace','tool':'zentrix_connect'}";
        // When a resource is read by way of a tool, its errors come as a tool result and not as a
        // JSON-RPC error.
        QTest::newRow("resources_read")
            << "{'uri':'zentrix-mcp://pipe-mappings/x'}"
            << "{'error':'Pipe address must contain a JSON array of coordinate pairs.'}";
        QTest::newRow("resources_subscribe")
            << "{'uri':'zentrix-mcp://empty-preset'}"
            << "{'error':'Resource URI does not support subscriptions.'}";
        QTest::newRow("resources_unsubscribe") << "{}"
                                               << "{'ok':false,'error':'Unknown resource URI.'}";
    }

    void refusesBadArgumentsByItself()
    {
        QFETCH(QString, arguments);
        QFETCH(QString, payload);
        const FakeEditor editor;
        COMPARE_MEMBERS(
            McpClient().call(QTest::currentDataTag(), arguments.toUtf8()).value("result"),
            "{'isError':true,'structuredContent':" + payload.toUtf8() + '}');
        // An editor is there to be asked, so an empty list proves that the arguments were refused
        // before any request.
        QCOMPARE(editor.requests(), QStringList());
    }
};

QTEST_GUILESS_MAIN(McpEditorCallsTest)
#include "mcp_editor_calls_test.moc"
