/*
 * Talks to the desktop portal over the session bus without blocking. askPortalVersion() reads one
 * property. A PortalRequest calls OpenURI, which answers in two steps: the reply names a request
 * object, and that object's Response signal brings the outcome. It therefore subscribes to the
 * signal first, then calls, and moves the subscription if the reply names another path. Errors and
 * responses end in finish(), which hands over the result and schedules the deletion.
 */
#include "browser-launch/portal_request.h"

#include <QDBusObjectPath>
#include <QDBusPendingReply>
#include <QUuid>

namespace zxbrowser {
namespace {

constexpr char service[] = "org.freedesktop.portal.Desktop";
constexpr char portalPath[] = "/org/freedesktop/portal/desktop";
constexpr char openUriInterface[] = "org.freedesktop.portal.OpenURI";
constexpr char requestInterface[] = "org.freedesktop.portal.Request";

constexpr int versionTimeoutMs = 1000;
constexpr int openTimeoutMs = 5000;

// The row is the code of the portal's response.
constexpr Result responses[] = {Result::Accepted, Result::Cancelled, Result::Failed};

// After these errors the page is certainly not open; after any other it may be.
constexpr QDBusError::ErrorType refusals[] = {
    QDBusError::ServiceUnknown, QDBusError::UnknownMethod, QDBusError::NotSupported,
    QDBusError::AccessDenied,   QDBusError::InvalidArgs,   QDBusError::UnknownInterface,
    QDBusError::UnknownObject,
};

// The watcher is a child of the owner, so an answer that comes after the owner's deletion reaches
// nobody.
QDBusPendingCallWatcher *callPortal(QObject *owner, const QString &interface, const QString &method,
                                    const QVariantList &arguments, int timeoutMs)
{
    QDBusMessage message = QDBusMessage::createMethodCall(service, portalPath, interface, method);
    message.setArguments(arguments);
    return new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(message, timeoutMs),
                                       owner);
}

} // namespace

void askPortalVersion(QObject *owner, const std::function<void(uint)> &answer)
{
    const auto call = callPortal(owner, "org.freedesktop.DBus.Properties", "Get",
                                 {openUriInterface, "version"}, versionTimeoutMs);
    QObject::connect(call, &QDBusPendingCallWatcher::finished, owner, [call, answer] {
        const QDBusPendingReply<QDBusVariant> reply = *call;
        call->deleteLater();
        // A value that is no number also becomes 0 and so counts as no portal.
        answer(reply.isError() ? 0 : reply.value().variant().toUInt());
    });
}

PortalRequest::PortalRequest(QObject *owner, const QUrl &url, const QString &activationToken,
                             Callback done)
    : QObject(owner), m_done(std::move(done))
{
    // The response may come before the reply that names the request, so its path is foretold.
    const QString handleToken = "zx" + QUuid::createUuid().toString(QUuid::Id128);
    // The portal builds the path from the caller's unique bus name, without the colon and with
    // underscores for dots, and from the token: ":1.42" and "zxab" give
    // "/org/freedesktop/portal/desktop/request/1_42/zxab".
    const QString sender = m_bus.baseService().remove(':').replace('.', '_');
    // Without the subscription the outcome could not be received. Nothing has been sent yet, so
    // the caller may open the page in another way. The callback then runs inside this constructor.
    if (!subscribe(QString("%1/request/%2/%3").arg(portalPath, sender, handleToken))) {
        finish(Result::Failed);
        return;
    }
    const QVariantMap options{
        {"handle_token",     handleToken    },
        {"activation_token", activationToken},
        {"ask",              false          },
    };
    const QString parentWindow = "";
    connect(callPortal(this, openUriInterface, "OpenURI",
                       {parentWindow, url.toString(QUrl::FullyEncoded), options}, openTimeoutMs),
            &QDBusPendingCallWatcher::finished, this, &PortalRequest::onReply);
}

PortalRequest::~PortalRequest()
{
    // Nobody is left to take a reply, so the message is sent without waiting for one.
    if (!m_responded)
        m_bus.call(QDBusMessage::createMethodCall(service, m_path, requestInterface, "Close"),
                   QDBus::NoBlock);
    unsubscribe();
}

bool PortalRequest::subscribe(const QString &path)
{
    // Kept for unsubscribe() and for the Close call, which must name the same path.
    m_path = path;
    // This connection goes by text: the slot's name and parameter types must match its
    // declaration, and a mismatch shows only at run time.
    return m_bus.connect(service, m_path, requestInterface, "Response", this,
                         SLOT(response(uint, QVariantMap)));
}

void PortalRequest::unsubscribe()
{
    m_bus.disconnect(service, m_path, requestInterface, "Response", this,
                     SLOT(response(uint, QVariantMap)));
}

// A successful reply is not the outcome yet, so it does not finish the request; the Response
// signal does.
void PortalRequest::onReply(QDBusPendingCallWatcher *call)
{
    const QDBusPendingReply<QDBusObjectPath> reply = *call;
    if (reply.isError()) {
        finish(std::ranges::count(refusals, reply.error().type()) ? Result::Failed
                                                                  : Result::Deferred);
    } else if (reply.value().path() != m_path) {
        // The portal has chosen a path of its own, so its signal would not arrive on the foretold
        // one.
        unsubscribe();
        subscribe(reply.value().path());
    }
}

void PortalRequest::response(uint code, const QVariantMap &)
{
    // Keeps the destructor from closing a request that has already ended.
    m_responded = true;
    // Code 1, for example, gives Cancelled, while a code of 3 or more is not in the table and
    // leaves the outcome open.
    finish(code < std::size(responses) ? responses[code] : Result::Deferred);
}

void PortalRequest::finish(Result result)
{
    // The object must outlive this call, which comes from its constructor or one of its slots, so
    // the deletion is only scheduled. Taking the callback out first makes a second finish()
    // silent.
    deleteLater();
    if (const Callback done = std::exchange(m_done, {}))
        done(result);
}

} // namespace zxbrowser
