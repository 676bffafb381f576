/*
 * Plays the portal on a private bus with one scripted answer. handleMessage() hands each call over
 * to the object's own thread, where answer() sorts it and open() records the URL and token, fixes
 * the request's path and sends the outcome. respond() signals from that path, and a Close is
 * recorded only if it names it.
 */
#include "browser-launch/tests/fake_portal.h"

#include <QDBusArgument>
#include <QTimer>

constexpr char service[] = "org.freedesktop.portal.Desktop";
constexpr char root[] = "/org/freedesktop/portal/desktop";

FakePortal::FakePortal(const QString &busAddress, uint version, const QString &answer)
    : m_bus(QDBusConnection::connectToBus(busAddress, "portal")), m_version(version),
      m_answer(answer)
{
    // With SubPath, calls to the request objects below the root arrive here too, Close among them.
    if (!m_bus.registerVirtualObject(root, this, QDBusConnection::SubPath) ||
        !m_bus.registerService(service))
        qFatal("The portal has no bus");
}

FakePortal::~FakePortal()
{
    m_bus.unregisterService(service);
    m_bus.unregisterObject(root, QDBusConnection::UnregisterTree);
}

// Qt calls this on a thread of its own.
bool FakePortal::handleMessage(const QDBusMessage &call, const QDBusConnection &)
{
    // The call is copied into the lambda because it is answered later; true tells Qt that a reply
    // will come from here.
    QMetaObject::invokeMethod(this, [this, call] { answer(call); });
    return true;
}

void FakePortal::answer(const QDBusMessage &call)
{
    if (call.arguments() == QVariantList{"org.freedesktop.portal.OpenURI", "version"})
        m_bus.send(call.createReply(QVariant::fromValue(QDBusVariant(m_version))));
    else if (call.member() == "OpenURI" && call.signature() == "ssa{sv}")
        open(call);
    else if (call.member() == "Close" && call.path() == m_requestPath)
        m_calls << "Close";
    else
        m_bus.send(call.createErrorReply(QDBusError::UnknownMethod, {}));
}

void FakePortal::open(const QDBusMessage &call)
{
    const auto options = qdbus_cast<QVariantMap>(call.arguments()[2]);
    m_calls << call.arguments()[1].toString() + ' ' + options["activation_token"].toString();
    // The path is built from the caller's bus name: ":1.42" becomes "1_42", followed by the
    // client's handle token.
    m_requestPath = QString("%1/request/%2/%3")
                        .arg(root, call.service().mid(1).replace('.', '_'),
                             m_answer == "moved" ? "moved" : options["handle_token"].toString());
    if (m_answer == "moved") { // again and again, because the client has yet to subscribe
        const auto repeat = new QTimer(this);
        repeat->callOnTimeout(this, [this] { respond(0); });
        repeat->start(20);
    } else if (m_answer.front().isDigit()) {
        respond(m_answer.toUInt());
    } else {
        // The request's path is already set, so a Close that the client sends after this error is
        // still recorded.
        m_bus.send(call.createErrorReply("org.freedesktop.DBus.Error." + m_answer, {}));
        return;
    }
    m_bus.send(call.createReply(QVariant::fromValue(QDBusObjectPath(m_requestPath))));
}

void FakePortal::respond(uint code)
{
    m_bus.send(
        QDBusMessage::createSignal(m_requestPath, "org.freedesktop.portal.Request", "Response")
        << code << QVariantMap());
}
