#pragma once

#include "browser-launch/browser_launcher.h"

class QObject;

namespace zxbrowser {

using Native = std::shared_ptr<NativeContext>;
using Ready = std::function<void(bool proceed, const QString &activationToken)>;

// The ways by which a launch reaches the desktop. A callback is called once or never; what a call
// makes in order to wait is a child of `owner`.
class Platform
{
public:
    virtual ~Platform() = default;

    virtual Native createNativeContext(QWindow *window, PlatformKind kind) = 0; // may be null
    virtual void prepareLaunch(QObject *owner, const Native &native, const Ready &ready) = 0;
    virtual void launchNative(QObject *owner, const QUrl &url, const Native &native,
                              const QString &activationToken, const Callback &done) = 0;
    virtual bool openDefault(const QUrl &url) = 0;
};

// For tests. A null platform is the desktop, which is also returned; an empty name is Qt's.
Platform *setLaunchOverrides(Platform *platform, int probeTimeoutMs, int nativeTimeoutMs,
                             const QString &platformName);

} // namespace zxbrowser
