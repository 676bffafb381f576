/*
 * Drives openUrl() and its relatives against a scripted platform, without a real browser. The
 * platform records its calls and keeps the callbacks it gets, so a test decides when, and whether,
 * the probe or the native launch answers. Each test then compares two lists: the calls, which show
 * the road taken, and the results, which show that the caller hears of each launch once. init()
 * puts a fresh script and long time limits in place before each test and each data row.
 */
#include "browser-launch/launch_platform.h"

#include "browser-launch/wayland_token.h"

#include <QDesktopServices>
#include <QDialog>
#include <QTest>
#include <QWindow>

using namespace zxbrowser;
using Results = std::vector<Result>;

namespace {

// So long a limit cannot run out within a test; a test that wants it to run out passes 1 instead.
constexpr int never = 600'000;
const QUrl page("https://vornik.example/");

// Notes what it is asked, and leaves the answers to the test.
struct ScriptedPlatform : Platform {
    Native createNativeContext(QWindow *, PlatformKind) override
    {
        return std::make_shared<NativeContext>();
    }

    void prepareLaunch(QObject *, const Native &, const Ready &ready) override
    {
        calls << "prepare";
        // The test calls this later, with whether the native road is open and the token for it,
        // and may do so after the time limit.
        prepared = ready;
    }

    void launchNative(QObject *, const QUrl &, const Native &, const QString &token,
                      const Callback &done) override
    {
        calls << "native " + token;
        launched = done;
    }

    bool openDefault(const QUrl &) override
    {
        calls << "default";
        return true;
    }

    QStringList calls;
    Ready prepared;
    Callback launched;
};

} // namespace

class BrowserLauncherTest : public QObject
{
    Q_OBJECT

    Callback report()
    {
        return [this](Result result) { m_results.push_back(result); };
    }

    void launchUntilProbing(const Context &context = {})
    {
        openUrl(page, context, report());
        // value(0) gives an empty string while the list is empty, so the polling never reads past
        // its end.
        QTRY_COMPARE(m_platform.calls.value(0), "prepare");
    }

    ScriptedPlatform m_platform;
    Results m_results;

private slots:
    void init()
    {
        m_platform = {};
        m_results = {};
        setLaunchOverrides(&m_platform, never, never, "wayland-egl");
    }

    void takesNativeRoadOnlyForWebPagesOnKnownDesktops_data()
    {
        // The row's name is at the same time the platform name under test, read back through
        // currentDataTag().
        QTest::addColumn<QString>("url");
        QTest::addColumn<QString>("firstCall");

        QTest::newRow("xcb") << "http://host"
                             << "prepare";
        QTest::newRow("xcb-glx") << "http://host"
                                 << "default";
        QTest::newRow("wayland") << "mailto:a@host"
                                 << "default";
    }

    void takesNativeRoadOnlyForWebPagesOnKnownDesktops()
    {
        QFETCH(QString, url);
        setLaunchOverrides(&m_platform, never, never, QTest::currentDataTag());
        openUrl(url);
        // openUrl() must return before it asks the platform anything; the first call comes from
        // the event loop.
        QVERIFY(m_platform.calls.isEmpty());
        QTRY_VERIFY(!m_platform.calls.isEmpty());
        QTEST(m_platform.calls.first(), "firstCall");
    }

    void fallsBackOnceWhenProbeIsSilent()
    {
        setLaunchOverrides(&m_platform, 1, never, "wayland");
        launchUntilProbing();
        QTRY_COMPARE(m_results, Results{Result::Accepted});
        // The probe's limit of 1 has run out and the default road was taken. This late yes must
        // not add a native launch, or the page would open twice.
        m_platform.prepared(true, "late");
        QCOMPARE(m_platform.calls, (QStringList{"prepare", "default"}));
    }

    void doesNotOpenTwiceWhenLaunchIsSilent()
    {
        setLaunchOverrides(&m_platform, never, 1, "wayland");
        launchUntilProbing();
        m_platform.prepared(true, "token");
        QTRY_VERIFY(!m_results.empty());
        // After a silent launch the browser may still come, so the result is Deferred. The late
        // failure must neither report again nor start the default road.
        m_platform.launched(Result::Failed);
        QCOMPARE(m_results, Results{Result::Deferred});
        QCOMPARE(m_platform.calls, (QStringList{"prepare", "native token"}));
    }

    void opensNothingForStaleContext()
    {
        auto window = std::make_unique<QWindow>();
        const Context context = Context::forWindow(window.get());
        launchUntilProbing(context);
        // The window goes while the probe is pending, so the answer that follows must end in
        // Cancelled instead of a launch.
        window.reset();
        m_platform.prepared(true, "token");

        const Context cancelled = Context::forWindow(nullptr);
        openUrl(page, cancelled, report());
        // This cancels before the event loop has run, so the platform is not even asked: the list
        // below still holds only the first launch's "prepare".
        cancelled.cancel();
        QTRY_COMPARE(m_results, (Results{Result::Cancelled, Result::Cancelled}));
        QCOMPARE(m_platform.calls, QStringList{"prepare"});
    }

    void waitsForDialog()
    {
        QDialog dialog;
        dialog.show();
        openUrlWhenShown(page, &dialog, Context::forWindow(nullptr), report());
        QTRY_COMPARE(m_platform.calls, QStringList{"prepare"});
        QVERIFY(dialog.isActiveWindow());
        m_platform.prepared(false, {});
        // This is checked without waiting: a probe that says no leads to the default road within
        // the same call.
        QCOMPARE(m_results, Results{Result::Accepted});
    }

    void givesUpOnDialogThatDoesNotCome()
    {
        // None of the three dialogs reaches the screen: one counts as shown but is kept off it,
        // one is hidden, and one is deleted while the launch waits for it.
        QDialog hidden, neverShown;
        neverShown.setAttribute(Qt::WA_DontShowOnScreen);
        neverShown.show();
        auto deleted = std::make_unique<QDialog>();
        for (QDialog *const dialog : {&neverShown, &hidden, deleted.get()})
            openUrlWhenShown(page, dialog, Context::forWindow(nullptr), report());
        deleted.reset();
        QTRY_COMPARE_WITH_TIMEOUT(
            m_results, (Results{Result::Cancelled, Result::Cancelled, Result::Failed}), 60000);
        QVERIFY(m_platform.calls.isEmpty());
    }

    void asksTokenOnlyForOwnUnblockedFocus()
    {
        // The windows form a chain, with question above dialog above window, while stranger
        // belongs to nobody. A blocking dialog leaves the focus usable for the question above it,
        // but a blocking question takes it from the dialog below.
        QWindow window, dialog, question, stranger;
        dialog.setTransientParent(&window);
        question.setTransientParent(&dialog);

        QCOMPARE(focusTarget(&window, &window, nullptr), &window);
        QCOMPARE(focusTarget(&window, &window, &stranger), &window);
        QCOMPARE(focusTarget(&window, &question, &dialog), &question);
        QCOMPARE(focusTarget(&window, &dialog, &question), nullptr);
        QCOMPARE(focusTarget(&window, &stranger, nullptr), nullptr);
        QCOMPARE(focusTarget(&window, nullptr, nullptr), nullptr);
    }

    void takesOverLinksUntilQuit()
    {
        // This has to be the last test: quitting unregisters the handler, and installUrlHandler()
        // does nothing when called again.
        installUrlHandler();
        QVERIFY(QDesktopServices::openUrl(page));
        QTRY_COMPARE(m_platform.calls, QStringList{"prepare"});

        openUrl(page, {}, report());
        // The timer fires inside exec(), while the launch above is still waiting for its probe, so
        // the quit has to cancel it.
        QTimer::singleShot(0, qApp, &QCoreApplication::quit);
        QCoreApplication::exec();
        QCOMPARE(m_results, Results{Result::Cancelled});
        QVERIFY(!QDesktopServices::openUrl(page)); // there is no browser off the screen
    }
};

QTEST_MAIN(BrowserLauncherTest)
#include "browser_launcher_test.moc"
