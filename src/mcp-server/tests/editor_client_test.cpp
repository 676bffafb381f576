/*
 * Checks the editor calls from inside the process, against a FakeEditor with canned replies. The
 * cases cover the error text of failed calls, the handling of a discovery record whose editor does
 * not answer, and a pipe resource without an address.
 */
#include "mcp-server/editor_operations.h"
#include "mcp-server/resources.h"
#include "mcp-server/tests/fake_editor.h"
#include "mcp-server/tests/mcp_client.h"

// What the program's own code is told of a failure, beyond what a client can see.
class EditorClientTest : public QObject
{
    Q_OBJECT

private slots:
    void tellsWhyACallFailed()
    {
        FakeEditor editor;
        editor.answer("probe-slots",
                      {
                          {"{'ok':false}",                   200},
                          {"{'error':'Revision mismatch.'}", 409}
        });
        // The replies come in turn: a refusal without an error text leaves error empty, while the
        // 409 hands its own on.
        QCOMPARE(setProbeSlot({}).error, "");
        QCOMPARE(setProbeSlot({}).error, "Revision mismatch.");
        editor.advertise("secret", "http://127.0.0.1:1");
        QCOMPARE(setProbeSlot({}).error, "Advertised Zentrix Editor is not reachable.");
        editor.withdraw();
        QCOMPARE(setProbeSlot({}).error, "No running Zentrix Editor detected.");
        // For the status, a missing editor is an answer and not a failure.
        QCOMPARE(fetchEditorStatus().error, "");
    }

    // So that one that is still open can advertise itself.
    void forgetsOnlyCrashedEditor()
    {
        const FakeEditor folder;
        const int running = static_cast<int>(QCoreApplication::applicationPid());
        // findEditor fails for both records; the process id decides whether the record stays. The
        // test's own process surely runs, and the largest int stands for one that has ended.
        for (const int pid : {running, std::numeric_limits<int>::max()}) {
            QVERIFY((EditorDiscoveryRecord{"owner", "token", "http://127.0.0.1:1", 0, pid}.save()));
            QVERIFY(!findEditor());
            QCOMPARE(EditorDiscoveryRecord::load().has_value(), pid == running);
        }
    }

    void readsMalformedAddressAsError()
    {
        QCOMPARE(readResourceContent("zentrix-mcp://pipe-mappings/"),
                 json("{'ok':false,'uri':'zentrix-mcp://pipe-mappings/','error':'Pipe mappings "
                      "resource requires exactly one URI-encoded address path segment.'}"));
    }
};

QTEST_GUILESS_MAIN(EditorClientTest)
#include "editor_client_test.moc"
