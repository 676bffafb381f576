/*
 * Serves a Wayland client from the test's own event loop: a socket notifier runs libwayland
 * whenever the client has sent something. The objects that the client binds or creates come from
 * makeObject() and share one dispatcher, so their requests all end in onRequest(), which picks out
 * a few by name and ignores the rest. It notes the window and keyboard there, and focusWindow()
 * and pressKey() rely on them, so hasWindow() must be true first.
 */
#include "browser-launch/tests/fake_compositor.h"

#include <xdg_activation_server.h>
// The definitions of the protocol's interfaces.
#include <xdg_activation_code.h>

FakeCompositor::FakeCompositor(const std::optional<QByteArray> &token)
    : m_requests(wl_event_loop_get_fd(wl_display_get_event_loop(m_display)), QSocketNotifier::Read),
      m_token(token.value_or(""))
{
    wl_display_init_shm(m_display);
    offer<wl_compositor_interface>();
    offer<wl_output_interface>();
    offer<wl_seat_interface>();
    offer<wl_shell_interface>();
    if (token)
        offer<xdg_activation_v1_interface>();
    QObject::connect(&m_requests, &QSocketNotifier::activated, [this] {
        wl_event_loop_dispatch(wl_display_get_event_loop(m_display), 0);
        // Events are only buffered until a flush, and the client would wait for them.
        wl_display_flush_clients(m_display);
    });
}

FakeCompositor::~FakeCompositor()
{
    // The notifier watches a descriptor that the display closes, so it has to stop first. The
    // clients go before the display, as libwayland demands.
    m_requests.setEnabled(false);
    wl_display_destroy_clients(m_display);
    wl_display_destroy(m_display);
}

void FakeCompositor::focusWindow()
{
    wl_array heldKeys{};
    wl_keyboard_send_enter(m_keyboard, wl_display_next_serial(m_display), m_window, &heldKeys);
    wl_display_flush_clients(m_display);
}

void FakeCompositor::pressKey()
{
    constexpr uint32_t shiftKey = 42; // does not repeat
    // The serial is kept so that a later token request can be checked against this key press.
    m_keySerial = wl_display_next_serial(m_display);
    wl_keyboard_send_key(m_keyboard, m_keySerial, 0, shiftKey, WL_KEYBOARD_KEY_STATE_PRESSED);
    wl_display_flush_clients(m_display);
}

template <const wl_interface &interface> void FakeCompositor::offer()
{
    wl_global_create(m_display, &interface, 1, this,
                     [](wl_client *client, void *self, uint32_t, uint32_t id) {
                         static_cast<FakeCompositor *>(self)->makeObject(client, interface, id);
                     });
}

wl_resource *FakeCompositor::makeObject(wl_client *client, const wl_interface &interface,
                                        uint32_t id)
{
    const auto dispatch = [](const void *, void *target, uint32_t, const wl_message *request,
                             wl_argument *arguments) {
        const auto object = static_cast<wl_resource *>(target);
        static_cast<FakeCompositor *>(wl_resource_get_user_data(object))
            ->onRequest(object, *request, arguments);
        return 0;
    };
    wl_resource *const object = wl_resource_create(client, &interface, 1, id);
    wl_resource_set_dispatcher(object, dispatch, nullptr, this, nullptr);
    // A client asks for the keyboard only after it has heard that the seat has one.
    if (&interface == &wl_seat_interface)
        wl_seat_send_capabilities(object, WL_SEAT_CAPABILITY_KEYBOARD);
    if (&interface == &wl_output_interface)
        wl_output_send_mode(object, WL_OUTPUT_MODE_CURRENT, 640, 480, 60000);
    return object;
}

void FakeCompositor::onRequest(wl_resource *object, const wl_message &request,
                               const wl_argument *arguments)
{
    // An 'n' at the front of the signature means that the request creates an object. For
    // wl_shell.get_shell_surface, "no", argument 0 is the new id and argument 1 the surface, which
    // becomes m_window below.
    wl_resource *const made =
        request.signature[0] == 'n'
            ? makeObject(wl_resource_get_client(object), *request.types[0], arguments[0].n)
            : nullptr;
    const auto named = [&](int index) {
        // On the server's side the object in an argument is the start of its wl_resource, so the
        // cast is valid.
        return reinterpret_cast<wl_resource *>(arguments[index].o);
    };
    const QByteArray name = wl_resource_get_class(object) + QByteArray(".") + request.name;

    if (name == "wl_seat.get_keyboard")
        m_keyboard = made;
    else if (name == "wl_shell.get_shell_surface")
        m_window = named(1);
    else if (name == "xdg_activation_token_v1.set_serial")
        m_namedSerial = arguments[0].u == m_keySerial;
    else if (name == "xdg_activation_token_v1.set_surface")
        m_namedWindow = named(0) == m_window;
    else if (name == "xdg_activation_token_v1.commit")
        xdg_activation_token_v1_send_done(object, m_namedSerial && m_namedWindow ? m_token : "");
}
