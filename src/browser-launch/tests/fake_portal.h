#pragma once

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>

// The desktop portal's OpenURI service, on the bus at an address.
class FakePortal : public QDBusVirtualObject
{
public:
    // `answer` is a response code, sent before the reply; "moved", for success under a path of the
    // portal's choice; or the last word of a D-Bus error.
    FakePortal(const QString &busAddress, uint version, const QString &answer);
    ~FakePortal() override;

    QStringList calls() const { return m_calls; } // "URL TOKEN" for an opening, and "Close"

private:
    QString introspect(const QString &) const override { return {}; }
    bool handleMessage(const QDBusMessage &call, const QDBusConnection &) override;
    void answer(const QDBusMessage &call);
    void open(const QDBusMessage &call);
    void respond(uint code);

    QDBusConnection m_bus;
    const uint m_version;
    const QString m_answer;
    QString m_requestPath;
    QStringList m_calls;
};
