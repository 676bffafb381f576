/*
 * Tests how connect and preset_patch question the user, and what connect_assessment reports. A
 * fake editor holds prepared replies by route and records the requests it gets, while a McpClient
 * plays the user: call() brings back a result or an elicitation question, and respond() answers
 * that question and brings the next message. The checks look at both ends, the payload the client
 * receives and the requests the editor saw. Whether a question comes at all depends on the
 * capabilities and the protocol version given to initialize().
 */
#include "mcp-server/tests/fake_editor.h"
#include "mcp-server/tests/mcp_client.h"

namespace {

// The name holds %2, a place marker of QString::arg(), and must still reach the titles and
// messages unchanged.
constexpr char studio[] = "{'name':'Studio %2','serial':'123','hardwareVersion':'2'}";

// Gives just the result member; respond() puts the id of the question in front of it.
QByteArray choose(const QByteArray &selection)
{
    return "'result':{'action':'accept','content':{'selection':'" + selection + "'}}";
}

// A reply without these members gives an undefined value, which then compares as 'absent'.
QJsonValue payloadOf(const QJsonObject &reply) { return reply["result"]["structuredContent"]; }

// Disconnected, with two devices in sight; the first attempt to connect wants a confirmation.
struct OfflineEditor : FakeEditor {
    OfflineEditor()
    {
        answer("status", "{'ok':true,'connected':false}");
        answer("available-devices", "{'ok':true,'deviceCount':2,'devices':[" + QByteArray(studio) +
                                        ",{'mode':'bootloader'}]}");
        // A list of replies is used up in order: the first attempt gets confirmation_required, the
        // second one applied.
        answer("connect", {Reply{"{'ok':true,'state':'confirmation_required','device':" +
                                 QByteArray(studio) + '}'},
                           Reply{"{'ok':true,'state':'applied'}"}});
        answer("apply-preset-patch", "{'ok':true,'warnings':['old']}");
    }
};

} // namespace

// The questions to the user, and what follows from the answers.
class McpConnectFlowTest : public QObject
{
    Q_OBJECT

private slots:
    void asksForTheDeviceAndForTheReplacement()
    {
        const OfflineEditor editor;
        McpClient client;
        client.initialize();
        const QJsonObject which = client.call("connect");
        // The answer to the call is itself a request, with an id of the program's own that the
        // client has to repeat.
        COMPARE_MEMBERS(which, "{'id':1,'method':'elicitation/create','params':{'mode':'form'}}");
        // The second device has neither name nor serial, so its value is 'name:' with nothing
        // behind it, and its title falls back to Zentrix with the mode.
        COMPARE_MEMBERS(which["params"]["requestedSchema"]["properties"]["selection"],
                        "{'oneOf':[{'const':'serial:123','title':'Studio %2 (123, HW "
                        "2)'},{'const':'name:','title':'Zentrix "
                        "(bootloader)'},{'const':'cancel','title':'Cancel'}]}");
        // Blanks around a device selection do not matter: ' serial:123 ' still picks serial:123.
        const QJsonObject replace = client.respond(which, choose(" serial:123 "));
        QVERIFY(replace["params"]["message"].toString().startsWith(
            "Connecting to Studio %2 (123, HW 2) would"));
        COMPARE_MEMBERS(client.respond(replace, choose("continue")).value("result"),
                        "{'isError':false,'structuredContent':{'state':'applied'}}");
        // The same connect goes out twice. The first attempt may disconnect but not replace, and
        // confirmReplace joins it only after the user chose to continue.
        QCOMPARE(
            editor.requests(),
            QStringList(
                {"GET available-devices", "POST connect {'confirmDisconnect':true,'serial':'123'}",
                 "POST connect {'confirmDisconnect':true,'confirmReplace':true,'serial':'123'}"}));
    }

    // Each row lists the user's answers in the order of the questions: first the device, then the
    // replacement.
    void changesNothingWithoutAYes_data()
    {
        QTest::addColumn<QString>("tool");
        QTest::addColumn<QByteArrayList>("answers");
        QTest::addColumn<bool>("isError");
        QTest::addColumn<QString>("payload");
        // The decline carries 'continue' as its content, so a row passes only if the action
        // decides and not the selection.
        const QByteArray device = choose("serial:123"),
                         decline =
                             "'result':{'action':'decline','content':{'selection':'continue'}}";
        const QString canceled = "{'ok':false,'canceled':true,'state':'connect_cancelled'}";
        QTest::newRow("Cancel chosen")
            << "connect" << QByteArrayList{choose("cancel")} << false << canceled;
        // The value has the right form, but serial:9 was not among the options, so it is an error
        // and not a cancellation.
        QTest::newRow("device not offered")
            << "connect" << QByteArrayList{choose("serial:9")} << true
            << "{'errorCode':'invalid_elicitation_response','details':'absent'}";
        // An error in place of a result is passed on: its message becomes the error text and its
        // code goes to the details.
        QTest::newRow("client fails")
            << "connect" << QByteArrayList{device, "'error':{'code':1,'message':'No.'}"} << true
            << "{'error':'No.','errorCode':'elicitation_request_failed','details':{'code':1}}";
        QTest::newRow("replacement declined")
            << "connect" << QByteArrayList{device, decline} << false << canceled;
        // Here the decline meets the device question. For a patch that is an error, while a
        // declined replacement is a plain cancellation.
        QTest::newRow("patch, declined")
            << "preset_patch" << QByteArrayList{decline} << true
            << "{'errorCode':'device_selection_cancelled','tool':'zentrix_preset_patch'}";
        // Unlike the device selection, the consent is not trimmed: ' continue' with its blank
        // counts as a no.
        QTest::newRow("patch, nearly Continue")
            << "preset_patch" << QByteArrayList{device, choose(" continue")} << false << canceled;
    }

    void changesNothingWithoutAYes()
    {
        QFETCH(QString, tool);
        QFETCH(QByteArrayList, answers);
        QFETCH(QString, payload);
        const OfflineEditor editor;
        McpClient client;
        client.initialize();
        QJsonObject message = client.call(tool.toUtf8());
        // Each answer goes to the message that the previous one brought, so a row with two answers
        // passes through both questions.
        for (const QByteArray &answer : std::as_const(answers))
            message = client.respond(message, answer);
        QTEST(message.value("result")["isError"].toBool(), "isError");
        COMPARE_MEMBERS(payloadOf(message), payload.toUtf8());
        // A first connect without confirmReplace is allowed, as the rows that choose a device need
        // it; replacing and patching are not.
        QCOMPARE(editor.requests("confirmReplace") + editor.requests("patch"), QStringList());
    }

    // These calls come from a client that never sent initialize, so the program knows of no way to
    // ask and must settle each case itself.
    void connectsWithoutQuestions_data()
    {
        QTest::addColumn<QString>("arguments");
        QTest::addColumn<QString>("route");
        QTest::addColumn<QString>("reply");
        QTest::addColumn<QString>("request");
        QTest::addColumn<QString>("result");
        const QString scan = "available-devices";
        // The serial is trimmed from ' 1 ' to '1' and wins over the name. With the caller's own
        // confirmReplace, no confirmDisconnect is added, and disconnect_required counts as a
        // result, not as an error.
        QTest::newRow("flag given")
            << "{'serial':' 1 ','name':'a','confirmReplace':true}"
            << "connect"
            << "{'ok':true,'state':'disconnect_required'}"
            << "POST connect {'confirmReplace':true,'serial':'1'}"
            << "{'isError':false,'structuredContent':{'state':'disconnect_required'}}";
        const QString byName = "POST connect {'confirmDisconnect':true,'name':'a'}";
        // A state that is no known outcome of connect turns into the error code, even though the
        // editor said ok.
        QTest::newRow("odd state") << "{'name':'a'}"
                                   << "connect"
                                   << "{'ok':true,'state':'ready'}" << byName
                                   << "{'isError':true,'structuredContent':{'errorCode':'ready'}}";
        QTest::newRow("cannot confirm")
            << "{'name':'a'}"
            << "connect"
            << "{'ok':true,'state':'confirmation_required'}" << byName
            << "{'isError':true,'structuredContent':{'errorCode':'connect_confirmation_required'}}";
        // The scan already shows the connection, so no connect request follows. The reply names no
        // device, hence the null.
        QTest::newRow("already connected")
            << "{}" << scan << "{'ok':true,'devices':[],'deviceCount':0,'connected':true}"
            << "GET " + scan
            << "{'isError':false,'structuredContent':{'state':'already_connected','currentDevice':"
               "null}}";
        // A serial that is a number counts as not given, so the program looks for devices instead
        // of connecting to '1'.
        QTest::newRow("no device")
            << "{'serial':1}" << scan << "{'ok':true,'devices':[],'deviceCount':0}"
            << "GET " + scan
            << "{'isError':true,'structuredContent':{'errorCode':'no_devices_available'}}";
        // Even a single device is not picked without asking.
        QTest::newRow("cannot choose")
            << "{}" << scan << "{'ok':true,'devices':[{}],'deviceCount':1}"
            << "GET " + scan
            << "{'isError':true,'structuredContent':{'errorCode':'device_selection_required'}}";
    }

    void connectsWithoutQuestions()
    {
        QFETCH(QString, arguments);
        QFETCH(QString, route);
        QFETCH(QString, reply);
        QFETCH(QString, result);
        FakeEditor editor;
        editor.answer(route, reply.toUtf8());
        COMPARE_MEMBERS(McpClient().call("connect", arguments.toUtf8()).value("result"),
                        result.toUtf8());
        QTEST(editor.requests().join('\n'), "request");
    }

    // An elicitation capability that names only 'url' still allows a form question under protocol
    // 2025-06-18; under the default version the same capability does not, as
    // saysWhyItPatchesOffline() shows.
    void patchesAfterConnecting()
    {
        OfflineEditor editor;
        // Replaces the prepared pair of replies, so the first attempt succeeds and no replacement
        // question comes up.
        editor.answer("connect", "{'ok':true,'state':'equivalent_applied'}");
        McpClient client;
        client.initialize("{'elicitation':{'url':{}}}", "2025-06-18");
        // The editor's own warning stands alone: after a successful connect, no remark about
        // working offline is added.
        COMPARE_MEMBERS(
            payloadOf(client.respond(client.call("preset_patch"), choose("serial:123"))),
            "{'ok':true,'warnings':['old']}");
        QCOMPARE(editor.requests("POST"),
                 QStringList({"POST connect {'serial':'123'}", "POST apply-preset-patch {}"}));
    }

    void saysWhyItPatchesOffline()
    {
        OfflineEditor editor;
        McpClient client;
        // Index 0 is the editor's 'old'; the program appends its own reason after it.
        const auto warning = [](const QJsonObject &reply) {
            return payloadOf(reply)["warnings"][1].toString();
        };
        client.initialize("{'elicitation':{'url':{}}}");
        QVERIFY(warning(client.call("preset_patch")).contains("does not support form elicitation"));
        client.initialize("{'elicitation':{'form':{}}}");
        QVERIFY(warning(client.respond(client.call("preset_patch"), choose("work_offline")))
                    .endsWith("Continuing offline for this MCP session."));
        // The choice to work offline holds for the session, so this call patches without asking
        // again.
        QVERIFY(warning(client.call("preset_patch")).endsWith("is marked stay-offline."));

        // A new initialize forgets that choice, and the next patch asks again. The earlier
        // question is settled, so the id is 1 once more.
        client.initialize();
        const QJsonObject question = client.call("preset_patch");
        COMPARE_MEMBERS(question, "{'id':1,'method':'elicitation/create'}");
        // The question above stays open from here on; later calls are still served, and without a
        // device to offer they raise no question.
        editor.answer("available-devices", "{'ok':true,'devices':[],'deviceCount':0}");
        QVERIFY(warning(client.call("preset_patch")).contains("no devices are available"));
        editor.answer("available-devices", "{'ok':false}");
        QVERIFY(warning(client.call("preset_patch")).contains("device discovery is unavailable"));
    }

    // The second question is raised while the first is still waiting, so the outer call can finish
    // only after the inner one.
    void keepsNestedQuestionsApart()
    {
        const OfflineEditor editor;
        McpClient client;
        client.initialize();
        const QJsonObject outer = client.call("connect");
        client.initialize();
        const QJsonObject inner = client.call("preset_patch");
        QVERIFY(inner["id"].isDouble() && inner["id"] != outer["id"]);

        // This answers the outer question too early. It must be kept, not lost or taken for an
        // answer to the inner one.
        client.send("{'id':1," + choose("cancel") + '}');
        // The id is text, while question ids are numbers, so this must answer nothing; otherwise
        // the inner call would connect to the device.
        client.send("{'id':'2'," + choose("serial:123") + '}');
        client.send("garbage");
        // The error for the garbage is the very next message, which proves that the two answers
        // before it produced none.
        COMPARE_MEMBERS(client.next(), "{'error':{'code':-32700}}");
        COMPARE_MEMBERS(payloadOf(client.respond(inner, choose("work_offline"))), "{'ok':true}");
        // Only now does the cancellation sent earlier take effect.
        COMPARE_MEMBERS(payloadOf(client.next()), "{'state':'connect_cancelled'}");
    }

    void failsQuestionsThatAreNeverAnswered()
    {
        const OfflineEditor editor;
        McpClient client;
        client.initialize();
        int open = 0;
        // Each unanswered call nests one deeper, until the program replies without a question;
        // such a reply has no 'method' and ends the loop.
        while (client.call("connect").contains("method"))
            QVERIFY(++open < 1000); // or the stack would overflow
        // With the input ended, no answer can come any more. The program has to fail each open
        // question and still exit with 0.
        QVERIFY(client.finish());
        for (; open > 0; --open)
            COMPARE_MEMBERS(
                payloadOf(client.next()),
                "{'error':'The client did not complete the device-selection elicitation.'}");
    }

    void assessesTheConnection()
    {
        OfflineEditor editor;
        McpClient client;
        // Without a name or serial nothing is assessed; the tool just reports the connection and
        // the devices in sight.
        COMPARE_MEMBERS(
            payloadOf(client.call("connect_assessment")),
            "{'assessmentRequested':false,'availableDevices':{'deviceCount':2},'currentDevice':"
            "null,'message':'Zentrix Editor is not currently connected to a device.'}");

        editor.answer("status",
                      "{'connected':true,'currentDevice':{'name':'A','firmwareVersion':'1'}}");
        const QByteArray ready =
            "{'ok':true,'connected':true,'connectInProgress':false,'device':{'name':'B'},"
            "'currentDevice':null,'unsavedChanges':{},'state':'ready','requiresConfirmation':true,"
            "'applied':false,'equivalent':false}";
        const FakeEditor::Reply incomplete{"{'ok':true}"};
        const FakeEditor::Reply gone{"{'ok':false,'error':'Gone.','errorCode':'not_found'}", 404};
        // One reply for each of the three assessments below, in this order.
        editor.answer("connect-assessment", {FakeEditor::Reply{ready}, gone, incomplete});
        const QByteArray connected = "Zentrix Editor is currently connected to A (FW 1).";
        COMPARE_MEMBERS(
            payloadOf(client.call("connect_assessment", "{'name':'B'}")),
            "{'requiresConfirmation':true,'editorConnection':{'connected':true},'message':'" +
                connected + " Assessment for B returned state `ready`.'}");
        // 'absent' makes sure that a failed assessment does not carry members of a successful one.
        COMPARE_MEMBERS(client.call("connect_assessment", "{'name':'B'}").value("result"),
                        "{'isError':true,'structuredContent':{'ok':false,'errorCode':'not_found','"
                        "applied':'absent','message':'" +
                            connected + " Assessment failed: Gone.'}}");
        // A bare ok is not enough: the members that the first reply had are required.
        COMPARE_MEMBERS(payloadOf(client.call("connect_assessment", "{'name':'B'}")),
                        "{'error':'Editor returned invalid connect assessment payload.'}");
    }
};

// The client finds its program by applicationDirPath(), which needs an application object; one
// without a GUI will do. The include below is needed because the Q_OBJECT class is defined in a
// .cpp file.
QTEST_GUILESS_MAIN(McpConnectFlowTest)
#include "mcp_connect_flow_test.moc"
