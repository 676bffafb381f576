/*
 * Asks the Wayland compositor for an activation token that is backed by the user's latest input.
 * makeWaylandContext remembers the platform window, its input device and the connection;
 * prepareWayland later picks the window of that family that has the focus and hands it to a
 * TokenRequest. The request first learns which services the compositor offers, checks that nothing
 * has changed meanwhile, and only then asks for the token. Outcomes are reported through `ready`,
 * where an empty token counts as failure.
 */
#include "browser-launch/wayland_token.h"

#include <QGuiApplication>
#include <QTimer>
#include <QtWaylandClient/private/qwaylanddisplay_p.h>
#include <QtWaylandClient/private/qwaylandinputdevice_p.h>
#include <QtWaylandClient/private/qwaylandwindow_p.h>

#include <xdg_activation_client.h>
// The definitions of the protocol's interfaces.
#include <xdg_activation_code.h>

namespace zxbrowser {
namespace {

using QtWaylandClient::QWaylandInputDevice;
using QtWaylandClient::QWaylandWindow;

constexpr int focusRetryMs = 10;

// The window and the device can be deleted between making and using the context, hence the
// QPointers. `display` is a plain pointer, so it is used only after `window` was found alive.
struct WaylandContext : NativeContext {
    QPointer<QWaylandWindow> window;
    QPointer<QWaylandInputDevice> device;
    wl_display *display = nullptr;
};

// isAncestorOf follows transient parents too, so a dialog counts as family of the window it was
// opened for. A null on either side gives false.
bool isInFamily(const QWindow *head, const QWindow *window)
{
    return head && window && (head == window || head->isAncestorOf(window));
}

// The platform's side of a window whose display has seen the user's input; else null.
QWaylandWindow *windowWithInput(const QWindow &window)
{
    // The cast also gives null when the window has no platform window yet, or when Qt runs on
    // another platform.
    const auto wayland = dynamic_cast<QWaylandWindow *>(window.handle());
    const bool hasInput = wayland && wayland->display()->lastInputDevice() &&
                          wayland->display()->lastInputSerial() != 0;
    return hasInput ? wayland : nullptr;
}

QWindow *currentTarget(const QWaylandWindow &window)
{
    return focusTarget(window.window(), QGuiApplication::focusWindow(),
                       QGuiApplication::modalWindow());
}

// Looks for the compositor's activation service and asks it for a token. Qt dispatches the answers
// on the GUI thread. It deletes itself after `ready`.
class TokenRequest : public QObject
{
public:
    // The target must have passed windowWithInput, since its last input device is used without a
    // further test.
    TokenRequest(QObject *owner, const WaylandContext &context, QWaylandWindow &target,
                 const Ready &ready);
    ~TokenRequest() override;

private:
    static void onGlobal(void *self, wl_registry *, uint32_t name, const char *interface, uint32_t);
    static void onSynchronised(void *self, wl_callback *, uint32_t);
    static void onToken(void *self, xdg_activation_token_v1 *, const char *token);

    bool isStillValid() const;
    void askForToken();
    void finish(const QString &token);

    const WaylandContext m_context;
    const QPointer<QWaylandWindow> m_target;
    const QPointer<QWaylandInputDevice> m_device;
    // Surface, seat and serial are taken together at the start, as the token request has to name a
    // matching set. isStillValid compares the first two with the current ones before they are
    // sent.
    wl_surface *const m_surface;
    // Initialised from m_device, so it has to stay declared after it.
    wl_seat *const m_seat;
    const uint32_t m_serial;
    const Ready m_ready;

    wl_registry *m_registry = nullptr;
    wl_callback *m_synchronisation = nullptr;
    xdg_activation_v1 *m_activation = nullptr;
    xdg_activation_token_v1 *m_token = nullptr;
};

TokenRequest::TokenRequest(QObject *owner, const WaylandContext &context, QWaylandWindow &target,
                           const Ready &ready)
    : QObject(owner), m_context(context), m_target(&target),
      m_device(target.display()->lastInputDevice()), m_surface(target.wlSurface()),
      m_seat(m_device->wl_seat()), m_serial(target.display()->lastInputSerial()), m_ready(ready)
{
    if (!m_surface || !m_seat) {
        // `ready` is then called before the constructor returns. The object itself lives on until
        // the event loop runs, because finish only schedules the deletion.
        finish({});
        return;
    }
    // libwayland keeps the pointer to a listener instead of a copy, so the listeners are static.
    static constexpr wl_registry_listener globals{onGlobal, [](void *, wl_registry *, uint32_t) {}};
    m_registry = wl_display_get_registry(m_context.display);
    wl_registry_add_listener(m_registry, &globals, this);

    static constexpr wl_callback_listener afterGlobals{onSynchronised};
    // The compositor handles requests in order, so this callback comes after the globals that the
    // registry request makes it announce. When onSynchronised runs, m_activation is either bound
    // or the service does not exist.
    m_synchronisation = wl_display_sync(m_context.display);
    wl_callback_add_listener(m_synchronisation, &afterGlobals, this);
    wl_display_flush(m_context.display);
}

// Also runs when the owner dies in the middle of a request; `ready` is not called then. Destroying
// the proxies keeps late events from reaching a `self` that is gone.
TokenRequest::~TokenRequest()
{
    if (m_token)
        xdg_activation_token_v1_destroy(m_token);
    if (m_synchronisation)
        wl_callback_destroy(m_synchronisation);
    if (m_activation)
        xdg_activation_v1_destroy(m_activation);
    if (m_registry)
        wl_registry_destroy(m_registry);
}

void TokenRequest::onGlobal(void *self, wl_registry *registry, uint32_t name, const char *interface,
                            uint32_t)
{
    // A reference to the member, so that the assignment below stores the bound object and a second
    // announcement is ignored.
    xdg_activation_v1 *&activation = static_cast<TokenRequest *>(self)->m_activation;
    if (!activation && qstrcmp(interface, xdg_activation_v1_interface.name) == 0)
        activation = static_cast<xdg_activation_v1 *>(
            wl_registry_bind(registry, name, &xdg_activation_v1_interface, 1));
}

void TokenRequest::onSynchronised(void *self, wl_callback *, uint32_t)
{
    TokenRequest &request = *static_cast<TokenRequest *>(self);
    // Cleared as it is destroyed, or the destructor would destroy it a second time.
    wl_callback_destroy(std::exchange(request.m_synchronisation, nullptr));
    if (request.m_activation && request.isStillValid())
        request.askForToken();
    else
        request.finish({});
}

void TokenRequest::onToken(void *self, xdg_activation_token_v1 *, const char *token)
{
    static_cast<TokenRequest *>(self)->finish(QString::fromUtf8(token));
}

// Windows close, seats go and the focus moves while the compositor answers.
bool TokenRequest::isStillValid() const
{
    // Each pointer is tested before it is followed. A window can live on with another surface, so
    // the surface is compared as well as the window.
    return m_context.window && m_target && m_target->wlSurface() == m_surface && m_device &&
           m_device->wl_seat() == m_seat && currentTarget(*m_context.window) == m_target->window();
}

void TokenRequest::askForToken()
{
    static constexpr xdg_activation_token_v1_listener listener{onToken};
    m_token = xdg_activation_v1_get_activation_token(m_activation);
    xdg_activation_token_v1_add_listener(m_token, &listener, this);
    xdg_activation_token_v1_set_serial(m_token, m_serial, m_seat);
    xdg_activation_token_v1_set_surface(m_token, m_surface);
    // The serial and the surface must be set before the commit, which ends the description of the
    // token and makes the compositor answer.
    xdg_activation_token_v1_commit(m_token);
    wl_display_flush(m_context.display);
}

void TokenRequest::finish(const QString &token)
{
    // Deletion is put off because a listener call for this object can still be on the stack, and
    // because m_ready is a member that must outlive its own call.
    deleteLater();
    m_ready(!token.isEmpty(), token);
}

} // namespace

Native makeWaylandContext(const QWindow &window)
{
    QWaylandWindow *const wayland = windowWithInput(window);
    if (!wayland)
        return nullptr;
    const auto context = std::make_shared<WaylandContext>();
    context->window = wayland;
    context->device = wayland->display()->lastInputDevice();
    context->display = wayland->display()->wl_display();
    return context;
}

void prepareWayland(QObject *owner, const Native &native, const Ready &ready)
{
    // Null for a context of another platform, and for the null that makeWaylandContext gives
    // before any input.
    const auto context = std::dynamic_pointer_cast<WaylandContext>(native);
    if (!context || !context->window || !context->device)
        return ready(false, {});

    const QWindow *const focus = currentTarget(*context->window);
    // No target although a modal dialog of the family exists: the focus is still on its way to it.
    // The retry examines everything afresh, and the timer is dropped if `owner` is deleted.
    if (!focus && isInFamily(context->window->window(), QGuiApplication::modalWindow()))
        return QTimer::singleShot(focusRetryMs, owner,
                                  [=] { prepareWayland(owner, native, ready); });
    QWaylandWindow *const target = focus ? windowWithInput(*focus) : nullptr;
    // Serials and surfaces mean something only on the connection they came from.
    if (!target || target->display()->wl_display() != context->display)
        return ready(false, {});
    // `owner` holds the request as a child until finish schedules its deletion.
    new TokenRequest(owner, *context, *target, ready);
}

QWindow *focusTarget(const QWindow *window, QWindow *focus, const QWindow *modal)
{
    // With window W and its modal dialog D, focus on W is blocked and gives null, while focus on D
    // or on a child of D gives that window. A modal dialog of an unrelated window blocks nothing
    // here.
    const bool isBlocked = isInFamily(window, modal) && !isInFamily(modal, focus);
    return isInFamily(window, focus) && !isBlocked ? focus : nullptr;
}

} // namespace zxbrowser
