/*
 * Tests the configurator from the outside: its command line, exit status, JSON reports, the
 * detection of clients and the environment it hands on to them. Most tests start the real program
 * through a ConfiguratorHome, which gives it an environment of its own, so what is set on the
 * developer's machine has no influence. Two differ: one starts the program directly to redirect
 * its output, and the last calls McpServersTool in the test process. No state passes from one test
 * to the next except the variables that the last one unsets.
 */
#include "mcp-config/mcp_servers_tool.h"
#include "mcp-config/tests/configurator_home.h"
#include "product.h"

#include <QTest>

// The command line, the reports, and where the clients are looked for.
class ConfiguratorProgramTest : public QObject
{
    Q_OBJECT

private slots:
    void refusesCommandLine_data()
    {
        // The name of a row is the command line itself, split at spaces by the test. The row " "
        // thus means no arguments, and an argument with a space cannot be written this way.
        QTest::addColumn<QString>("errors");
        const QString usage =
            QString("Usage: %1 <check|install|uninstall|manual> [--tool <id>] [--path <path>]\n"
                    "       %1 --version\n\nAvailable tool ids: claude_cli, claude_desktop, codex, "
                    "cursor, gemini_cli, vscode\n")
                .arg(ConfiguratorHome::program());
        QTest::newRow(" ") << usage;
        QTest::newRow("--version check") << "Unknown operation: --version\n" + usage;
        QTest::newRow("check --bogus") << "Unknown argument: --bogus\n" + usage;
        // From here on the complaint comes without the usage text.
        QTest::newRow("check --tool") << "--tool requires an argument\n";
        QTest::newRow("check --path x") << "--path requires --tool to also be specified\n";
        // --path may come before --tool; the two are judged together after the whole line is read.
        QTest::newRow("install --path x --tool y") << "Unknown tool id: y\n";
        // The id is a known one, but manual accepts no tool.
        QTest::newRow("manual --tool codex") << "Unknown tool id: codex\n";
    }
    void refusesCommandLine()
    {
        const auto output =
            ConfiguratorHome().run(QString(QTest::currentDataTag()).split(' ', Qt::SkipEmptyParts));
        QTEST(output.errors, "errors");
        // Complaints go to the error output, so a reader of the report gets nothing instead of
        // text that is no JSON.
        QCOMPARE(output.out, "");
        QCOMPARE(output.status, 1);
    }

    void printsReports()
    {
        const ConfiguratorHome home;
        QCOMPARE(home.run({"--version"}).out, QString(product::version) + '\n');
        // Without --path, an unknown id is no error but yields an empty list.
        QCOMPARE(home.run({"check", "--tool", "other"}).out,
                 "{\n  \"operation\": \"check\",\n  \"tools\": []\n}\n");

        // Neither folder exists yet, so install has to create them. The umlaut must come through
        // both the argument and the report although the program runs with LC_ALL=C.
        const QString path = home.filePath("new/földer/mcp.json");
        // Of two --tool options the last counts, so the report names cursor alone.
        const auto output =
            home.run({"install", "--tool", "codex", "--path", path, "--tool", "cursor"});
        QString report = "{\n"
                         "  'operation': 'install',\n"
                         "  'tools': [\n"
                         "    {\n"
                         "      'config_path': '%1',\n"
                         "      'config_paths': [\n"
                         "        '%1'\n"
                         "      ],\n"
                         "      'id': 'cursor',\n"
                         "      'name': 'Cursor',\n"
                         "      'restart_to_apply': true,\n"
                         "      'status': 'configured',\n"
                         "      'website': 'https://cursor.com'\n"
                         "    }\n"
                         "  ]\n"
                         "}\n";
        // The quotes are exchanged before the path is filled in, so the path itself stays
        // untouched. The text is compared as a whole, which makes the order of the keys and the
        // indentation part of the test.
        QCOMPARE(output.out, report.replace('\'', '"').arg(path));
        QVERIFY(fileBytes(path).contains("zentrix-augury"));
    }

    void failsWhenItsReportIsLost()
    {
        QProcess process;
        // Writing to this device fails as on a full disk. The program has to notice that and must
        // not end with 0 after an incomplete report.
        process.setStandardOutputFile("/dev/full");
        process.start(ConfiguratorHome::program(), {"manual"});
        QVERIFY(process.waitForFinished());
        QCOMPARE(process.exitCode(), 1);
    }

    void tellsCommandsForOtherClients()
    {
        ConfiguratorHome home;
        const auto manual = [&home] {
            return QJsonDocument::fromJson(home.run({"manual"}).out.toUtf8());
        };
        // canonicalPath() resolves links, as the program is expected to report its real folder.
        const QDir bin = QFileInfo(home.program()).canonicalPath();
        QCOMPARE(manual()["zentrix_mcp"].toString(), bin.filePath("zentrix-mcp"));
        QCOMPARE(manual()["zentrix_augury_mcp"].toString(), bin.filePath("zentrix-augury"));
        home.variables["APPIMAGE"] = "/opt/Zentrix";
        // Started through an image, the command needs an argument, so the report holds a list
        // instead of a single string.
        const QJsonArray throughImage{"/opt/Zentrix", "--zentrix-mcp"};
        QCOMPARE(manual()["zentrix_mcp"].toArray(), throughImage);

        // APPIMAGE may be inherited from another program, so it counts here only if the program
        // lies in the folder that APPDIR names. That folder is tried in three states: absent,
        // present but without the program, and a link to the program's real folder. The last one
        // shows that links are resolved before comparing.
        home.variables["APPDIR"] = "~/mount"; // at first of a terminal that has ended
        QCOMPARE(manual()["zentrix_mcp"].toString(), bin.filePath("zentrix-mcp"));
        QDir(home.path()).mkdir("mount");
        QCOMPARE(manual()["zentrix_mcp"].toString(), bin.filePath("zentrix-mcp"));
        QDir(home.path()).rmdir("mount");
        QFile::link(bin.path(), home.filePath("mount"));
        QCOMPARE(manual()["zentrix_mcp"].toArray(), throughImage);
    }

    void findsClient_data()
    {
        QTest::addColumn<QString>("variable"); // names ~/moved
        QTest::addColumn<QString>("present");  // an executable file
        QTest::addColumn<QString>("found");    // the only client that is detected, and its file
        // `present` is the one file created in the home, and `found` is the id and path expected
        // from it; an empty `found` means that no client may be detected.
        const auto row = [](const char *variable, const char *present, const char *found) {
            QTest::addRow("%s %s", variable, present) << variable << present << found;
        };
        row("", ".config/Claude/x", "claude_desktop .config/Claude/claude_desktop_config.json");
        row("XDG_CONFIG_HOME", "moved/Claude/x",
            "claude_desktop moved/Claude/claude_desktop_config.json");
        row("", ".config/Code/User/x", "vscode .copilot/mcp-config.json");
        row("PATH", "moved/code", "vscode .copilot/mcp-config.json");
        // Here "code" is a folder, not a program, and must not pass for the editor.
        row("PATH", "moved/code/x", "");
        row("COPILOT_HOME", "moved/x", "vscode moved/mcp-config.json");
        row("", ".cursor/x", "cursor .cursor/mcp.json");
        row("", ".gemini/x", "gemini_cli .gemini/settings.json");
        row("", ".codex/x", "codex .codex/config.toml");
        row("CODEX_HOME", "moved/x", "codex moved/config.toml");
        // The variable replaces the usual folder, so what lies in ~/.codex no longer counts.
        row("CODEX_HOME", ".codex/x", "");
        row("", ".claude.json", "claude_cli .claude.json");
        row("", ".claude/x", "claude_cli .claude.json");
        // The variable moves the file into the folder; without it, .claude.json lies beside
        // .claude in the home.
        row("CLAUDE_CONFIG_DIR", "moved/x", "claude_cli moved/.claude.json");
    }
    void findsClient()
    {
        QFETCH(QString, variable);
        QFETCH(QString, present);
        ConfiguratorHome home;
        if (!variable.isEmpty())
            home.variables[variable] = "~/moved";
        putFile(home.filePath(present), "{}");
        // The rows with PATH need a file that can be executed; for the others the mode makes no
        // difference.
        QFile::setPermissions(home.filePath(present), QFile::ReadOwner | QFile::ExeOwner);

        const QJsonArray tools = home.tools({"check"});
        // Clients that are not detected are reported too, so the number is the same in each row.
        QCOMPARE(tools.size(), 6);
        QStringList found;
        for (const QJsonValue tool : tools) {
            if (tool["mcp_state"] != "not_detected")
                found << tool["id"].toString() << tool["config_path"].toString();
        }
        // A second detected client would lengthen the joined text and fail the comparison. Cutting
        // off the home leaves paths as the rows write them.
        QTEST(found.join(' ').remove(home.path() + '/'), "found");
    }

    void cannotLinkWithoutHome()
    {
        ConfiguratorHome home;
        // Replaces the whole map, so HOME is gone as well.
        home.variables = {std::pair("PATH", "~")};
        QFile::link(home.program(), home.filePath("code"));
        // An executable "code" in PATH is enough in findsClient, but without a home there is no
        // place for the settings. Install is asked for by name and has to say why it fails.
        QCOMPARE(home.outcome("check", "vscode"), "not_detected");
        QCOMPARE(home.outcome("install", "vscode"), "could not create config directory");
    }

    void passesVariablesInEachClientsWay()
    {
        ConfiguratorHome home;
        home.variables["XDG_RUNTIME_DIR"] = "/run/1";
        // A value that is merely the reference to itself counts as not set, and so does the empty
        // one below. Neither may appear in the entries that are compared.
        home.variables["XDG_DATA_HOME"] = "${XDG_DATA_HOME}"; // a client has not expanded it
        home.variables["DBUS_SESSION_BUS_ADDRESS"] = "";
        putFile(home.filePath(".cursor/mcp.json"), "broken: it must not stop the others");
        // Their folders are enough for these two clients to be detected.
        for (const char *folder : {".config/Claude", ".gemini"})
            QDir(home.path()).mkpath(folder);
        // The status is 0 although cursor's file is malformed: that error belongs in the report.
        QCOMPARE(home.run({"install"}).status, 0);
        // Claude Desktop gets the value itself, while Gemini below gets a reference that it
        // expands. The arguments are empty because no APPIMAGE is set and the command is the
        // server's own program.
        QVERIFY(fileBytes(home.filePath(".config/Claude/claude_desktop_config.json"))
                    .contains("[],\n          \"env\": {\"XDG_RUNTIME_DIR\":\"/run/1\"}\n    }"));
        QVERIFY(fileBytes(home.filePath(".gemini/settings.json"))
                    .contains(R"("env": {"XDG_RUNTIME_DIR":"${XDG_RUNTIME_DIR}"})"));
    }

    void judgesAuguryEntryAlone()
    {
        // The tool reads the environment of the test process here. A variable left set would be
        // expected in the entry, and the one below, which has no "env", would not match.
        for (const std::string &name : passthroughEnvironment())
            qunsetenv(name.c_str());
        const LaunchSpec augury{"/a", {}};
        // The first server has an empty launch command, so a match can come from the second alone.
        const McpServersTool tool({}, EnvStyle::Literal, {{}, augury});
        QVERIFY(tool.auguryEntryMatches(R"({"mcpServers":{"zentrix-augury":{"command":"/a"}}})"));
        // The right command under the other server's name is no match.
        QVERIFY(!tool.auguryEntryMatches(R"({"mcpServers":{"zentrix-mcp":{"command":"/a"}}})"));
    }
};

QTEST_GUILESS_MAIN(ConfiguratorProgramTest)
#include "configurator_program_test.moc"
