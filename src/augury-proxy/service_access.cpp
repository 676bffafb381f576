/*
 * Holds the small steps shared by requests to the service: comparing and reloading the stored
 * state, posting, and reading answers.
 */
#include "augury-proxy/service_access.h"

#include "account/strict_json.h"

namespace zxaugury {

using namespace zxaccount;

bool isSameContext(const AuguryState &one, const AuguryState &other)
{
    return one.generation == other.generation && one.installation == other.installation;
}

std::optional<AuguryState> reload(const Account &account, const AuguryState &augury)
{
    const Result<AuguryState> stored = loadAuguryState(account.client);
    // A state of another context counts as none, so a caller can't go on with the credential of a
    // later sign-in.
    if (!stored || !isSameContext(*stored, augury))
        return {};
    return *stored;
}

UpstreamResponse post(const mcp_stdio_http::UpstreamOptions &service, const std::string &body,
                      const ForwardOptions &options)
{
    const auto config = make_transport_config(service);
    // Unusable options become an ordinary failed response, so callers have one kind of error to
    // handle.
    if (!config)
        return UpstreamResponse::failure(config.error().toStdString(), "configuration_error");
    return forward_upstream(*config, body, options);
}

std::optional<QJsonObject> parseAnswer(const std::string &text)
{
    return parseJsonObject(QByteArray::fromStdString(text), mcp_stdio_http::max_answer_bytes);
}

bool isExecutionStatus(const QJsonObject &answer)
{
    // A missing level gives an undefined value, which equals no text, so other answers yield
    // false.
    return answer["error"]["data"]["category"] == "execution_status";
}

} // namespace zxaugury
