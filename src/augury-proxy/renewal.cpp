/*
 * Replaces a credential that is about to expire by asking the running editor over HTTP on this
 * computer. The editor's reply only says whether it worked; the new credential is then read from
 * the store. Renewals take turns under a lock of their own, and whoever had to wait first looks
 * whether the work has been done already.
 */
#include "augury-proxy/client.h"

#include "account/account_guards.h"
#include "account/encoding.h"
#include "core/http.h"
#include "mcp-common/discovery_record.h"

#include <QUrl>

#include <httplib.h>

// Only the editor can get a new credential. It is asked to, and stores it in the account database.
namespace zxaugury {
namespace {

using namespace zxaccount;
using namespace std::chrono_literals;

// Empty unless the address is plainly one of this computer.
QByteArray originOfEditor(const QUrl &address)
{
    if (address.scheme() != "http" || address.host() != "127.0.0.1" || address.port() < 1 ||
        !address.userInfo().isEmpty() || address.hasQuery() || address.hasFragment())
        return {};
    return "http://127.0.0.1:" + QByteArray::number(address.port());
}

bool askEditor(const AuguryState &augury, bool force)
{
    const std::optional<EditorDiscoveryRecord> record = EditorDiscoveryRecord::load();
    const QByteArray editor = record ? originOfEditor(record->baseUrl) : QByteArray();
    if (editor.isEmpty())
        return false;
    // The numbers go as text, because a JSON number may lose digits beyond 2^53.
    const QJsonObject expectations{
        {"credentialRevision", QString::number(credentialRevisionOf(augury))},
        {"force",              force                                        },
        {"generation",         QString::number(augury.generation)           },
        {"installation",       augury.installation                          },
    };
    httplib::Request request;
    request.method = "POST";
    request.path = "/api/v1/account/augury/renew";
    request.set_header(authTokenHeader, record->authToken.toStdString());
    request.set_header("Content-Type", "application/json");
    request.body = compactJson(expectations).toStdString();
    const httplib::Result reply =
        httpSend(editor, request, {1 << 20, 40s},
                 {.connectTimeout = 2s, .readTimeout = 30s, .writeTimeout = 2s});
    return reply && reply->status == 200;
}

} // namespace

bool Client::renewCredential(AuguryState &augury, bool force) const
{
    // Where a renewal function is set, it takes over the whole task, the lock included.
    if (m_renewal)
        return m_renewal(augury, force);
    const HeldLock turn = waitForLock(m_config, auguryRenewLock, auguryLockPatience);
    const Account account(m_config, m_makeSecrets);
    std::optional<AuguryState> stored = turn ? reload(account, augury) : std::nullopt;
    if (!stored)
        return false;

    const qint64 secondsLeft = secondsUntilExpiry(*stored);
    const bool isRenewed = credentialRevisionOf(*stored) != credentialRevisionOf(augury);
    // Another revision means that someone else has renewed it, which satisfies even a forced call
    // while any time is left. With the same revision, `force` always leads to the editor.
    const bool willDo =
        (isRenewed && secondsLeft > 0) || (!force && secondsLeft > renewalLeadSeconds);
    if (!willDo)
        stored = askEditor(augury, force) ? reload(account, augury) : std::nullopt;
    // On failure the caller's state stays as it was.
    if (stored)
        augury = *stored;
    return stored.has_value();
}

} // namespace zxaugury
