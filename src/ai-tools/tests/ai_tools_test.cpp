/*
 * Drives the dialog and its menu entry through their widgets, as a user would, and compares the
 * status texts, the clients' config files and the recorded usage events with what is expected.
 * init() gives each test an empty home with two config files, cleared settings and an empty event
 * list. User finds widgets by object name, and its click() returns only when the operation has
 * ended or the patience has run out, so the next step sees a settled dialog. Window supplies the
 * main window and menu for the tests that start from the menu entry.
 */
#include "ai-tools/ai_tools.h"

#include "ai-tools/mcp_config_dialog.h"
#include "ai-tools/tools_table.h"
#include "base/settings.h"
#include "base/usage.h"
#include "testing/files.h"
#include "testing/modal_dialog.h"
#include "views/commands.h"

#include <QCheckBox>
#include <QClipboard>
#include <QDesktopServices>
#include <QJsonDocument>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>

namespace {

// An upper limit only: the waits end as soon as their condition holds.
constexpr int patienceMs = 60'000;

// The dialog as its user sees it.
struct User {
    QWidget &dialog;

    QAbstractButton &button(const char *name) const
    {
        // The name must exist, since findChild() gives null for an unknown one. QAbstractButton
        // covers the check box as well as the push buttons.
        return *dialog.findChild<QAbstractButton *>(name);
    }
    ToolsTable &table() const { return *dialog.findChild<ToolsTable *>(); }
    // Trimmed because the label ends in line breaks when there is no restart hint.
    QString status() const { return dialog.findChild<QLabel *>("statusLabel")->text().trimmed(); }

    // The status line when the configurator has ended.
    QString wait() const
    {
        // updateControls() enables OK only while the dialog is idle, which makes it the sign that
        // an operation has ended.
        const bool ended =
            QTest::qWaitFor([this] { return button("btnOk").isEnabled(); }, patienceMs);
        // A timeout comes back as text, so the comparison in the test fails and shows the reason.
        return ended ? status() : "still busy";
    }
    QString click(const char *name) const
    {
        // The operation has to begin within click(); otherwise OK would still be enabled and
        // wait() would return too early. A disabled button ignores the click, and the present
        // status comes back.
        button(name).click();
        return wait();
    }
    QString turnOff(QMessageBox::StandardButton answer) const
    {
        // Arranged before the click, because the click does not return until the message box has
        // closed.
        answerDialog(
            [answer](QWidget &box) { static_cast<QMessageBox &>(box).button(answer)->click(); });
        return click("aiToolsEnabled");
    }

    int rowOf(const QString &tool) const
    {
        // Part of a name is enough: "Codex" finds "ChatGPT / Codex". There must be a match, as
        // at(0) does not allow an empty list.
        return table().findItems(tool, Qt::MatchContains).at(0)->row();
    }
    QString statusOf(const QString &tool) const
    {
        return table().item(rowOf(tool), ToolsTable::StatusColumn)->text();
    }
    // Null for a tool that is not detected, since populate() gives such a row no button.
    QPushButton *buttonOf(const QString &tool) const
    {
        return static_cast<QPushButton *>(
            table().cellWidget(rowOf(tool), ToolsTable::ActionColumn));
    }
};

User show(McpConfigDialog &dialog)
{
    dialog.show();
    return {dialog};
}

struct Window {
    Window()
    {
        commands.add(commands.addMenu("menu_Help", "Help"),
                     {.name = "actionDocumentation", .run = [] {}});
        tools.addCommands(commands);
    }
    QAction &entry() const { return commands.action("actionConfigureAiTools"); }

    // Members are constructed in this order, and the other two take the window, so it comes first.
    QMainWindow window;
    Commands commands{window};
    AiTools tools{window};
};

} // namespace

// With the real configurator, in a home with two clients.
class AiToolsTest : public QObject
{
    Q_OBJECT

    std::optional<QTemporaryDir> m_home;
    QString m_cursorFile, m_codexFile;
    QStringList m_events;

    bool areLinked(bool cursor, bool codex) const
    {
        // Both files must agree exactly: false demands that the entry is absent, not merely that
        // it was not looked for.
        return fileBytes(m_cursorFile).contains("zentrix-augury") == cursor &&
               fileBytes(m_codexFile).contains("zentrix-augury") == codex;
    }

signals:
    void pageOpened(const QUrl &page);

private slots:
    void init()
    {
        createSettings()->clear();
        // emplace() removes the directory of the previous test before it makes a new one.
        qputenv("HOME", m_home.emplace().path().toUtf8());
        // Values inherited from the environment would make the results depend on the machine that
        // runs the tests.
        for (const char *name : {"PATH", "APPIMAGE", "APPDIR", "CODEX_HOME", "COPILOT_HOME",
                                 "CLAUDE_CONFIG_DIR", "XDG_CONFIG_HOME", "XDG_DATA_HOME"})
            qunsetenv(name);
        // These two files stand for two installed clients, hence the "Found 2 tools" in the tests
        // below.
        putFile(m_cursorFile = m_home->filePath(".cursor/mcp.json"), "{}");
        putFile(m_codexFile = m_home->filePath(".codex/config.toml"), "");
        m_events.clear();
        setUsageRecorder([this](const QString &name, const QVariantMap &properties) {
            const QString json =
                QJsonDocument::fromVariant(properties).toJson(QJsonDocument::Compact);
            // Without the quotes the expected texts stay readable: the name ac_trig with aia set
            // to install_all becomes "ac_trig{aia:install_all}". The map sorts its keys, so the
            // order is stable.
            m_events << name + QString(json).remove('"');
        });
    }

    void linksAndUnlinks()
    {
        McpConfigDialog dialog(true, nullptr);
        const User user = show(dialog);
        QCOMPARE(user.wait(), "Found 2 tools, 0 linked.");
        QCOMPARE(user.statusOf("Gemini"), "Not detected");
        QVERIFY(!user.buttonOf("Gemini") && !user.button("btnUnlinkAll").isEnabled());

        // Keyboard focus needs an active window, and the focus check further down depends on it.
        QVERIFY(QTest::qWaitForWindowActive(&dialog));
        user.buttonOf("Cursor")->setFocus();
        QTest::keyClick(user.buttonOf("Cursor"), Qt::Key_Return);
        // status() rather than wait(), because this and the next two checks are about the time
        // while the operation still runs.
        QCOMPARE(user.status(), "Linking...");
        QVERIFY(!user.buttonOf("Codex")->isEnabled());
        QVERIFY(!dialog.close());
        QCOMPARE(user.wait(), "Linking... Done!\n\nRestart recommended for: Cursor");
        QCOMPARE(user.statusOf("Cursor"), "Linked");
        QCOMPARE(dialog.focusWidget(), user.buttonOf("Cursor")); // another Enter closes nothing
        QVERIFY(areLinked(true, false));

        user.click("btnLinkAll");
        QVERIFY(areLinked(true, true));
        // The names come sorted, although Cursor was linked first.
        QCOMPARE(user.click("btnUnlinkAll"),
                 "Unlinking... Done!\n\nRestart recommended for: ChatGPT / Codex, Cursor");
        QVERIFY(areLinked(false, false));
    }

    void updatesOnlyOutdatedTools()
    {
        // An entry with another name and an old command counts as linked but outdated. The update
        // has to write the new name there and leave Cursor alone.
        putFile(m_codexFile, "[mcp_servers.zentrix-mcp]\ncommand = '/old'\n");
        McpConfigDialog dialog(true, nullptr);
        const User user = show(dialog);
        QCOMPARE(user.wait(), "Found 2 tools, 1 linked.");
        QCOMPARE(user.statusOf("Codex"), "Outdated");
        QVERIFY(user.click("btnUpdateAll").startsWith("Updating... Done!"));
        QVERIFY(areLinked(false, true));
    }

    void stopsAtTheFirstFailure()
    {
        McpConfigDialog dialog(true, nullptr);
        const User user = show(dialog);
        user.wait();
        // Broken only after the check, so the dialog still offers to link Codex and meets the
        // error while doing it.
        putFile(m_codexFile, "broken");
        const QString failure = "ChatGPT / Codex cannot be linked or unlinked: ";
        const QString linkAll = user.click("btnLinkAll");
        QVERIFY2(linkAll.startsWith(failure + "config file is malformed: "), qPrintable(linkAll));
        QCOMPARE(user.statusOf("Codex"), "Unlinked");
        // Cursor is unlinked too: the failure at Codex ended the run before its turn.
        QVERIFY(areLinked(false, false));
        const QString refresh = user.click("btnRefresh");
        // The new check no longer counts Codex among the found tools and lists its failure on the
        // line below the summary.
        QVERIFY2(refresh.startsWith("Found 1 tool, 0 linked.\n" + failure), qPrintable(refresh));
        QCOMPARE(dialog.tools().ignoredCount, 1);
    }

    void unlinksAllWhenTurnedOff()
    {
        McpConfigDialog dialog(false, nullptr);
        const User user = show(dialog);
        QCOMPARE(user.status(), "AI Tools are disabled.");
        QCOMPARE(user.click("aiToolsEnabled"), "Found 2 tools, 0 linked.");
        user.click("btnLinkAll");
        user.turnOff(QMessageBox::No);
        // After No the switch is on again and both entries are still in place.
        QVERIFY(user.button("aiToolsEnabled").isChecked() && areLinked(true, true));
        QVERIFY(user.turnOff(QMessageBox::Yes).startsWith("AI Tools are disabled."));
        QVERIFY(!dialog.isAiToolsEnabled() && areLinked(false, false));

        user.click("aiToolsEnabled");
        user.click("btnLinkAll");
        // The comment line makes the file invalid JSON while the entry stays in it. The dialog
        // still takes Cursor for linked, so unlinking fails and the failure replaces the
        // "disabled" text.
        putFile(m_cursorFile, "// mine\n" + fileBytes(m_cursorFile));
        const QString failure = "Cursor cannot be linked or unlinked: %1Illegal comment at line 1";
        const QString malformed = failure.arg("config file is malformed: ");
        QVERIFY2(user.turnOff(QMessageBox::Yes).startsWith(malformed), qPrintable(user.status()));

        user.click("aiToolsEnabled");
        // The refresh finds the broken file, so Cursor is no longer among the tools to unlink.
        // Turning off then succeeds, and the failure only follows as a second line.
        user.click("btnRefresh");
        user.click("btnLinkAll");
        const QString disabled = "AI Tools are disabled.\n" + failure.arg("");
        QVERIFY2(user.turnOff(QMessageBox::Yes).startsWith(disabled), qPrintable(user.status()));
        // The label stays enabled so the failure remains readable, and Cursor's entry is still in
        // its broken file.
        QVERIFY(dialog.findChild<QLabel *>("statusLabel")->isEnabled() && areLinked(true, false));
    }

    void tellsWhyTheProgramDoesNotStart()
    {
        // The config file is not executable, so starting it as the program fails.
        qputenv("APPIMAGE", m_cursorFile.toUtf8());
        McpConfigDialog dialog(true, nullptr);
        const User user = show(dialog);
        QVERIFY2(user.wait().contains("Permission denied"), qPrintable(user.status()));
    }

    void showsCommandsToCopy()
    {
        McpConfigDialog dialog(true, nullptr);
        const User user = show(dialog);
        user.wait();
        answerAndClose([](QWidget &manual) {
            QVERIFY(!manual.findChild<QLineEdit *>("mcpArgEdit"));
            User{manual}.button("copyAuguryButton").click();
            // Checked between the two clicks, because the second copy replaces the first in the
            // clipboard.
            QVERIFY(QApplication::clipboard()->text().endsWith("/bin/zentrix-augury"));
            User{manual}.button("copyAuguryEnvironmentButton").click();
        });
        user.click("btnManualInstructions");
        QCOMPARE(QApplication::clipboard()->text(),
                 "DBUS_SESSION_BUS_ADDRESS\nXDG_RUNTIME_DIR\nXDG_DATA_HOME");
    }

    void opensWebPageFromTheNameOnly()
    {
        McpConfigDialog dialog(true, nullptr);
        const User user = show(dialog);
        user.wait();
        // Sends https links to the signal below instead of a browser. It is undone at the end, as
        // the handler applies to the whole process.
        QDesktopServices::setUrlHandler("https", this, "pageOpened");
        const QSignalSpy opened(this, &AiToolsTest::pageOpened);
        const ToolsTable &table = user.table();
        const QRect cell = table.visualItemRect(table.item(user.rowOf("Cursor"), 0));
        // The middle of the cell lies beside the name and must open nothing; 20 pixels from the
        // left is on the letters.
        QTest::mouseClick(table.viewport(), Qt::LeftButton, {}, cell.center());
        QCOMPARE(opened.size(), 0);
        QTest::mouseClick(table.viewport(), Qt::LeftButton, {}, {20, cell.center().y()});
        QCOMPARE(opened.value(0).value(0).toUrl(), QUrl("https://cursor.com"));
        QDesktopServices::unsetUrlHandler("https");
    }

    void keepsTheSwitchOnlyAfterOk()
    {
        Window editor, other;
        const QSignalSpy changes(&editor.tools, &AiTools::enabledConfirmed);
        for (const char *ending : {"btnCancel", "btnOk"}) {
            // In the second round this proves that Cancel changed nothing.
            QVERIFY(editor.tools.isEnabled() && changes.isEmpty());
            answerDialog([ending](QWidget &dialog) {
                const User user{dialog};
                user.wait();
                user.click("aiToolsEnabled");
                user.button(ending).click();
            });
            editor.entry().trigger();
        }
        QCOMPARE(changes.value(0), QVariantList{false});
        QCOMPARE(editor.entry().text(), "Configure &AI Tools... (off)");

        Window nextTime;
        nextTime.tools.start();
        QCOMPARE(m_events.last(), "on_initialized{aie:false,ais:{},aiv:0}");

        // Both must open switched off: `other`, which was made before the change, and then
        // `editor`, although the setting has become true in between.
        for (Window *const window : {&other, &editor}) {
            answerAndClose([](QWidget &dialog) {
                const User user{dialog};
                user.wait();
                QVERIFY(!user.button("aiToolsEnabled").isChecked());
            });
            window->entry().trigger();
            createSettings()->setValue("aiToolsEnabled", true); // in a third window
        }
    }

    void recordsUsage()
    {
        // %1 is the status of the two clients that have files, %2 the number after aiv. The text
        // is expected once at the start and once after closing.
        const QString state = "{aie:true,ais:{claude_cli:not_detected,claude_desktop:not_detected,"
                              "codex:%1,cursor:%1,vscode:not_detected},aiv:%2}";
        putFile(m_home->filePath(".gemini/settings.json"), "broken");
        Window editor;
        editor.tools.start();
        // The first event arrives later than start() returns. Waiting here keeps it ahead of the
        // dialog's events in the list.
        QTRY_VERIFY_WITH_TIMEOUT(!m_events.isEmpty(), patienceMs);
        answerAndClose([](QWidget &dialog) {
            const User user{dialog};
            user.wait();
            user.buttonOf("Cursor")->click();
            user.wait();
            user.click("btnLinkAll");
        });
        editor.entry().trigger();
        // Compares the whole list, so a surplus event or another order fails as well.
        QCOMPARE(m_events,
                 QStringList({"on_initialized" + state.arg("unconfigured", "1"),
                              "ac_trig{aia:install,ait:cursor}", "ac_trig{aia:install_all}",
                              "ac_closed" + state.arg("configured", "0")}));
    }
};

QTEST_MAIN(AiToolsTest)
#include "ai_tools_test.moc"
