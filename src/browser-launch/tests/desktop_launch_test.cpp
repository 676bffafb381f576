/*
 * Runs the page_opener program as a process of its own and checks what reaches xdg-open, the
 * portal and the window manager. The bus is started once; init() gives each case a new folder with
 * a script in place of xdg-open, and start() points the child's environment at both. A case
 * follows the lines the child prints, "shown", on Wayland "focused", and then the result, and
 * sends the click or key between them. Only after that does it compare the script's log and the
 * recorded messages or calls.
 */
#include "browser-launch/tests/fake_compositor.h"
#include "browser-launch/tests/fake_portal.h"
#include "testing/files.h"
#include "testing/virtual_screen.h"

#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

#include <xcb/xcb.h>

namespace {

constexpr int patienceMs = 60000;
const QString page = "https://vornik.example/a b?c=$(d)";
// The space must arrive as %20 and `$(d)` unchanged; a shell on the way would have replaced the
// latter.
const QString encodedPage = "https://vornik.example/a%20b?c=$(d)";

// A program that ends with the test.
class Child : public QProcess
{
public:
    ~Child() override
    {
        // The process gets a request to end and then up to 30 seconds, the default of
        // waitForFinished().
        terminate();
        waitForFinished();
    }

    // Empty if none comes.
    QString nextLine()
    {
        // qWaitFor() keeps the event loop running, so the fake compositor and portal in this
        // process can serve the child while the test waits for its line.
        return QTest::qWaitFor([this] { return canReadLine(); }, patienceMs) ? readLine().trimmed()
                                                                             : "";
    }
};

// Hears the startup notifications on an X display, as a window manager does.
class StartupMonitor
{
public:
    explicit StartupMonitor(const QString &display)
        : m_connection(xcb_connect(qPrintable(display), nullptr))
    {
        const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(m_connection)).data->root;
        const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        // The check waits for the server's answer, so once the constructor is done no later
        // message can be missed. Startup messages are sent to the root window for clients that
        // selected property changes.
        xcb_request_check(m_connection, xcb_change_window_attributes_checked(
                                            m_connection, root, XCB_CW_EVENT_MASK, &events));
    }

    ~StartupMonitor() { xcb_disconnect(m_connection); }

    QString heard()
    {
        while (xcb_generic_event_t *const event = xcb_poll_for_event(m_connection)) {
            // The top bit only marks an event that another client sent, as these are, so it is
            // masked off before the comparison.
            if ((event->response_type & 0x7f) == XCB_CLIENT_MESSAGE) {
                const auto &piece = reinterpret_cast<xcb_client_message_event_t *>(event)->data;
                // One event carries 20 bytes, so a longer message comes in several pieces, which
                // are joined in the order of arrival.
                m_heard += QByteArray(reinterpret_cast<const char *>(&piece), sizeof piece);
            }
            std::free(event);
        }
        // The text grows over all calls, so a later look still finds the earlier messages.
        return m_heard;
    }

private:
    xcb_connection_t *const m_connection;
    QString m_heard;
};

} // namespace

class DesktopLaunchTest : public QObject
{
    Q_OBJECT

    void start(Child &opener, const QStringList &arguments, const QStringList &variables) const
    {
        // This replaces the whole environment. With only the test's folder in PATH, the script is
        // the one xdg-open that the child can find.
        opener.setEnvironment(variables + QStringList{"PATH=" + m_folder->path(), "LANG=C.UTF-8",
                                                      "DBUS_SESSION_BUS_ADDRESS=" + m_busAddress,
                                                      "XDG_RUNTIME_DIR=" + m_runtime.path(),
                                                      "TSAN_OPTIONS=" + qgetenv("TSAN_OPTIONS")});
        opener.start(QCoreApplication::applicationDirPath() + "/page_opener",
                     QStringList{page} + arguments);
    }

    void startOnX11(Child &opener, const QStringList &arguments = {}) const
    {
        // The stale token shows which road was taken: the launch under a startup notification
        // removes it, while Qt's own passes it on.
        start(opener, arguments,
              {"QT_QPA_PLATFORM=xcb", "DISPLAY=" + m_screen.display(), "XDG_ACTIVATION_TOKEN=old"});
    }

    void click() const
    {
        // The point 9,9 lies inside the opener's window, which covers 100 by 100 pixels from the
        // corner of the screen.
        QProcess::execute("env", {"DISPLAY=" + m_screen.display(), "xdotool", "mousemove", "9", "9",
                                  "click", "1"});
    }

    // What xdg-open was given: "URL|startup id|activation token".
    QString opened() const { return fileBytes(m_folder->filePath("xdg-open.log")).trimmed(); }

    QTemporaryDir m_runtime; // short enough for the path of a socket
    std::optional<QTemporaryDir> m_folder;
    VirtualScreen m_screen;
    Child m_bus;
    QString m_busAddress;

private slots:
    void initTestCase()
    {
        // The test's own process needs this as well, because the fake compositor creates its
        // socket in that folder, and the bus daemon inherits it.
        qputenv("XDG_RUNTIME_DIR", m_runtime.path().toLocal8Bit());
        // A bus of the usual kind would start the machine's own portal.
        putFile(m_runtime.filePath("bus.conf"),
                "<busconfig><listen>unix:runtime=yes</listen><policy context='default'>"
                "<allow own='*'/><allow send_destination='*'/><allow receive_sender='*'/>"
                "</policy></busconfig>");
        m_bus.start("dbus-daemon",
                    {"--print-address", "--config-file", m_runtime.filePath("bus.conf")});
        m_busAddress = m_bus.nextLine();
        QVERIFY(!m_screen.display().isEmpty() && !m_busAddress.isEmpty());
    }

    void init()
    {
        // emplace() deletes the folder of the previous case, and with it the old script and log.
        const QString script = m_folder.emplace().filePath("xdg-open");
        // The script uses nothing but what is built into the shell, since its PATH holds no other
        // programs. It appends, so a second launch would show up as a second line.
        putFile(script,
                "#!/bin/sh\necho \"$*|$DESKTOP_STARTUP_ID|$XDG_ACTIVATION_TOKEN\" >>\"$0.log\"\n");
        QFile::setPermissions(script, QFile::ReadOwner | QFile::ExeOwner);
    }

    void opensUnderStartupNotification()
    {
        StartupMonitor monitor(m_screen.display());
        Child opener;
        startOnX11(opener);
        QCOMPARE(opener.nextLine(), "shown");
        click();
        QCOMPARE(opener.nextLine(), "accepted");

        QTRY_VERIFY_WITH_TIMEOUT(!opened().isEmpty(), patienceMs);
        // The id differs on each run, so it is cut out of the log and put back into the expected
        // line; the rest must then match exactly, with an empty token at the end.
        const QString id = opened().section('|', 1, 1);
        QCOMPARE(opened(), encodedPage + '|' + id + '|');
        // A time that begins with 1 to 9 shows that the click's time went into the id, not zero.
        QVERIFY(id.contains(QRegularExpression("^zentrix-editor/default-browser/.*_TIME[1-9]")));
        // The opener quits as soon as it has its result, and the quit completes the notification,
        // which sends "remove".
        QTRY_VERIFY_WITH_TIMEOUT(monitor.heard().contains("remove: ID=" + id), patienceMs);
        QVERIFY(monitor.heard().startsWith("new: ID=" + id));
    }

    void leavesItToQtWithoutUserInput()
    {
        Child opener;
        // Without any input the user time is 0, so makeX11Context() gives null and no notification
        // is made: the log shows an empty id and the old token.
        startOnX11(opener, {"at-once"});
        QCOMPARE(opener.nextLine(), "shown");
        QCOMPARE(opener.nextLine(), "accepted");
        QTRY_COMPARE_WITH_TIMEOUT(opened(), encodedPage + "||old", patienceMs);
    }

    void failsWithoutBrowserAndKeepsUrlOutOfLog()
    {
        QFile::remove(m_folder->filePath("xdg-open"));
        Child opener;
        startOnX11(opener);
        QCOMPARE(opener.nextLine(), "shown");
        click();
        QCOMPARE(opener.nextLine(), "failed");
        // waitForFinished() returns false for a process that has already ended, hence the look at
        // the state first. The error output is complete only after the end.
        QVERIFY(opener.state() == QProcess::NotRunning || opener.waitForFinished());
        const QByteArray log = opener.readAllStandardError();
        QVERIFY(log.contains("Browser dispatch: platform diagnostic omitted."));
        QVERIFY(!log.contains("vornik"));
    }

    void opensOnWayland_data()
    {
        QTest::addColumn<QString>("token"); // of the compositor; "none": it has no such service
        QTest::addColumn<int>("version");   // of the portal; 0: there is no portal
        QTest::addColumn<QString>("answer");
        QTest::addColumn<QString>("result");
        QTest::addColumn<QStringList>("portalCalls");
        QTest::addColumn<bool>("byQt");

        // The expected call holds the URL and the compositor's token "t1"; `closed` adds the Close
        // that follows an error reply.
        const QStringList none, open{encodedPage + " t1"}, closed = open + QStringList{"Close"};
        QTest::newRow("portal") << "t1" << 4 << "0"
                                << "accepted" << open << false;
        QTest::newRow("other path") << "t1" << 5 << "moved"
                                    << "accepted" << open << false;
        QTest::newRow("user cancels") << "t1" << 4 << "1"
                                      << "cancelled" << open << false;
        QTest::newRow("portal fails") << "t1" << 4 << "2"
                                      << "accepted" << open << true;
        QTest::newRow("unknown code") << "t1" << 4 << "7"
                                      << "deferred" << open << false;
        // AccessDenied means that the portal opened nothing, so Qt may try. With NoReply, in the
        // row below, the page may be open already, so a second try could open it twice and the
        // result is deferred.
        QTest::newRow("refused") << "t1" << 4 << "AccessDenied"
                                 << "accepted" << closed << true;
        QTest::newRow("uncertain") << "t1" << 4 << "NoReply"
                                   << "deferred" << closed << false;
        QTest::newRow("old portal") << "t1" << 3 << "0"
                                    << "accepted" << none << true;
        QTest::newRow("no portal") << "t1" << 0 << "0"
                                   << "accepted" << none << true;
        // Without a usable token the portal is not asked to open anything, even if it is there,
        // and Qt takes over.
        QTest::newRow("empty token") << "" << 4 << "0"
                                     << "accepted" << none << true;
        QTest::newRow("no tokens") << "none" << 4 << "0"
                                   << "accepted" << none << true;
    }

    void opensOnWayland()
    {
        QFETCH(QString, token);
        QFETCH(int, version);
        QFETCH(QString, answer);
        QFETCH(QStringList, portalCalls);
        QFETCH(bool, byQt);
        FakeCompositor compositor(token == "none" ? std::nullopt : std::optional(token.toUtf8()));
        std::optional<FakePortal> portal;
        if (version != 0)
            portal.emplace(m_busAddress, version, answer);

        // Declared last, the child is destroyed first, while its compositor and portal still
        // exist.
        Child opener;
        // The fake compositor offers wl_shell and no newer shell, so Qt has to be told to use it.
        start(opener, {},
              {"QT_QPA_PLATFORM=wayland", "QT_WAYLAND_SHELL_INTEGRATION=wl-shell",
               "QT_WAYLAND_DISABLE_WINDOWDECORATION=1",
               "WAYLAND_DISPLAY=" + compositor.socketName()});
        QCOMPARE(opener.nextLine(), "shown");
        // The focus event needs both the window and the keyboard, which the child creates in its
        // own time.
        QTRY_VERIFY_WITH_TIMEOUT(compositor.hasWindow(), patienceMs);
        compositor.focusWindow();
        // The key must wait for this line, or it could reach the child before its window counts as
        // focused.
        QCOMPARE(opener.nextLine(), "focused");
        compositor.pressKey();

        QTEST(opener.nextLine(), "result");
        QTRY_COMPARE_WITH_TIMEOUT(portal ? portal->calls() : QStringList(), portalCalls,
                                  patienceMs);
        QTRY_COMPARE_WITH_TIMEOUT(opened(), byQt ? encodedPage + "||" : "", patienceMs);
    }
};

QTEST_GUILESS_MAIN(DesktopLaunchTest)
#include "desktop_launch_test.moc"
