#pragma once

#include <QSocketNotifier>

#include <wayland-server.h>

#include <optional>

// As little of a Wayland compositor as one window with a keyboard needs. It gives `token` to a
// client that names that window and the last key press, and an empty one to any other. Without
// `token` it has no activation service.
class FakeCompositor
{
public:
    explicit FakeCompositor(const std::optional<QByteArray> &token);
    ~FakeCompositor();

    QString socketName() const { return m_socketName; }
    bool hasWindow() const { return m_window && m_keyboard; }
    void focusWindow();
    void pressKey();

private:
    template <const wl_interface &interface> void offer();
    wl_resource *makeObject(wl_client *client, const wl_interface &interface, uint32_t id);
    void onRequest(wl_resource *object, const wl_message &request, const wl_argument *arguments);

    wl_display *const m_display = wl_display_create();
    const QString m_socketName = wl_display_add_socket_auto(m_display);
    QSocketNotifier m_requests;
    const QByteArray m_token;
    wl_resource *m_window = nullptr;
    wl_resource *m_keyboard = nullptr;
    uint32_t m_keySerial = 0;
    bool m_namedSerial = false;
    bool m_namedWindow = false;
};
