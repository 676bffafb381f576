/*
 * Starts xdg-open on X11 and tells the desktop about it. makeX11Context() records the input time,
 * window, screen and display name when it is called, and startXdgOpen() later turns that record
 * into a StartupNotification, whose id goes to the child process through its environment. Once the
 * child has started, the notification lives on under the application until its time limit or the
 * quit; if the start fails, it is deleted at once, which also completes it.
 */
#include "browser-launch/startup_notification.h"

#include "product.h"

#include <QCoreApplication>
#include <QProcess>
#include <QStandardPaths>
#include <QTimer>
#include <QWindow>
#include <QX11Info>

// Last, because the macros of X11 that come with it would spoil the headers of Qt.
#define SN_API_NOT_YET_FROZEN
#include <libsn/sn.h>

namespace zxbrowser {
namespace {

constexpr int longestStartupMs = 30000;

// Announces a starting browser to the desktop, until it is deleted or the editor quits.
class StartupNotification : public QObject
{
public:
    StartupNotification(SnDisplay *display, const X11Context &context)
        : QObject(qApp), m_launcher(sn_launcher_context_new(display, context.screen))
    {
        sn_launcher_context_set_name(m_launcher, product::editorName);
        sn_launcher_context_set_extra_property(m_launcher, "LAUNCHED_BY",
                                               QByteArray::number(context.windowId));
        sn_launcher_context_initiate(m_launcher, "zentrix-editor", "default-browser",
                                     context.userTime);
        connect(qApp, &QCoreApplication::aboutToQuit, this, &StartupNotification::complete);
        // The start of the detached opener is all that is known here, not when a browser window
        // comes, so a timer ends the announcement after 30 seconds.
        QTimer::singleShot(longestStartupMs, this, &QObject::deleteLater);
    }

    ~StartupNotification() override
    {
        if (qApp) // the application closes the display before it deletes its children
            complete();
    }

    QString id() const { return sn_launcher_context_get_startup_id(m_launcher); }

private:
    void complete()
    {
        // Both aboutToQuit and the destructor may come here; the exchange leaves null behind, so
        // the second call does nothing.
        if (SnLauncherContext *const launcher = std::exchange(m_launcher, nullptr)) {
            sn_launcher_context_complete(launcher);
            sn_launcher_context_unref(launcher);
        }
    }

    SnLauncherContext *m_launcher;
};

bool startDetachedOpener(const QUrl &url, const QString &startupId, const QByteArray &displayName)
{
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("DESKTOP_STARTUP_ID", startupId);
    if (!displayName.isEmpty())
        environment.insert("DISPLAY", QString::fromLocal8Bit(displayName));
    // A token inherited from the editor's own environment belongs to another launch and must not
    // reach the browser.
    environment.remove("XDG_ACTIVATION_TOKEN");

    QProcess opener;
    opener.setProgram(QStandardPaths::findExecutable("xdg-open"));
    opener.setArguments({url.toString(QUrl::FullyEncoded)});
    opener.setProcessEnvironment(environment);
    opener.setStandardOutputFile(QProcess::nullDevice());
    opener.setStandardErrorFile(QProcess::nullDevice());
    // findExecutable() gives an empty string when PATH has no xdg-open, and then no start is
    // tried.
    return !opener.program().isEmpty() && opener.startDetached();
}

} // namespace

Native makeX11Context(const QWindow &window)
{
    if (!QX11Info::isPlatformX11() || QX11Info::appUserTime() == 0)
        return nullptr;
    const auto context = std::make_shared<X11Context>();
    context->userTime = QX11Info::appUserTime();
    context->windowId = window.winId();
    context->screen = QX11Info::appScreen();
    context->displayName = qgetenv("DISPLAY");
    return context;
}

bool startXdgOpen(const QUrl &url, const X11Context &context)
{
    SnDisplay *const display = sn_display_new(QX11Info::display(), nullptr, nullptr);
    if (!display)
        return false;
    const auto notification = new StartupNotification(display, context);
    // The launcher context holds a reference of its own to the display, so this one can go.
    sn_display_unref(display);

    const bool started = startDetachedOpener(url, notification->id(), context.displayName);
    if (!started)
        delete notification;
    return started;
}

} // namespace zxbrowser
