/*
 * Runs each launch as a Request that passes from Created through Probing, while the platform
 * prepares, and Dispatched, while the page is being opened, to Finished. Web pages whose context
 * has native data go the native way; the others, and those that the native way refuses, go through
 * openDefault(). Timers and platform callbacks lead into the same handlers, where goesOnFrom()
 * drops whatever comes too late for its stage. Copies of a Context share one Data, so a cancelled
 * context stops its launches at their next step.
 */
#include "browser-launch/browser_launcher.h"

#include "account/account_log.h"
#include "browser-launch/desktop_platform.h"

#include <QGuiApplication>
#include <QPointer>
#include <QTimer>
#include <QWindow>

namespace zxbrowser {
namespace {

using zxaccount::LogOutcome;
using zxaccount::LogReason;

DesktopPlatform desktop;

// Replaced as a whole by setLaunchOverrides(). A request keeps the platform that was set when it
// was made, but reads each time limit only when it starts that timer.
struct LaunchSettings {
    Platform *platform = &desktop;
    int probeTimeoutMs = 1000;  // until the native launch can begin
    int nativeTimeoutMs = 5000; // until the desktop confirms it
    QString platformName = {};
} settings;

PlatformKind platformKind()
{
    const QString name =
        settings.platformName.isEmpty() ? QGuiApplication::platformName() : settings.platformName;
    // The prefix also covers names such as "wayland-egl".
    if (name.startsWith("wayland"))
        return PlatformKind::Wayland;
    return name == "xcb" ? PlatformKind::X11 : PlatformKind::Other;
}

void logLaunch(Result result, LogReason road)
{
    constexpr auto area = zxaccount::LogArea::browser;
    switch (result) {
    case Result::Accepted:
        return logEvent(area, LogOutcome::accepted, road);
    case Result::Failed:
        return logEvent(area, LogOutcome::failed, LogReason::browser_unavailable);
    case Result::Deferred:
        return logEvent(area, LogOutcome::deferred, road);
    case Result::Cancelled:
        return logEvent(area, LogOutcome::skipped, LogReason::cancelled);
    }
}

// One launch: the native way if the desktop has one, else Qt's. It deletes itself when it has
// ended.
class Request : public QObject
{
public:
    Request(const QUrl &url, const Context &context, Callback done)
        : QObject(qApp), m_url(url), m_context(context), m_done(std::move(done))
    {
        connect(qApp, &QCoreApplication::aboutToQuit, this, &Request::onAboutToQuit);
        // Starting from the event loop lets openUrl() return before any callback can run.
        QTimer::singleShot(0, this, &Request::start);
    }

private:
    enum class Stage { Created, Probing, Dispatched, Finished };

    void start();
    void onPrepared(bool proceed, const QString &activationToken);
    void onNativeResult(Result result);
    void onAboutToQuit();
    bool goesOnFrom(Stage stage);
    void launchByDefault();
    void finish(Result result);

    // For the platform, which may call back when the request is gone.
    template <typename... Arguments> auto whileAlive(void (Request::*handler)(Arguments...))
    {
        return [request = QPointer(this), handler](Arguments... arguments) {
            if (request)
                (request->*handler)(arguments...);
        };
    }

    const QUrl m_url;
    const Context m_context;
    Callback m_done;
    Platform &m_platform = *settings.platform;
    Stage m_stage = Stage::Created;
    LogReason m_road = LogReason::default_launch;
};

void Request::start()
{
    if (!goesOnFrom(Stage::Created))
        return;
    const bool isWebPage = m_url.scheme() == "http" || m_url.scheme() == "https";
    if (m_context.kind() == PlatformKind::Other || !m_context.native() || !isWebPage)
        return launchByDefault();
    // The stage must change before the platform is called, because the answer may come during the
    // call, as it does on X11, and would be dropped as out of stage. The same holds for Dispatched
    // in onPrepared().
    m_stage = Stage::Probing;
    // Silence counts as a refusal. An answer that comes after it finds another stage and is
    // ignored.
    QTimer::singleShot(settings.probeTimeoutMs, this, [this] { onPrepared(false, {}); });
    m_platform.prepareLaunch(this, m_context.native(), whileAlive(&Request::onPrepared));
}

void Request::onPrepared(bool proceed, const QString &activationToken)
{
    if (!goesOnFrom(Stage::Probing))
        return;
    if (!proceed)
        return launchByDefault();
    m_stage = Stage::Dispatched;
    m_road =
        m_context.kind() == PlatformKind::X11 ? LogReason::x11_launch : LogReason::wayland_launch;
    // A silent desktop may have opened the page, so it is not opened again.
    QTimer::singleShot(settings.nativeTimeoutMs, this,
                       [this] { onNativeResult(Result::Deferred); });
    m_platform.launchNative(this, m_url, m_context.native(), activationToken,
                            whileAlive(&Request::onNativeResult));
}

void Request::onNativeResult(Result result)
{
    if (!goesOnFrom(Stage::Dispatched))
        return;
    // Only a failure leads to a second way. After Deferred the page could be opened twice, and
    // after Cancelled against the user's wish.
    if (result == Result::Failed)
        launchByDefault();
    else
        finish(result);
}

void Request::onAboutToQuit()
{
    // This also ends the other launches that share the context. The deleteLater() in finish() may
    // come too late, as the event loop is about to end, so the request is deleted at once. Its
    // children go with it, and a PortalRequest among them can still close its request on the bus.
    m_context.cancel();
    finish(Result::Cancelled);
    delete this; // while the desktop can still be told
}

// False for an event that comes too late. A stale context ends the request here.
bool Request::goesOnFrom(Stage stage)
{
    // finish() sets the stage to Finished, so the comparison below fails and the caller stops.
    if (m_stage == stage && m_context.isStale())
        finish(Result::Cancelled);
    return m_stage == stage;
}

void Request::launchByDefault()
{
    m_stage = Stage::Dispatched;
    m_road = LogReason::default_launch;
    finish(m_platform.openDefault(m_url) ? Result::Accepted : Result::Failed);
}

void Request::finish(Result result)
{
    // Several ends can meet, such as a result and the program's exit; the first one wins. The
    // stage changes before the callback runs, so nothing that the callback sets off can end the
    // request a second time.
    if (std::exchange(m_stage, Stage::Finished) == Stage::Finished)
        return;
    logLaunch(result, m_road);
    deleteLater();
    if (const Callback done = std::exchange(m_done, {}))
        done(result);
}

} // namespace

struct Context::Data {
    QPointer<QWindow> window;
    // Tells a deleted window from one that never was. The pointer is null in both cases, but only
    // a deleted window makes the context stale.
    bool hasWindow;
    bool cancelled;
    PlatformKind kind;
    Native native;
};

Context Context::forWindow(QWindow *window)
{
    // There may be no focused window either. The context is then valid but has no window to
    // outlive.
    QWindow *const tracked = window ? window : QGuiApplication::focusWindow();
    const PlatformKind kind = platformKind();
    Context context;
    context.m_data = std::make_shared<Data>(tracked, tracked != nullptr, false, kind,
                                            settings.platform->createNativeContext(tracked, kind));
    return context;
}

void Context::cancel() const
{
    if (m_data)
        m_data->cancelled = true;
}

bool Context::isStale() const
{
    return !m_data || m_data->cancelled || (m_data->hasWindow && !m_data->window);
}

PlatformKind Context::kind() const { return m_data ? m_data->kind : PlatformKind::Other; }

Native Context::native() const { return m_data ? m_data->native : nullptr; }

void openUrl(const QUrl &url, const Context &context, Callback done)
{
    // The request is a child of qApp and deletes itself, so the pointer is not kept. For an empty
    // context the focused window is looked up now, not when the request starts, since the focus
    // may have moved by then.
    new Request(url, context.isEmpty() ? Context::forWindow(nullptr) : context, std::move(done));
}

Platform *setLaunchOverrides(Platform *platform, int probeTimeoutMs, int nativeTimeoutMs,
                             const QString &platformName)
{
    settings = {platform ? platform : &desktop, probeTimeoutMs, nativeTimeoutMs, platformName};
    return &desktop;
}

} // namespace zxbrowser
