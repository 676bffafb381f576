/*
 * Runs the built configurator on client settings files in a temporary home and compares both its
 * reports and the bytes it leaves behind. The table-driven tests describe a file's life in a Case,
 * which linkAndUnlink takes through check, install, a second install and uninstall;
 * ClientHome::expect compares the file and its backups around each of these runs. Two tests call
 * the tool classes inside the test process instead, so that the path callback of a fake client, or
 * a second thread, can rewrite the file in the middle of an operation. Those two share savedFile
 * and lookups and must set both before they call a tool.
 */
#include "mcp-config/codex.h"
#include "mcp-config/mcp_servers_tool.h"
#include "mcp-config/tests/configurator_home.h"

#include "testing/access_list.h"
#include "testing/full_disk.h"

#include <QTest>

#include <atomic>
#include <thread>

#include <sys/inotify.h>
#include <sys/stat.h>

namespace {

// What the operations report, each by its beginning, and what they leave of the file.
struct Case {
    // Rows such as "a list" fill these members by position, so their order matters. `before` and
    // `checked` have no default here that would pass for a result, so the rows give both.
    QByteArray before;
    QString checked;
    QString installed = "configured";
    QByteArray linked = {}; // null: any text
    QString uninstalled = "unconfigured";
    // An empty text is not null: `.after = ""` demands an empty file, while the default demands
    // the text of `before`.
    QByteArray after = {}; // null: as before
};

const QString malformed = "config file is malformed: ";
const QString notFound = "generated config is invalid: entries not found";
const QString stillPresent = "result config is invalid: entries still present";
const QByteArray bom = "\xEF\xBB\xBF";

// A file that is refused by all three operations.
Case broken(const QByteArray &text, const QString &reason)
{
    // Check reports the bare reason, the two changing operations put the prefix before it. The
    // null `linked` lets no change slip through, since expect() fails if the file changes under a
    // report that does not end in "configured".
    return {text, reason, malformed + reason, {}, malformed + reason};
}

// Our entries in a JSON file of this indentation.
QByteArray jsonEntries(const QByteArray &unit)
{
    // Every '>' becomes one unit of indentation, so the text must hold no other '>'. With a tab as
    // the unit, the "command" lines begin with three tabs. The result ends in a line break, which
    // some rows chop off to put a comma there.
    return QByteArray(R"(>>"zentrix-mcp": {
>>>"command": "/opt/Zentrix",
>>>"args": ["--zentrix-mcp"]
>>},
>>"zentrix-augury": {
>>>"command": "/opt/Zentrix",
>>>"args": ["--zentrix-augury-mcp"]
>>}
)")
        .replace('>', unit);
}

// The names in env_vars are expected although a ClientHome sets none of these three variables: the
// TOML entry lists names, not values.
const QByteArray tomlEntries = R"([mcp_servers.zentrix-mcp]
command = '/opt/Zentrix'
args = ["--zentrix-mcp"]

[mcp_servers.zentrix-augury]
command = '/opt/Zentrix'
args = ["--zentrix-augury-mcp"]
env_vars = ["DBUS_SESSION_BUS_ADDRESS", "XDG_RUNTIME_DIR", "XDG_DATA_HOME"]
)";

// Takes text with bare line feeds; a CR LF already in it would become CR CR LF.
QByteArray withCrLf(QByteArray text) { return text.replace('\n', "\r\n"); }

mode_t modeOf(const QString &path)
{
    // stat() follows symbolic links, so a link yields the mode of its target. The mask drops the
    // file type, and 0 stands for a path that cannot be examined.
    struct stat status;
    return stat(qPrintable(path), &status) == 0 ? status.st_mode & 0777 : 0;
}

// A home with a JSON client ("cursor") or the TOML client ("codex").
struct ClientHome : ConfiguratorHome {
    // The base class is complete before the members are initialised, so filePath() can be used
    // here. `tool` and `file` are set in the order of their declaration below.
    explicit ClientHome(const QString &id)
        : tool(id), file(filePath(id == "codex" ? ".codex/config.toml" : ".cursor/mcp.json"))
    {
        // With this variable the program writes /opt/Zentrix as the command, which jsonEntries and
        // tomlEntries expect, instead of the changing path of its own folder.
        variables["APPIMAGE"] = "/opt/Zentrix";
        // Makes the folder but no file, so a test can start without a file or put a link or a
        // folder in its place.
        QFileInfo(file).dir().mkpath(".");
    }

    // Hides the base's run(), which takes a list of arguments. outcome() still reaches that one,
    // as neither is virtual.
    QString run(const QString &operation) const { return outcome(operation, tool); }

    // A change must leave a private backup of the old text; a failure must change nothing.
    void expect(const QString &operation, const QString &wanted) const
    {
        // The file and the list of backups are recorded before the program starts, because both
        // are compared with what it leaves. A failed QVERIFY or QCOMPARE returns from this method
        // alone; the calling test goes on to its next step, though it is already marked as failed.
        const QByteArray before = fileBytes(file);
        const QFileInfoList oldBackups = backups(tool);
        const QString got = run(operation);
        QVERIFY2(got.startsWith(wanted), qPrintable(operation + ": " + got));
        if (fileBytes(file) == before)
            return;
        // Check must leave the file as it is. The two states after which a change is allowed,
        // "configured" and "unconfigured", share this ending, and the error texts used here lack
        // it.
        QVERIFY(operation != "check" && got.endsWith("configured"));
        QFileInfoList added = backups(tool);
        // What remains after taking out the old backups is the one made by this run, whatever its
        // name and place in the order.
        for (const QFileInfo &old : oldBackups)
            added.removeOne(old);
        QCOMPARE(added.size(), 1);
        QCOMPARE(fileBytes(added[0].filePath()), before);
        // The backup is for its owner alone even if the client's file could be read by a group, as
        // with the 0640 in keepsLinkAndMode.
        QCOMPARE(modeOf(added[0].filePath()), 0600u);
    }

    const QString tool, file;
};

// Every step starts from the file that the previous one left. After a refused install, uninstall
// therefore works on the original text.
void linkAndUnlink(const QString &tool, const Case &expected)
{
    const ClientHome home(tool);
    putFile(home.file, expected.before);
    home.expect("check", expected.checked);
    home.expect("install", expected.installed);
    const QByteArray linked = fileBytes(home.file);
    if (!expected.linked.isNull())
        QCOMPARE(linked, expected.linked);
    // Installing again over an up-to-date file must neither rewrite it nor add a backup. expect()
    // returns early for an unchanged file, so the number of backups is compared here.
    if (expected.installed == "configured") {
        const int backups = home.backups(tool).size();
        home.expect("install", "configured");
        QCOMPARE(fileBytes(home.file), linked);
        QCOMPARE(home.backups(tool).size(), backups);
    }
    home.expect("uninstall", expected.uninstalled);
    QCOMPARE(fileBytes(home.file), expected.after.isNull() ? expected.before : expected.after);
}

// A client that saves its settings when its file has just been read.
QString savedFile;
// Counts how often the path was asked for since a test last reset it.
int lookups;
const Client savingClient{
    .id = "saving",
    .name = "",
    .website = "",
    .restartToApply = false,
    .configPath =
        [] {
            // The third look-up is the moment of the save, so the tests depend on how often an
            // operation asks for the path. If that number changes, this 3 has to follow. Starting
            // the counter at 3 turns the save off, since the next call already makes it 4.
            if (++lookups == 3)
                putFile(savedFile, "saved");
            return savedFile.toStdString();
        },
    .detected = [] { return true; },
};

// Both texts are valid and hold a setting but none of our entries. Tests that start without such a
// file fetch just the tool.
void addBothFormats()
{
    QTest::addColumn<QString>("tool");
    QTest::addColumn<QByteArray>("text");
    QTest::newRow("JSON") << "cursor" << QByteArray("{\"token\": \"secret\"}");
    QTest::newRow("TOML") << "codex" << QByteArray("token = 'secret'\n");
}

} // namespace

// Has to stand outside the unnamed namespace and before the first addColumn<Case>, because it
// specialises a template of Qt for the complete type.
Q_DECLARE_METATYPE(Case)

// The real program at work on files as users have them.
class ClientFilesTest : public QObject
{
    Q_OBJECT

private slots:
    // clang-format off
    void jsonFiles_data()
    {
        QTest::addColumn<Case>("expected");
        // Uninstall takes out the entries but leaves the "mcpServers" object that install added,
        // so "{}" does not come back as "{}".
        const QByteArray emptied = "{\n  \"mcpServers\": {\n  }\n}";
        QTest::newRow("empty object") << Case{
            .before = "{}", .checked = "unconfigured",
            .linked = "{\n  \"mcpServers\": {\n" + jsonEntries("  ") + "  }\n}", .after = emptied};
        QTest::newRow("byte-order mark") << Case{
            .before = bom + "{}", .checked = "unconfigured", .after = bom + emptied};

        // Holds what a careless search or rewrite would trip over: a brace and an escaped quote
        // inside a string, our name as a mere argument, and the number 1.50, whose last digit
        // would be lost if it were parsed and printed again.
        const QByteArray head = "{\n    \"z\" : 1.50,\n    \"mcpServers\": {\n"
                                "        \"git\": {\"args\": [\"}\\\"\", \"zentrix-mcp\"]}";
        const QByteArray tail = "    },\n    \"a\": {\"zentrix-mcp\": \"\\u00e4\"}\n}\n";
        // Install puts its comma directly behind the last server. Uninstall removes from that
        // comma on, so the line break that once followed the server is gone: the result is head +
        // tail without the '\n'.
        QTest::newRow("other servers and settings") << Case{
            .before = head + '\n' + tail, .checked = "unconfigured",
            .linked = head + ",\n" + jsonEntries("    ") + tail, .after = head + tail};
        // Inserted lines end in a bare line feed, also the one that opens "mcpServers"; the
        // untouched lines keep their CR LF. The indentation unit is taken over as a tab.
        QTest::newRow("tabs and CR LF") << Case{
            .before = "{\r\n\t\"mcpServers\": {\r\n\t}\r\n}\r\n", .checked = "unconfigured",
            .linked = "{\r\n\t\"mcpServers\": {\n" + jsonEntries("\t") + "\t}\r\n}\r\n",
            .after = "{\r\n\t\"mcpServers\": {\n\t}\r\n}\r\n"};

        // The members must bring their own last line break, as the closing brace follows at once.
        const auto servers = [](const QByteArray &members) {
            return "{\n  \"mcpServers\": {\n" + members + "  }\n}";
        };
        const QByteArray ours = jsonEntries("  ");
        const QByteArray old = "    \"zentrix-mcp\": {\"command\": \"/old\"}";
        // A member that we do not write, such as "trust", leaves an entry up to date, whereas an
        // additional argument in the next row makes it outdated. The copy is needed because
        // replace() works in place.
        QTest::newRow("up to date, with an extra member") << Case{
            .before = servers(QByteArray(ours).replace("\"args\"", "\"trust\": true, \"args\"")),
            .checked = "configured", .after = emptied};
        QTest::newRow("an extra argument") << Case{
            .before = servers(QByteArray(ours).replace("-mcp\"]", "-mcp\", \"-v\"]")),
            .checked = "outdated", .linked = servers(ours), .after = emptied};
        QTest::newRow("an entry twice") << Case{
            .before = servers(old + ",\n" + old + '\n'), .checked = "outdated",
            .linked = servers(ours), .after = emptied};
        // One matching entry is not enough while a second of the same name exists; install reduces
        // both to one. chopped(1) drops the line break so that the comma follows the brace.
        QTest::newRow("an entry twice, the first up to date") << Case{
            .before = servers(ours.chopped(1) + ",\n" + old + '\n'),
            .checked = "outdated", .linked = servers(ours), .after = emptied};
        QTest::newRow("an escaped name") << Case{
            .before = servers("\"zentrix\\u002dmcp\": {}"), .checked = "outdated",
            .installed = notFound, .uninstalled = stillPresent};

        QTest::newRow("a list") << Case{"[{}]", "unconfigured", notFound};
        QTest::newRow("servers are no object") << Case{
            "{\"mcpServers\": null}", "unconfigured", "generated config is invalid: "};
        // Without an entry of ours, uninstall reports "unconfigured" even for text that is not
        // strict JSON. The row "a comment and an entry" shows the other side: with an entry there,
        // uninstall is refused too.
        QTest::newRow("a comment") << Case{
            "{\n// mine\n}", "Illegal comment at line 2", malformed + "Illegal comment"};
        QTest::newRow("a trailing comma") << Case{
            "{\"a\": 1,}", "Extra comma", malformed + "Extra comma"};
        QTest::newRow("a comment and an entry") << broken(servers(old + "// x\n"), "Illegal comment");
        const QString duplicate = "Duplicate member \"mcpServers\"";
        // chopped(2) takes off the last line break and brace, so a second "mcpServers" can be
        // appended to the same object. The next row puts the empty one first by dropping the
        // opening brace with mid(1). Neither order may be accepted.
        QTest::newRow("servers twice, ours first") << broken(
            servers(ours).chopped(2) + ",\n  \"mcpServers\": {}\n}", duplicate);
        QTest::newRow("servers twice, ours last") << broken(
            "{\"mcpServers\": {}," + servers(ours).mid(1), duplicate);
        QTest::newRow("cut short") << broken("{\"mcpServers\": {" + old, "Unexpected end of file");
        // Empty text is no JSON document, but it is a valid TOML one, which the first TOML row
        // relies on.
        QTest::newRow("empty") << broken("", "Unexpected end of file");
        QTest::newRow("not JSON") << broken("<html>", "JSON syntax_error");
    }
    void jsonFiles()
    {
        QFETCH(Case, expected);
        linkAndUnlink("cursor", expected);
    }

    void tomlFiles_data()
    {
        QTest::addColumn<Case>("expected");
        // The header inside the multi-line string is text, not a table, and must neither count as
        // an entry nor be cut out. The comments and odd spaces must survive as well.
        const QByteArray settings = "# mine\nmodel   = \"large\" # why\n"
                                    "notes = '''\n[mcp_servers.zentrix-mcp]\n'''\n";
        const QByteArray other = "  [mcp_servers.git]\n  command = \"git-mcp\"\n";
        // The quoted key with its escape names the same table as a plain zentrix-mcp. The comment
        // and the blank line below belong to the entry and vanish with it.
        const QByteArray old = "[mcp_servers.\"zentrix\\u002dmcp\"]\ncommand = '/old'\n# gone\n\n";
        // A header in double brackets ends the table above it, so removing an old entry must stop
        // there.
        const QByteArray list = "[[profiles]]\nname = 'a'\n";
        const QByteArray env = "[mcp_servers.zentrix-mcp.env]\nDEBUG = '1'\n";
        QTest::newRow("empty") << Case{.before = "", .checked = "unconfigured", .linked = tomlEntries};
        QTest::newRow("comments and other servers") << Case{
            .before = settings + other, .checked = "unconfigured",
            .linked = settings + other + '\n' + tomlEntries};
        // Unlike the JSON case, the inserted lines take on the file's CR LF.
        QTest::newRow("CR LF") << Case{
            .before = withCrLf(other), .checked = "unconfigured",
            .linked = withCrLf(other + '\n' + tomlEntries)};
        // Install has to end the last line before it can add a table; uninstall keeps that line
        // break.
        QTest::newRow("no last line break") << Case{
            .before = "a = 1", .checked = "unconfigured", .linked = "a = 1\n\n" + tomlEntries,
            .after = "a = 1\n"};
        // The two blank lines at the end shrink to the single one that separates our entries, and
        // uninstall leaves none. The new entries go to the end, not to the place of the old one.
        QTest::newRow("old entry in the middle") << Case{
            .before = settings + old + list + other + "\n\n", .checked = "outdated",
            .linked = settings + list + other + '\n' + tomlEntries, .after = settings + list + other};
        // The entry to remove begins right behind the mark, which must remain the first bytes of
        // the file.
        QTest::newRow("byte-order mark") << Case{
            .before = bom + old + other, .checked = "outdated",
            .linked = bom + other + '\n' + tomlEntries, .after = bom + other};
        // Install keeps the user's sub-table and writes its parent after it, an order that TOML
        // permits. Uninstall removes the sub-table along with the entry.
        QTest::newRow("the user's sub-table") << Case{
            .before = other + old + env, .checked = "outdated",
            .linked = other + env + '\n' + tomlEntries, .after = other};
        // Names added to env_vars are tolerated, while the next row lacks one of ours and is
        // outdated.
        QTest::newRow("more variables passed on") << Case{
            .before = QByteArray(tomlEntries).replace("[\"DBUS", "[\"LANG\", \"DBUS"),
            .checked = "configured", .after = ""};
        QTest::newRow("a variable missing") << Case{
            .before = QByteArray(tomlEntries).replace(", \"XDG_DATA_HOME\"", ""),
            .checked = "outdated", .linked = tomlEntries, .after = ""};

        // Here and in the next row the entry has no table header of its own. Check still sees it,
        // but install and uninstall report an error and must leave the file unchanged.
        QTest::newRow("inline table") << Case{
            "[mcp_servers]\nzentrix-mcp = {command = '/old'}\n", "outdated",
            "generated config is invalid: ", {}, stillPresent};
        QTest::newRow("dotted keys") << Case{
            "mcp_servers.zentrix-mcp.command = '/old'\n", "outdated",
            "generated config is invalid: ", {}, stillPresent};
        QTest::newRow("an entry twice") << broken(old + old, "toml::insert_value: failed");
        // The leading line break puts the mistake on the second line, which the message has to
        // name.
        QTest::newRow("a token in the broken line") << broken(
            "\nenv = {TOKEN = 'secret' x}\n", "toml::parse_inline_table: expected value-separator "
                                              "`,` or closing `}` at line 2");
        // The byte F6 followed by "r" is no valid UTF-8 sequence.
        QTest::newRow("not UTF-8") << broken("name = 'J\xF6rg'\n", "toml::parse_literal_string");

        // Depth is tested with 200,000 levels; a parser that calls itself for each level would
        // need as many nested calls.
        const auto often = [](const QByteArray &piece) { return piece.repeated(200'000); };
        const QString tooDeep = "tables or arrays are nested too deeply";
        // The bracket in quotes is a string, so each piece opens an array and closes none.
        // Counting that bracket would make the nesting look flat.
        QTest::newRow("deep arrays") << broken("a = " + often("[']', "), tooDeep);
        QTest::newRow("deep inline tables") << broken("a = " + often("{a = "), tooDeep);
        QTest::newRow("deep key") << broken(often("a.") + "a = 1\n", tooDeep);
        // Each @ becomes 200 times "[{.", placed in a comment and in all four kinds of string. To
        // find where these end, a scanner must know that the apostrophe in the comment opens
        // nothing, that a backslash escapes in double quotes but not in single ones, and that the
        // first of the four closing quotes belongs to the text.
        QByteArray flat = "# it's @\n"
                          "a = [\"\\\"@\", 'C:\\', '@', \"\"\"\n\"@\"\"\"\", \"@\", '''\n@''']\n";
        flat.replace('@', QByteArray("[{.").repeated(200));
        // These arrays stand side by side and are never more than two deep, and their dots belong
        // to numbers.
        flat += "b = [" + QByteArray("[0.5], ").repeated(200) + "]\n";
        QTest::newRow("brackets and dots that nest nothing") << Case{flat, "unconfigured"};
    }
    void tomlFiles()
    {
        QFETCH(Case, expected);
        linkAndUnlink("codex", expected);
    }
    // clang-format on

    void keepsUsersVariablesOfAugury()
    {
        ClientHome home("cursor");
        home.variables["XDG_RUNTIME_DIR"] = "/run/1";
        // Of our variables, XDG_RUNTIME_DIR is set in this run and replaces the user's 5 with a
        // reference, while XDG_DATA_HOME is not set and its "/old" goes. PROXY and log are the
        // user's own and stay, whatever the type of their value.
        putFile(home.file, R"({"mcpServers": {"zentrix-augury": {"env": {
            "XDG_RUNTIME_DIR": 5, "XDG_DATA_HOME": "/old", "PROXY": [1], "log": "on"}}}})");
        home.expect("install", "configured");
        QVERIFY(fileBytes(home.file).contains(
            R"("zentrix-augury": {"args":["--zentrix-augury-mcp"],"command":"/opt/Zentrix",)"
            R"("env":{"PROXY":[1],"XDG_RUNTIME_DIR":"${env:XDG_RUNTIME_DIR}","log":"on"}})"));
        // The file still refers to the variable, which a new entry would no longer contain.
        home.variables.remove("XDG_RUNTIME_DIR");
        home.expect("check", "outdated");
    }

    void makesMissingFileOnlyToLink_data() { addBothFormats(); }
    void makesMissingFileOnlyToLink()
    {
        QFETCH(QString, tool);
        ClientHome home(tool);
        // An apostrophe, double quotes, a backslash and a tab all need care in at least one of the
        // formats; a TOML literal string, for one, cannot hold the apostrophe. That check then
        // says "configured" shows that the path is read back as it was written.
        home.variables["APPIMAGE"] = "/opt/Ann's \"new\"\\\tZentrix";
        QCOMPARE(home.run("uninstall"), "unconfigured");
        QVERIFY(!QFile::exists(home.file));
        QCOMPARE(home.run("install"), "configured");
        QCOMPARE(home.run("check"), "configured");
        // There was no old text to keep.
        QVERIFY(home.backups(tool).isEmpty());
    }

    void leavesUnreadableFileAlone_data() { addBothFormats(); }
    void leavesUnreadableFileAlone()
    {
        QFETCH(QString, tool);
        const ClientHome home(tool);
        // A folder in the file's place cannot be read by any user, whereas root could read a file
        // without read permission.
        QDir().mkpath(home.file);
        QCOMPARE(home.run("check"), "unconfigured");
        QCOMPARE(home.run("install"), "could not read config file");
        QCOMPARE(home.run("uninstall"), "could not read config file");
    }

    void keepsLinkAndMode_data() { addBothFormats(); }
    void keepsLinkAndMode()
    {
        QFETCH(QString, tool);
        QFETCH(QByteArray, text);
        const ClientHome home(tool);
        const QString target = home.filePath("dotfiles/client");
        putFile(target, text);
        chmod(qPrintable(target), 0640);
        // The target is relative to the folder of the link, which for both clients lies directly
        // in the home.
        QFile::link("../dotfiles/client", home.file);
        // A replacement put at the link's own path would turn the link into a plain file and leave
        // the target old, hence the three comparisons that follow.
        home.expect("install", "configured");
        QVERIFY(QFileInfo(home.file).isSymLink());
        QVERIFY(fileBytes(target).contains("zentrix-augury"));
        QCOMPARE(modeOf(target), 0640u);
        // The whole name must match: a time stamp with "-01.json" for JSON and ".toml" for TOML.
        // value(0) yields an empty name if there is no backup, so the test fails without reading
        // past the list.
        QVERIFY(QRegExp(R"(\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d(-01\.json|\.toml))")
                    .exactMatch(home.backups(tool).value(0).fileName()));
    }

    void keepsAccessRights_data()
    {
        QTest::addColumn<QString>("holder");
        QTest::addColumn<QByteArray>("list");
        QTest::newRow("a list") << ".cursor/mcp.json" << QByteArray(ownList);
        // The list is on the folder and is inherited by files created there. A replacement file
        // would pick it up, although the old file, made before the list was set, has none.
        QTest::newRow("none, but one for new files") << ".cursor" << QByteArray(newFilesList);
    }
    void keepsAccessRights()
    {
        QFETCH(QString, holder);
        QFETCH(QByteArray, list);
        const ClientHome home("cursor");
        putFile(home.file, "{}");
        chmod(qPrintable(home.file), 0640);
        if (!putAccessList(home.filePath(holder), list))
            QSKIP("The disk keeps no access control lists.");
        // Read after the list is in place, since the mask of an access control list shows up in
        // the group bits of the mode.
        const mode_t mode = modeOf(home.file);
        const QByteArray listBefore = accessListOf(home.file);
        home.expect("install", "configured");
        QCOMPARE(accessListOf(home.file), listBefore);
        QCOMPARE(modeOf(home.file), mode);
    }

    void overwritesNothingThatClientSaves()
    {
        const ConfiguratorHome home;
        // The tools run in the test process here and see its own environment, not that of a
        // ConfiguratorHome.
        qputenv("XDG_DATA_HOME", home.path().toUtf8()); // for the backups
        savedFile = home.filePath("client/settings");
        const LaunchSpecs servers{
            {"/new", {}},
            {"/new", {}}
        };
        const McpServersTool json(savingClient, EnvStyle::Literal, servers);
        const Codex toml(savingClient, servers);
        // Performs one operation with a fresh file and counter. The answer joins the message, the
        // text of the file and the names in its folder, so a leftover temporary file would show up
        // as well.
        const auto outcome = [](const ToolBase &tool, auto operation, const QByteArray &before) {
            QFile::remove(savedFile);
            // Null means that there is no file at first, so the client creates it during the
            // operation; an empty text makes an empty file.
            if (!before.isNull())
                putFile(savedFile, before);
            lookups = 0;
            const ToolResult result = (tool.*operation)();
            const QStringList files = QFileInfo(savedFile).dir().entryList(QDir::Files);
            return QString::fromStdString(result ? "done" : result.error()) + ": " +
                   fileBytes(savedFile) + ' ' + files.join(' ');
        };
        // After the colon come the client's text, "saved", and the one file in the folder,
        // "settings".
        const QString refused =
            "config file was changed meanwhile; please try again: saved settings";
        for (const QByteArray &before : {QByteArray(), QByteArray("{}")})
            QCOMPARE(outcome(json, &ToolBase::install, before), refused);
        for (const QByteArray &before : {QByteArray(), QByteArray("")})
            QCOMPARE(outcome(toml, &ToolBase::install, before), refused);
        // Uninstall gets an entry to remove, as it would otherwise have nothing to write and could
        // not collide with the client.
        QCOMPARE(outcome(json, &ToolBase::uninstall, R"({"mcpServers": {"zentrix-mcp": {}}})"),
                 refused);
        QCOMPARE(outcome(toml, &ToolBase::uninstall, "[mcp_servers.zentrix-mcp]\n"), refused);
    }

    // Between the last look at the file and its replacement, there is always a moment.
    void keepsWhatClientSavesAtAnyMoment()
    {
        const ConfiguratorHome home;
        qputenv("XDG_DATA_HOME", home.path().toUtf8()); // for the backups
        savedFile = home.filePath("settings");
        const std::string path = savedFile.toStdString();
        const McpServersTool tool(savingClient, EnvStyle::Literal,
                                  {
                                      {"/new", {}},
                                      {"/new", {}}
        });
        // The flag is shared while both threads run. The two counters belong to the client thread
        // until join(), after which they can be read without a lock.
        std::atomic<bool> isOver = false;
        int saved = 0, lost = 0;
        putFile(savedFile, "{\"saved\": 0}");
        std::thread client([&] {
            while (!isOver) {
                QJsonObject settings = QJsonDocument::fromJson(fileBytes(savedFile)).object();
                // The client expects the number it wrote last. An older text put back over its
                // save, or no readable file at all, gives another number and counts as a loss.
                lost += settings["saved"].toInt() != saved;
                settings["saved"] = ++saved;
                putFile(savedFile + ".new", QJsonDocument(settings).toJson());
                // The rename swaps the file in one step, so the tool meets the old or the new text
                // but not half of one.
                std::rename((path + ".new").c_str(), path.c_str());
                // The pause wanders between 500 and 3499 microseconds, for example 537 after the
                // first save and 1200 after the hundredth, so the saves fall on different moments
                // of the operations.
                std::this_thread::sleep_for(std::chrono::microseconds(500 + saved * 37 % 3000));
            }
        });
        lookups = 3; // The client saves by itself.
        // Taking turns gives the next operation something to change. A refusal is a permitted
        // result here and is ignored; what counts is that no save is lost.
        for (int i = 0; i < 500; ++i)
            (void)(i % 2 ? tool.uninstall() : tool.install());
        isOver = true;
        client.join();
        QCOMPARE(lost, 0);
    }

    // A client may follow its file by what happens in the folder.
    void tellsWatchersLastThatTheFileIsThere()
    {
        const ClientHome home("cursor");
        putFile(home.file, "{}");
        // Without blocking, read() returns at once if nothing happened. The watch begins after
        // putFile, so it does not record the making of the file.
        const int events = inotify_init1(IN_NONBLOCK);
        inotify_add_watch(events, qPrintable(QFileInfo(home.file).path()), IN_MOVE | IN_DELETE);
        home.expect("install", "configured");

        // The program has ended when expect() returns, so its events are already queued. The
        // alignment is needed because the bytes are read as inotify_event.
        alignas(inotify_event) char buffer[4096];
        const ssize_t size = read(events, buffer, sizeof buffer);
        close(events);
        quint32 last = 0;
        const inotify_event *event = nullptr;
        // Records vary in length: the fixed part is followed by `len` bytes of name. The step is
        // computed after the body has set `event`, so the null pointer is not used. If read()
        // fails, the size is -1, the loop is skipped and the comparison with 0 fails.
        for (ssize_t i = 0; i < size; i += sizeof *event + event->len) {
            event = reinterpret_cast<const inotify_event *>(buffer + i);
            if (event->name == QFileInfo(home.file).fileName())
                last = event->mask;
        }
        // Other events of the file may come before, but a watcher that believes the last one must
        // conclude that the file exists.
        QCOMPARE(last, quint32(IN_MOVED_TO));
    }

    void changesNothingWhereItCannotWrite_data() { addBothFormats(); }
    void changesNothingWhereItCannotWrite()
    {
        QFETCH(QString, tool);
        QFETCH(QByteArray, text);
        const ClientHome home(tool);
        putFile(home.file, text);
        // `disk` lives until the lambda returns, thus through one run of the program.
        const auto installWithRoomFor = [&home](int bytes) {
            const FullDisk disk(bytes);
            return home.run("install");
        };
        // The texts have 19 and 17 bytes, so 5 are too few even for the backup, and no piece of
        // one may remain. With 100 the backup fits, but not the new text with both entries.
        QCOMPARE(installWithRoomFor(5), "backup failed");
        QVERIFY(home.backups(tool).isEmpty());
        QCOMPARE(installWithRoomFor(100), "could not write config file");
        // A file that is write-protected is left alone even though its folder would permit
        // replacing it.
        chmod(qPrintable(home.file), 0444);
        QCOMPARE(home.run("install"), "could not write config file");
        QCOMPARE(fileBytes(home.file), text);
        // No temporary file may stay beside the client's.
        QCOMPARE(QFileInfo(home.file).dir().entryList(QDir::Files).size(), 1);
    }
};

// The application object is needed even without a GUI, because ConfiguratorHome::program() asks it
// for the folder of the test.
QTEST_GUILESS_MAIN(ClientFilesTest)
#include "client_files_test.moc"
