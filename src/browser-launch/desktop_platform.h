#pragma once

#include "browser-launch/launch_platform.h"

namespace zxbrowser {

// On X11 xdg-open under a startup notification, on Wayland the portal with an activation token.
class DesktopPlatform : public Platform
{
public:
    Native createNativeContext(QWindow *window, PlatformKind kind) override;
    void prepareLaunch(QObject *owner, const Native &native, const Ready &ready) override;
    void launchNative(QObject *owner, const QUrl &url, const Native &native,
                      const QString &activationToken, const Callback &done) override;
    bool openDefault(const QUrl &url) override;
};

} // namespace zxbrowser
