#pragma once

#include <QJsonObject>
#include <QObject>

namespace zxaccount {

// What StateModel shows of a snapshot (Client::snapshotState), or of why there is none.
QJsonObject stateFromSnapshot(const QJsonObject &snapshot, const QString &error);

// The account as the windows show it, on the GUI thread. Until the first snapshot the user is
// neither signed in nor signed out.
class StateModel : public QObject
{
    Q_OBJECT
    Q_PROPERTY(bool signedIn READ signedIn NOTIFY signedInChanged)
    Q_PROPERTY(bool signedOut READ signedOut NOTIFY signedOutChanged)
    Q_PROPERTY(QString displayName READ displayName NOTIFY displayNameChanged)
    Q_PROPERTY(QString installationName READ installationName NOTIFY installationNameChanged)
    Q_PROPERTY(QString error READ error NOTIFY errorChanged)
    Q_PROPERTY(bool signInPending READ signInPending NOTIFY signInPendingChanged)
    Q_PROPERTY(bool signingIn READ signingIn NOTIFY signingInChanged)
    Q_PROPERTY(bool serverLogoutPending READ serverLogoutPending NOTIFY serverLogoutPendingChanged)
    Q_PROPERTY(QString generation READ generation NOTIFY contextChanged)
    Q_PROPERTY(QString revision READ revision NOTIFY contextChanged)

public:
    explicit StateModel(QObject *parent = nullptr);

    // A snapshot that is older than the one shown is dropped.
    void applyState(const QJsonObject &snapshot, const QString &error);

    bool signedIn() const { return m_state["signedIn"].toBool(); }
    bool signedOut() const { return m_state["signedOut"].toBool(); }
    QString displayName() const { return m_state["name"].toString(); }
    QString installationName() const { return m_state["installationName"].toString(); }
    int nameRevision() const { return m_state["nameRevision"].toInt(); }
    QString error() const { return m_state["error"].toString(); }
    bool signInPending() const { return m_state["signInPending"].toBool(); }
    bool signingIn() const { return m_state["signingIn"].toBool(); }
    bool serverLogoutPending() const { return m_state["serverLogoutPending"].toBool(); }
    QString generation() const { return m_state["generation"].toString(); }
    QString revision() const { return m_state["revision"].toString(); }

signals:
    void signedInChanged(bool signedIn);
    void signedOutChanged(bool signedOut);
    void displayNameChanged(const QString &name);
    void installationNameChanged(const QString &name);
    void errorChanged(const QString &error);
    void signInPendingChanged(bool pending);
    void signingInChanged(bool pending);
    void serverLogoutPendingChanged(bool pending);
    void contextChanged();
    void stateChanged(const QStringList &fields); // last of all

private:
    bool advanceTo(const QJsonObject &state);
    void announce(const QStringList &fields);

    QJsonObject m_state;
    std::pair<qint64, qint64> m_newest{-1, -1}; // generation and revision
};

} // namespace zxaccount
