#pragma once

#include "browser-launch/browser_launcher.h"

#include <QDBusConnection>
#include <QVariantMap>

class QDBusPendingCallWatcher;

namespace zxbrowser {

// The version of the desktop portal's OpenURI interface; 0 where there is none.
void askPortalVersion(QObject *owner, const std::function<void(uint version)> &answer);

// Has the desktop portal open a page. It deletes itself after `done`. Deleted before the portal
// has responded, it takes the request back.
class PortalRequest : public QObject
{
    Q_OBJECT

public:
    PortalRequest(QObject *owner, const QUrl &url, const QString &activationToken, Callback done);
    ~PortalRequest() override;

private slots:
    void response(uint code, const QVariantMap &results);

private:
    bool subscribe(const QString &path);
    void unsubscribe();
    void onReply(QDBusPendingCallWatcher *call);
    void finish(Result result);

    Callback m_done;
    QDBusConnection m_bus = QDBusConnection::sessionBus();
    QString m_path; // of the request on the bus
    bool m_responded = false;
};

} // namespace zxbrowser
