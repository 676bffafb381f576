/*
 * Turns refusals into what the AI client receives. makeErrorReply() writes the JSON-RPC answer
 * that the other replies build on, and mapUpstreamFailure() picks one by the error in the
 * service's response body, signing out where the installation is gone. The client's one-time
 * notice flag is shared between the sign-in and the revocation replies.
 */
#include "augury-proxy/error_replies.h"

#include "account/augury_tools.h"
#include "account/encoding.h"
#include "augury-proxy/client.h"

#include <QJsonArray>

namespace zxaugury {
namespace {

using namespace zxaccount;

constexpr int refusalCode = -32001;

QJsonObject toolError(const Refusal &refusal)
{
    const QJsonObject text{
        {"type", "text"         },
        {"text", refusal.message}
    };
    return {
        {"content", QJsonArray{text}},
        {"isError", true            }
    };
}

QJsonObject protocolError(const Refusal &refusal)
{
    const QJsonObject data{
        {"category", refusal.category}
    };
    return {
        {"code",    refusalCode    },
        {"message", refusal.message},
        {"data",    data           }
    };
}

UpstreamResponse makeNoticeReply(const MessageFacts &request)
{
    // Refusal holds bare pointers, and the UTF-8 bytes last only until the end of this statement.
    return makeErrorReply(request, {refusal::signedOut.category, auguryNoticeMessage().toUtf8()});
}

} // namespace

UpstreamResponse makeFailure(const Refusal &refusal)
{
    return UpstreamResponse::failure(refusal.message, refusal.category);
}

UpstreamResponse makeErrorReply(const MessageFacts &request, const Refusal &refusal)
{
    UpstreamResponse response = makeFailure(refusal);
    if (!request.has_id())
        return response;

    // The id goes in as text: Qt would round a long number.
    const std::string head = R"("id":)" + request.id_json + R"(,"jsonrpc":"2.0")";
    // For id 7 a tool call gets {"id":7,"jsonrpc":"2.0","result":...} with isError inside, and
    // other methods get {"error":...,"id":7,"jsonrpc":"2.0"}.
    const std::string reply =
        request.method == "tools/call"
            ? '{' + head + R"(,"result":)" + compactJson(toolError(refusal)).toStdString() + '}'
            : R"({"error":)" + compactJson(protocolError(refusal)).toStdString() + ',' + head + '}';
    // The refusal is now an ordinary answer to deliver, so the response counts as ok.
    response.ok = true;
    response.messages = {reply};
    return response;
}

// The id is tested first because offerNotice() is true just once: a notification, which gets no
// reply, must not use it up.
UpstreamResponse makeSignInReply(Client &client, const MessageFacts &request)
{
    // The notice stays stored: the editor has yet to show it.
    if (request.has_id() && client.offerNotice() &&
        !takeAuguryNotice(client.config(), false).isEmpty())
        return makeNoticeReply(request);
    return makeErrorReply(request, refusal::signInNeeded);
}

UpstreamResponse mapUpstreamFailure(Client &client, const Account &account,
                                    const AuguryState &augury, const MessageFacts &request,
                                    UpstreamResponse response)
{
    // A body that can't be parsed becomes an empty object, and the response goes back unchanged.
    const QJsonObject body = parseAnswer(response.body).value_or(QJsonObject());
    if (body["error"] == "recovery_expired")
        return makeFailure(refusal::recoveryExpired);
    if (body["error"] != "installation_revoked" && body["error"] != "installation_unavailable")
        return response;

    const bool isSyncError = body["reason"] == "mcp_sync_error";
    // The reply below tells the notice itself, so this marks it as offered and makeSignInReply()
    // won't tell it again.
    if (isSyncError && request.has_id())
        client.offerNotice();
    if (!invalidateAuguryInstallation(account.client, augury, isSyncError))
        return makeFailure(refusal::staleResponse);
    return isSyncError ? makeNoticeReply(request) : makeErrorReply(request, refusal::signedOut);
}

} // namespace zxaugury
