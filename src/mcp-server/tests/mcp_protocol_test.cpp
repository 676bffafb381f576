/*
 * Talks to the MCP program with no editor present and checks the protocol itself. The tests send
 * broken or unusual lines, whole batches of input and a closed output pipe, then compare error
 * codes, ids and the number of replies. The later ones go through the lists of tools and resources
 * and check that the entries are complete and can be read. None of them but introducesItself() and
 * one refused case send initialize, so the program has to serve requests without it.
 */
#include "mcp-server/tests/mcp_client.h"
#include "product.h"

#include <QJsonDocument>
#include <QTemporaryDir>

// What zentrix-mcp answers without an editor.
class McpProtocolTest : public QObject
{
    Q_OBJECT

    const QTemporaryDir m_stateFolder;

private slots:
    // The child processes inherit this variable, so it has to be set before the first client
    // starts. The folder is fresh, which keeps an editor running on the same machine out of the
    // tests.
    void initTestCase() { qputenv("ZENTRIX_MCP_STATE_DIR", m_stateFolder.path().toUtf8()); }

    void survivesHostileLines_data()
    {
        QTest::addColumn<QByteArray>("line");
        QTest::addColumn<int>("code");
        // 16 << 20 is 16,777,216 bytes.
        const QByteArray huge(16 << 20, 'a');
        QTest::newRow("blanks") << QByteArray("  ") << -32700;
        // The request inside is valid, but a message must be an object, so the array as a whole is
        // refused.
        QTest::newRow("batch") << QByteArray("[{'id':1,'method':'ping'}]") << -32700;
        // A million open brackets would exhaust the stack of a recursive parser that has no depth
        // limit.
        QTest::newRow("deep") << "{'a':" + QByteArray(1'000'000, '[') << -32700;
        // A double ends near 1.8e308, so 1e999 cannot be held as a number.
        QTest::newRow("number out of range")
            << QByteArray("{'id':1e999,'method':'ping'}") << -32700;
        // The byte c3 starts a two-byte character, but 28 cannot continue it, and ff never occurs
        // in UTF-8.
        QTest::newRow("broken UTF-8") << QByteArray("{'id':1,'method':'\xc3\x28\xff'}") << -32700;
        // The text before the zero byte is a complete ping, so a reader that stops there would
        // wrongly answer it.
        QTest::newRow("zero byte") << QByteArray("{'id':1,'method':'ping'}") + '\0' + "x" << -32700;
        QTest::newRow("16 MiB of no JSON") << huge << -32700;
        // This line is valid JSON. It has to get through the parser and fail only as a bad
        // parameter, hence the other code.
        QTest::newRow("16 MiB of an address")
            << "{'id':1,'method':'resources/read','params':{'uri':'zentrix-mcp://pipe-mappings/" +
                   huge + "'}}"
            << -32602;
    }

    void survivesHostileLines()
    {
        QFETCH(QByteArray, line);
        McpClient client;
        client.send(line);
        const QJsonValue reply = client.next();
        QTEST(reply["error"]["code"].toInt(), "code");
        // The reply to the ping shows that the program still runs, and that the bad line brought
        // one message and no more.
        COMPARE_MEMBERS(client.request("ping"), "{'id':'request','result':{}}");
    }

    void answersEachRequestOnceAndNothingElse()
    {
        McpClient client;
        // Seven lines follow the two blank ones. The ping without an id and the empty object stay
        // unanswered, whereas an id of null does get a reply. The result with id 1 belongs to no
        // open question and lacks a method, and 7 is no object. The last request has no line end,
        // so the end of the input must complete it.
        client.write("\n\r\n{\"method\":\"ping\"}\n{}\n{\"id\":null,\"method\":\"ping\"}\r\n"
                     "{\"id\":1,\"result\":{}}\n7\n{\"id\":2.5,\"method\":\"ping\"}");
        // The replies stay readable after the exit. Since the program can write nothing more, the
        // check at the end proves that there is no further message.
        QVERIFY(client.finish());
        QCOMPARE(client.next(), json("{'jsonrpc':'2.0','id':null,'result':{}}"));
        COMPARE_MEMBERS(client.next(),
                        "{'id':1,'error':{'code':-32600,'message':'Missing method.'}}");
        COMPARE_MEMBERS(client.next(),
                        "{'id':null,'error':{'message':'Invalid JSON payload.','data':null}}");
        QCOMPARE(client.next(), json("{'jsonrpc':'2.0','id':2.5,'result':{}}"));
        QVERIFY(!client.hasMessage());
    }

    void outlivesItsReader()
    {
        QProcess shell;
        // The argument after the script becomes $0, the program. 'true' exits without reading, so
        // the replies to the many bad lines meet a closed pipe. PIPESTATUS counts from 0, so index
        // 2 is the program, and it must still exit with 0.
        const QString script = "yes 7 | head -n 100000 | \"$0\" | true; exit ${PIPESTATUS[2]}";
        // PIPESTATUS is a feature of bash that a plain sh need not have.
        shell.start("bash", {"-c", script, mcpProgramPath()});
        QVERIFY(shell.waitForFinished());
        QCOMPARE(shell.exitCode(), 0);
    }

    void refusesBadRequests_data()
    {
        QTest::addColumn<QString>("method");
        QTest::addColumn<QString>("params");
        QTest::addColumn<QString>("error");
        // Method names are case-sensitive: 'ping' works, 'Ping' does not.
        QTest::newRow("method") << "Ping"
                                << "{}"
                                << "{'code':-32601,'message':'Unsupported method `Ping`.'}";
        // The error lists the versions that are supported, so a client can choose another one.
        QTest::newRow("version") << "initialize"
                                 << "{'protocolVersion':'2024-11-05'}"
                                 << "{'code':-32602,'data':{'requested':'2024-11-05','supported':['"
                                    "2025-06-18','2025-11-25']}}";
        QTest::newRow("tool") << "tools/call"
                              << "[]"
                              << "{'code':-32602,'message':'Unknown tool.'}";
        // An explicit null is not taken for missing arguments.
        QTest::newRow("arguments") << "tools/call"
                                   << "{'name':'zentrix_connect','arguments':null}"
                                   << "{'message':'Tool arguments must be a JSON object.'}";
        QTest::newRow("resource") << "resources/read"
                                  << "{'uri':'zentrix-mcp://Status'}"
                                  << "{'message':'Unknown resource URI.'}";
        QTest::newRow("two segments") << "resources/read"
                                      << "{'uri':'zentrix-mcp://pipe-mappings/a/b'}"
                                      << "{'message':'Pipe mappings resource requires exactly one "
                                         "URI-encoded address path segment.'}";
        // A question mark with nothing behind it is already enough to be refused.
        QTest::newRow("query")
            << "resources/read"
            << "{'uri':'zentrix-mcp://pipe-port-options/[[0,0]]?'}"
            << "{'message':'Pipe port options resource requires the concrete URI form "
               "zentrix-mcp://pipe-port-options/<uri-encoded-address>.'}";
        // The segment decodes to [], which is an array but names no place.
        QTest::newRow("address") << "resources/read"
                                 << "{'uri':'zentrix-mcp://pipe-mappings/%5B%5D'}"
                                 << "{'message':'Pipe address must contain at least one segment.'}";
        QTest::newRow("constant resource")
            << "resources/subscribe"
            << "{'uri':'zentrix-mcp://empty-preset'}"
            << "{'message':'Resource URI does not support subscriptions.'}";
        QTest::newRow("pipe resource")
            << "resources/unsubscribe"
            << "{'uri':'zentrix-mcp://pipe-mappings/'}"
            << "{'message':'Resource URI does not support subscriptions.'}";
    }

    void refusesBadRequests()
    {
        QFETCH(QString, method);
        QFETCH(QString, params);
        QFETCH(QString, error);
        COMPARE_MEMBERS(McpClient().request(method.toUtf8(), params.toUtf8()).value("error"),
                        error.toUtf8());
    }

    void introducesItself()
    {
        // The program answers with the version asked for, although it supports a newer one.
        const QJsonValue reply =
            McpClient().request("initialize", "{'protocolVersion':'2025-06-18'}");
        COMPARE_MEMBERS(reply["result"],
                        "{'protocolVersion':'2025-06-18','serverInfo':{'name':'zentrix-mcp-proxy'},"
                        "'capabilities':{'resources':{'subscribe':true}}}");
        const QString instructions = reply["result"]["instructions"].toString();
        QVERIFY(instructions.startsWith("For preset edits") && !instructions.contains('\n'));
    }

    void describesEveryToolInFull()
    {
        McpClient client;
        const QJsonValue list = client.request("tools/list").value("result");
        const QJsonArray tools = list["tools"].toArray();
        // A new tool has to be counted here, and the index used below depends on the order of the
        // list.
        QCOMPARE(tools.size(), 13);
        for (const QJsonValue &tool : tools) {
            // QJsonObject returns its keys sorted, so the joined text also shows that no tool has
            // a key too many.
            QCOMPARE(tool.toObject().keys().join(' '), "annotations description inputSchema name");
            COMPARE_MEMBERS(tool["inputSchema"], "{'type':'object','additionalProperties':false}");
        }
        COMPARE_MEMBERS(
            tools[4].toObject().value("inputSchema")["properties"]["address"]["anyOf"][0],
            "{'title':'Pipe address'}");
        // Shared parts of the schemas must be written out in full; the marker may not remain
        // anywhere in the list.
        QVERIFY(!QJsonDocument(tools).toJson().contains("$shared"));
    }

    void readsWhatItLists()
    {
        McpClient client;
        const QJsonValue list = client.request("resources/list").value("result");
        QCOMPARE(list["resources"].toArray().size(), 9);
        for (const QJsonValue entry : list["resources"].toArray()) {
            const QByteArray params = "{'uri':'" + entry["uri"].toString().toUtf8() + "'}";
            const QJsonValue read = client.request("resources/read", params).value("result");
            QCOMPARE(read["contents"][0]["uri"], entry["uri"]);
            // The same resource is read by method and by tool, and both must give the same result,
            // even where an editor would be needed.
            QCOMPARE(client.call("resources_read", params).value("result")["structuredContent"],
                     read);
        }
        QCOMPARE(client.call("resources_list").value("result")["structuredContent"], list);
        QCOMPARE(client.read("empty-preset").value("$schema").toString(), product::presetSchema);
        QCOMPARE(client.read("apply-preset-patch-examples").value("examples").toArray().size(), 15);
        // The entry at index 12 has the mask 1 << 12 = 4096, given as text.
        COMPARE_MEMBERS(client.read("probe-filter-mask-guide").value("typeBits")[12],
                        "{'apiName':'clock','maskValue':'4096'}");
        COMPARE_MEMBERS(client.call("resource_templates_list")
                            .value("result")["structuredContent"]["resourceTemplates"][1],
                        "{'name':'Zentrix pipe "
                        "mappings','uriTemplate':'zentrix-mcp://pipe-mappings/{address}'}");
    }
};

QTEST_GUILESS_MAIN(McpProtocolTest)
#include "mcp_protocol_test.moc"
