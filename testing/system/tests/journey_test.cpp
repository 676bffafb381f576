#include "account/secret_store.h"
#include "mcp-server/tests/mcp_client.h"
#include "product.h"
#include "testing/eventually.h"
#include "testing/files.h"
#include "testing/services/collector.h"
#include "testing/services/fake_augury.h"
#include "testing/services/private_keyring.h"
#include "testing/services/test_account.h"
#include "testing/services/web_host.h"
#include "testing/simulator/simulated_device.h"
#include "testing/system/tests/desktop.h"

#include <QJsonDocument>
#include <QSettings>

namespace {

// An error reply lacks these members and gives an empty object, so the comparison at the caller
// fails instead of the access.
QJsonObject resultOf(const QJsonObject &reply)
{
    return reply["result"]["structuredContent"].toObject();
}

} // namespace

// A musician's first evening: the four programs as they are installed, each a process of its own,
// with a simulated Zentrix, a real keyring and stand-ins for the maker's services. Each step builds
// on those before it.
class JourneyTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase();
    void linksAClient();
    void signsIn();
    void startsTheEditor();
    void patchesWhatTheDevicePlays();
    void readsEveryResource();
    void asksAugury();
    void followsTheDeviceAfterAMenu();
    void endsAndLeavesNothingBehind();

private:
    McpClient &startServer(std::optional<McpClient> &client, const QString &name) const;
    QByteArray revision();

    // Stays the first member: its constructor sets HOME and DISPLAY for whatever is started later,
    // and as the last one destroyed it keeps the home and the screen until the others are gone.
    const Desktop m_desktop;
    const PrivateKeyring m_keyring;
    SimulatedDevice m_device;
    AccountService m_accounts{portOf(product::accountSite)};
    FakeAugury m_augury{LoopbackServer::Plain, portOf(product::augurySite)};
    WebHost m_webHost{LoopbackServer::Plain, portOf(product::updateSite)};
    Collector m_collector{KeyPair("keys/telemetry.pem"), LoopbackServer::Plain,
                          portOf(product::telemetrySite)};
    QProcess m_editor;
    // Empty until startServer fills them, because the commands are known only after the
    // installation. The last step dereferences both.
    std::optional<McpClient> m_mcp, m_auguryClient;
};

// With the command that the client's own file names
McpClient &JourneyTest::startServer(std::optional<McpClient> &client, const QString &name) const
{
    // An unknown name gives an undefined value here, and from it an empty command.
    const QJsonValue entry =
        QJsonDocument::fromJson(fileBytes(m_desktop.path(".cursor/mcp.json")))["mcpServers"][name];
    // emplace ends a client that was there before. The reference points into the optional and is
    // valid until that is filled again.
    return client.emplace(entry["command"].toString(), entry["args"].toVariant().toStringList());
}

// Asked anew for each change, since the tools compare it with expectedRevision and the change
// before may have raised it.
QByteArray JourneyTest::revision()
{
    return QByteArray::number(m_mcp->read("current-preset")["revision"].toInt());
}

void JourneyTest::initTestCase()
{
    // The current directory must be the build tree, as "." names it. The prefix lies in the home,
    // which is how runningPrograms() recognises the installed programs.
    QVERIFY(run(ZX_CMAKE, {"--install", ".", "--prefix", m_desktop.path(".local")}));
    QVERIFY(QFile::exists(m_desktop.path(".local/share/zentrix-editor/help/index.html")));
}

void JourneyTest::linksAClient()
{
    QVERIFY(QDir().mkpath(m_desktop.path(".cursor")));
    QVERIFY(run(m_desktop.path(".local/bin/zentrix-mcp-config"), {"install", "--tool", "cursor"}));
    startServer(m_mcp, "zentrix-mcp").initialize("{}");
    COMPARE_MEMBERS(m_mcp->read("status"), "{'editorAvailable':false}");
    // The exact list also shows that zentrix-mcp-config has ended and that the server is the
    // installed copy.
    QCOMPARE(m_desktop.runningPrograms(), QStringList{m_desktop.path(".local/bin/zentrix-mcp")});
}

void JourneyTest::signsIn()
{
    const auto keyring = zxaccount::createPlatformSecrets();
    QVERIFY(signInThroughBrowser({zxaccount::defaultConfig(), *keyring}));
    // The two services of the maker know of each other.
    m_accounts.intercept("augury-credentials", [this](AccountService::Reply &reply) {
        // Only some answers carry "bootstrap", and those enrol the installation. The token is
        // passed on with every answer, so a renewed credential replaces the one before.
        const QJsonValue answer = reply.body, first = answer["bootstrap"];
        if (first.isObject())
            m_augury.enrol(first["installationId"].toString(), first["keyThumbprint"].toString(),
                           first["chainToken"].toString());
        m_augury.acceptOnly(answer["augury"]["token"].toString());
    });
}

void JourneyTest::startsTheEditor()
{
    const QByteArray feed = signedFeed(FeedContent().json(), KeyPair("keys/feed.pem"));
    // Must be in place before the editor starts and fetches it.
    m_webHost.put(WebHost::feedPath, {feed});
    QSettings settings(m_desktop.settingsFile(), QSettings::IniFormat);
    settings.setValue("version3/editorVersion", product::version); // no "What's New?"
    // Writes the file now; otherwise the value could still be in this process's memory when the
    // editor reads its settings.
    settings.sync();

    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LD_PRELOAD", "libsimulated-ports.so"); // a path may have no blank there
    // The loader searches these folders for a library named without a slash, which is how it finds
    // the preloaded one.
    environment.insert("LD_LIBRARY_PATH", QDir("bin").absolutePath());
    environment.insert("ASAN_OPTIONS", "verify_asan_link_order=0"); // That library comes first.
    m_editor.setProcessEnvironment(environment);
    m_editor.setProcessChannelMode(QProcess::ForwardedChannels);
    m_editor.start(m_desktop.path(".local/bin/zentrix-editor"), QStringList());

    // sync() comes first in each attempt, because it reads in what the editor has written to the
    // file meanwhile.
    EVENTUALLY((settings.sync(), settings.value("version3/whatsNew") == feed));
    EVENTUALLY(QFile::exists(m_desktop.discoveryRecord()));
    // The server is still the one from linksAClient, so it has to notice an editor that started
    // after it.
    COMPARE_MEMBERS(m_mcp->read("status"), "{'editorAvailable':true,'editor':{'signedIn':true}}");
}

void JourneyTest::patchesWhatTheDevicePlays()
{
    // On a busy machine a search can miss the device.
    const QByteArray device = "{'serial':'ZX-0000001','confirmReplace':true}";
    EVENTUALLY(resultOf(m_mcp->call("connect", device))["connected"] == true);
    // The path "/rows/-" appends a row at the end of the array. Its Transpose of -12 semitones is
    // what the last comparison checks: note 60 goes in and 60 - 12 = 48 comes out.
    const QByteArray patch = "[{'op':'add','path':'/rows/-','value':{'rowType':'pipeline','pipes':["
                             "{'type':'Input'},{'type':'Transpose','parameters':{'semitones':-12}},"
                             "{'type':'Output'}]}}]";
    COMPARE_MEMBERS(resultOf(m_mcp->call("preset_patch", "{'expectedRevision':" + revision() +
                                                             ",'patch':" + patch + "}")),
                    "{'ok':true}");
    COMPARE_MEMBERS(resultOf(m_mcp->call("set_probe_slot", "{'expectedRevision':" + revision() +
                                                               ",'slot':1,'address':[[0,1]]}")),
                    "{'ok':true}");

    // The probe must be set by now, as it is to record this note.
    m_device.with([](SimulatedMemory &memory) { memory.receive(midi_event_t::noteOn(0, 60, 90)); });
    const auto heard = [this] {
        return resultOf(m_mcp->call("read_probe_events", "{'slot':1}"))["groups"].toArray();
    };
    EVENTUALLY(!heard().isEmpty());
    // Reads once more, and so counts on the earlier read not having used up the events.
    const QJsonValue group = heard().first();
    COMPARE_MEMBERS(group["source"], "{'direction':'input','midi':{'note':60}}");
    COMPARE_MEMBERS(group["children"][0], "{'direction':'output','midi':{'note':48}}");
}

// zentrix-mcp and the editor know the routes behind the resources each from a table of its own.
void JourneyTest::readsEveryResource()
{
    const auto list = [this](const QByteArray &method, const char *member) {
        return QJsonValue(m_mcp->request(method))["result"][member].toArray();
    };
    QStringList uris;
    for (const QJsonValue resource : list("resources/list", "resources"))
        uris << resource["uri"].toString();
    // The inserted text is [[0,0]], percent-encoded. A template with another placeholder would
    // keep its braces and needs a replacement of its own here.
    for (const QJsonValue resource : list("resources/templates/list", "resourceTemplates"))
        uris << resource["uriTemplate"].toString().replace("{address}", "%5B%5B0%2C0%5D%5D");
    // With no addresses the loop below would pass without checking anything.
    QVERIFY(!uris.isEmpty());
    for (const QString &uri : uris) {
        // Cuts off the scheme, since read() is given the bare name, as in "current-preset".
        const QJsonObject content = m_mcp->read(uri.section("://", 1).toUtf8());
        // A resource without an "ok" member passes, because undefined differs from false.
        QVERIFY2(!content.isEmpty() && content["ok"] != false, qPrintable(uri));
    }
}

void JourneyTest::asksAugury()
{
    McpClient &client = startServer(m_auguryClient, "zentrix-augury");
    const auto ask = [&client](const QByteArray &text) {
        // The text goes into the JSON unescaped, so it must not contain quotes or backslashes.
        QJsonObject message = client.call("search", "{'text':'" + text + "'}");
        while (message.contains("method")) // progress
            message = client.next();
        return QJsonValue(message)["result"]["content"][0]["text"].toString();
    };
    EVENTUALLY(ask("first") == "first"); // once the editor has fetched the credential

    m_augury.acceptOnly("another"); // Now the editor must renew it.
    // Asked just once, without EVENTUALLY: the refusal, the renewal and the repeated search have
    // to fit into this one call. The interceptor from signsIn makes the new token acceptable.
    QCOMPARE(ask("second"), "second");
    // Attempts that were refused must not appear here, though "first" may have been asked several
    // times.
    QCOMPARE(m_augury.executed(), QStringList({"first", "second"}));
    QCOMPARE(m_accounts.installation().credentialRevision, 2);
}

// A click outside the window closes the menu, and Qt does not hear of the button's release.
void JourneyTest::followsTheDeviceAfterAMenu()
{
    // "%1" is the window that the search found; the point is counted from its corner and lies on
    // the menu bar.
    QVERIFY(run("xdotool", {"search", "--onlyvisible", "--name", "Zentrix Editor$", "mousemove",
                            "--window", "%1", "20", "10", "click", "1"}));
    EVENTUALLY(Desktop::windowCount() == 2);
    // The bottom right corner of a screen of 1280 x 1024. Press and release are separate commands,
    // so that the menu is already closed when the button comes up.
    QVERIFY(run("xdotool", {"mousemove", "1279", "1023", "mousedown", "1"}));
    EVENTUALLY(Desktop::windowCount() == 1);
    QVERIFY(run("xdotool", {"mouseup", "1"}));
    // The row patched in earlier is still unsaved, so the editor asks as soon as it notices the
    // device's change. Escape must leave the edits unsaved, for the last step expects the same
    // question.
    m_device.with([](SimulatedMemory &memory) { memory.load(1); });
    QVERIFY(Desktop::press("Escape", "^Unsaved Changes"));
}

void JourneyTest::endsAndLeavesNothingBehind()
{
    QVERIFY(Desktop::press("ctrl+q", "Zentrix Editor$"));
    QVERIFY(Desktop::press("alt+d", "^Unsaved Changes"));
    QVERIFY(m_editor.waitForFinished(patience));
    QCOMPARE(m_editor.exitStatus(), QProcess::NormalExit);
    QCOMPARE(m_editor.exitCode(), 0);
    QVERIFY(!QFile::exists(m_desktop.discoveryRecord()));
    // The servers do not end with the editor; they must be finished before the list of running
    // programs can be empty.
    QVERIFY(m_mcp->finish() && m_auguryClient->finish());
    QCOMPARE(m_desktop.runningPrograms(), QStringList());

    // Read after the editor's end, as "exit" comes last. Other events may be among them.
    const QStringList events = m_collector.eventNames();
    for (const char *const name : {"launch", "on_initialized", "connect", "la_req", "exit"})
        QVERIFY2(events.contains(name), qPrintable(name + (" among " + events.join(' '))));
}

// The application is created before the test object, and so before there is a screen; it must
// therefore do without a GUI.
QTEST_GUILESS_MAIN(JourneyTest)
#include "journey_test.moc"
