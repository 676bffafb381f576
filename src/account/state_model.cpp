/*
 * Reduces account snapshots to a flat set of fields and tells listeners which of them changed.
 * applyState builds the new state, lets advanceTo reject it if its counters are behind, and
 * compares it field by field with the one it holds. It replaces the held state before it announces
 * anything, so slots that call the getters read the new values. A state without changes emits no
 * signal.
 */
#include "account/state_model.h"

#include "account/account_guards.h"
#include "account/account_log.h"

namespace zxaccount {

QJsonObject stateFromSnapshot(const QJsonObject &snapshot, const QString &error)
{
    const bool isSignedIn = snapshot["signedIn"].toBool();
    // signedOut needs an explicit false. With the member missing, as in an empty snapshot,
    // signedIn and signedOut are both false.
    QJsonObject state{
        {"signedOut",        snapshot["signedIn"] == false                             },
        {"error",            error                                                     },
        {"name",             isSignedIn ? accountName(snapshot["name"].toString()) : ""},
        {"installationName", isSignedIn ? snapshot["installationName"].toString() : "" },
        {"nameRevision",     isSignedIn ? snapshot["nameRevision"].toInt() : 0         },
    };
    for (const char *const flag : {"signedIn", "signInPending", "signingIn", "serverLogoutPending"})
        state[flag] = snapshot[flag].toBool();
    // The counters are strings; a missing one becomes an empty text, which advanceTo cannot read
    // as a number.
    for (const char *const counter : {"generation", "revision"})
        state[counter] = snapshot[counter].toString();
    return state;
}

StateModel::StateModel(QObject *parent) : QObject(parent), m_state(stateFromSnapshot({}, {}))
{
    setObjectName("zentrixAccountState");
}

void StateModel::applyState(const QJsonObject &snapshot, const QString &error)
{
    const QJsonObject state = stateFromSnapshot(snapshot, error);
    if (!advanceTo(state)) {
        logEvent(LogArea::publication, LogOutcome::rejected, LogReason::stale_context, {},
                 Repeats::Folded);
        return;
    }
    QStringList changed;
    // Both states come from stateFromSnapshot and have the same keys, so no removed field can be
    // overlooked.
    for (const QString &field : state.keys()) {
        if (state[field] != m_state.value(field))
            changed += field;
    }
    if (changed.isEmpty())
        return;
    m_state = state;
    logEvent(LogArea::publication, LogOutcome::changed, LogReason::none, {.count = changed.size()});
    announce(changed);
}

// False for a state that is older than the newest so far. A state without counters always passes.
bool StateModel::advanceTo(const QJsonObject &state)
{
    bool hasGeneration = false, hasRevision = false;
    // Pairs compare by generation first: (3, 0) is newer than (2, 9).
    const std::pair age(state["generation"].toString().toLongLong(&hasGeneration),
                        state["revision"].toString().toLongLong(&hasRevision));
    if (!hasGeneration || !hasRevision || age.first < 0 || age.second < 0)
        return true;
    // An equal age passes, so the same snapshot with another error text is still shown. An older
    // one leaves m_newest as it was and differs from it.
    m_newest = std::max(m_newest, age);
    return m_newest == age;
}

void StateModel::announce(const QStringList &fields)
{
    // Both counters share one signal, sent once even if both have changed.
    if (fields.contains("generation") || fields.contains("revision"))
        emit contextChanged();
    if (fields.contains("signedIn"))
        emit signedInChanged(signedIn());
    if (fields.contains("signedOut"))
        emit signedOutChanged(signedOut());
    if (fields.contains("name"))
        emit displayNameChanged(displayName());
    if (fields.contains("installationName"))
        emit installationNameChanged(installationName());
    if (fields.contains("error"))
        emit errorChanged(error());
    if (fields.contains("signInPending"))
        emit signInPendingChanged(signInPending());
    if (fields.contains("signingIn"))
        emit signingInChanged(signingIn());
    if (fields.contains("serverLogoutPending"))
        emit serverLogoutPendingChanged(serverLogoutPending());
    // The only signal that reports a change of nameRevision.
    emit stateChanged(fields);
}

} // namespace zxaccount
