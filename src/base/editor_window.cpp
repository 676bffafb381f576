#include "base/editor_window.h"

#include "base/finish_editing.h"

#include <QApplication>
#include <QTimer>
#include <QX11Info>

#include <cstdlib>
#include <memory>

#include <xcb/xcb.h>

namespace {

bool pipeDragActive = false;
bool tooltipsShown = true;

// Qt misses the release that ends a drag under Wayland, and under X11 that of a click outside the
// window which closes a menu: the button would count as held until the next click.
bool isMouseHeld()
{
    if (!QGuiApplication::mouseButtons() || QGuiApplication::platformName().startsWith("wayland"))
        return false;
    if (!QX11Info::isPlatformX11())
        return true;
    xcb_connection_t *const server = QX11Info::connection();
    const auto request = xcb_query_pointer(server, QX11Info::appRootWindow());
    const std::unique_ptr<xcb_query_pointer_reply_t, decltype(&std::free)> pointer(
        xcb_query_pointer_reply(server, request, nullptr), &std::free);
    constexpr int buttons = XCB_BUTTON_MASK_1 | XCB_BUTTON_MASK_2 | XCB_BUTTON_MASK_3;
    return pointer && pointer->mask & buttons;
}

} // namespace

bool isPipeDragActive() { return pipeDragActive; }

void setPipeDragActive(bool active) { pipeDragActive = active; }

bool isUserOccupied()
{
    return QApplication::activeModalWidget() || QApplication::activePopupWidget() ||
           pipeDragActive || isMouseHeld() || isTyping();
}

void whenUserIsFree(QObject *context, const std::function<void()> &then)
{
    if (!isUserOccupied())
        return then();
    constexpr int delay = 200; // ms
    QTimer::singleShot(delay, context, [context, then] {
        const auto retry = [context, then] { whenUserIsFree(context, then); };
        if (isUserOccupied())
            retry();
        else // A dialog that has just closed has not handed over its edits yet.
            QTimer::singleShot(delay, context, retry);
    });
}

bool showTooltipsEnabled() { return tooltipsShown; }

void setShowTooltips(bool show) { tooltipsShown = show; }
