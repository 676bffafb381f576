/*
 * Chooses the way to the desktop by the type of the native context: an X11Context leads to
 * xdg-open, another one to the portal. prepareLaunch() comes first and obtains the token that
 * launchNative() passes to the portal; on X11 the token stays empty.
 */
#include "browser-launch/desktop_platform.h"

#include "browser-launch/portal_request.h"
#include "browser-launch/startup_notification.h"
#include "browser-launch/url_handler.h"
#include "browser-launch/wayland_token.h"

namespace zxbrowser {

// An older portal, or none at all, which counts as version 0, makes prepareLaunch() answer false,
// and the launch then goes through openDefault().
constexpr uint firstPortalWithTokens = 4;

Native DesktopPlatform::createNativeContext(QWindow *window, PlatformKind kind)
{
    if (!window || kind == PlatformKind::Other)
        return nullptr;
    return kind == PlatformKind::X11 ? makeX11Context(*window) : makeWaylandContext(*window);
}

void DesktopPlatform::prepareLaunch(QObject *owner, const Native &native, const Ready &ready)
{
    // The answer comes before this function returns, so the caller must be ready for it when it
    // calls.
    if (std::dynamic_pointer_cast<X11Context>(native))
        return ready(true, {});
    askPortalVersion(owner, [=](uint version) {
        if (version >= firstPortalWithTokens)
            prepareWayland(owner, native, ready);
        else
            ready(false, {});
    });
}

void DesktopPlatform::launchNative(QObject *owner, const QUrl &url, const Native &native,
                                   const QString &activationToken, const Callback &done)
{
    if (const auto x11 = std::dynamic_pointer_cast<X11Context>(native))
        done(startXdgOpen(url, *x11) ? Result::Accepted : Result::Failed);
    else
        new PortalRequest(owner, url, activationToken, done);
}

bool DesktopPlatform::openDefault(const QUrl &url) { return openThroughQt(url); }

} // namespace zxbrowser
