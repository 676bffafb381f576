#pragma once

#include "browser-launch/launch_platform.h"

// The launch on X11. A startup notification tells the window manager that the browser comes at
// the user's wish, and it then lets the browser take the focus.
namespace zxbrowser {

struct X11Context : NativeContext {
    unsigned long userTime = 0; // of the last input
    quintptr windowId = 0;
    int screen = 0;
    QByteArray displayName;
};

Native makeX11Context(const QWindow &window); // null before the user's first input
bool startXdgOpen(const QUrl &url, const X11Context &context);

} // namespace zxbrowser
