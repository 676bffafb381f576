#pragma once

#include "browser-launch/launch_platform.h"

// On Wayland a program comes to the front only with an activation token, and the compositor gives
// one only for the window that has the user's focus.
namespace zxbrowser {

Native makeWaylandContext(const QWindow &window); // null before the user's first input

// Gets the token. While a modal dialog of the context's window is about to take the focus, it
// waits, for as long as `owner` lives.
void prepareWayland(QObject *owner, const Native &native, const Ready &ready);

// The window to ask a token for: `focus`, if it is `window` or one of its dialogs, and no other
// modal dialog of `window` blocks it. Each may be null.
QWindow *focusTarget(const QWindow *window, QWindow *focus, const QWindow *modal);

} // namespace zxbrowser
