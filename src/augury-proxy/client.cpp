/*
 * Decides how a client's message travels. Discovery and the access help tool are posted unsigned
 * with short time limits; the rest needs a stored credential and becomes an operation with an id
 * of its own. That operation may be exchanged again after a renewal or a broken answer, and at the
 * end a replacement may be sent for it.
 */
#include "augury-proxy/client.h"

#include "account/augury_tools.h"
#include "account/encoding.h"
#include "account/strict_json.h"
#include "augury-proxy/error_replies.h"

namespace zxaugury {
namespace {

using namespace zxaccount;

// An AI client learns what the service offers, and how to get access, without a sign-in.
constexpr const char *discoveryMethods[] = {
    "initialize",   "ping",           "notifications/initialized", "tools/list",
    "prompts/list", "resources/list", "resources/templates/list",
};
constexpr char accessHelpTool[] = "zentrix_augury_access_help";

// A tool call is judged by its tool, other messages by their method. A message without a method
// matches nothing in the list and is signed.
bool goesUnsigned(const MessageFacts &request)
{
    if (request.method == "tools/call")
        return request.subject == accessHelpTool;
    return std::ranges::count(discoveryMethods, request.method.value_or("")) > 0;
}

// Only a lone message that is an execution status can allow a replacement; a missing flag counts
// as no.
bool allowsReplacement(const UpstreamResponse &response)
{
    if (response.messages.size() != 1)
        return false;
    const QJsonObject answer = parseAnswer(response.messages.front()).value_or(QJsonObject());
    return isExecutionStatus(answer) && answer["error"]["data"]["replacementAllowed"].toBool();
}

} // namespace

// m_cancelControl takes the member m_makeSecrets, because the parameter may have been empty and
// has been moved from by then. It relies on that member being declared earlier.
Client::Client(const Config &config, SecretStoreFactory makeSecrets, RenewalOverride renewal)
    : m_config(config), m_store(config),
      m_makeSecrets(makeSecrets ? std::move(makeSecrets) : createPlatformSecrets),
      m_renewal(std::move(renewal)), m_cancelControl(config, m_makeSecrets)
{
    std::ignore = m_store.open(); // each request opens the database again, and tells what fails
}

UpstreamResponse Client::forward(const std::string &line, const ForwardOptions &options)
{
    if (!parseJsonObject(QByteArray::fromStdString(line)))
        return makeFailure(refusal::invalidRequest);

    const MessageFacts request = mcp_stdio_http::read_message(line);
    if (goesUnsigned(request)) {
        ForwardOptions timed = options;
        timed.response_timeout_ms = timed.stream_timeout_ms = shortRequestMs;
        return post(makeAuguryUpstreamOptions(m_config), line, timed);
    }
    if (options.on_message)
        return forwardSigned(line, request, options);

    // exchangeWithRepeats() calls on_message without checking it, so a caller that has none gets a
    // collector here. What was collected is added to the response only if that is ok.
    std::vector<std::string> collected;
    ForwardOptions collecting = options;
    collecting.on_message = [&](const std::string &text) {
        collected.push_back(text);
        return true;
    };
    UpstreamResponse response = forwardSigned(line, request, collecting);
    if (response.ok)
        response.messages.insert(response.messages.end(), collected.begin(), collected.end());
    return response;
}

void Client::cancel(const std::string &notification, const SharedCancellation &request)
{
    m_cancelControl.cancel(notification, request);
}

// Fails with the answer to the request.
Result<AuguryState, UpstreamResponse> Client::loadCredential(const Account &account,
                                                             const MessageFacts &request)
{
    const AuguryAvailability availability = auguryAvailability(m_config);
    if (availability == AuguryAvailability::SetupLost)
        return failed(makeErrorReply(request, refusal::setupLost));

    // An empty error means that there is simply no state, which leads on to the setup or sign-in
    // reply. An error with text means that the state couldn't be read.
    Result<AuguryState> augury = loadAuguryState(account.client);
    if (!augury && !augury.error().isEmpty())
        return failed(makeErrorReply(request, refusal::noKeyring));
    if (!augury && availability == AuguryAvailability::Registered)
        return failed(makeErrorReply(request, refusal::setupPending));
    // The outcome is ignored: a token that is still there is tried anyway, and a 401 then forces a
    // renewal in exchangeWithRepeats().
    if (augury && secondsUntilExpiry(*augury) <= renewalLeadSeconds)
        renewCredential(*augury, false);
    if (!augury || augury->state.value("token").toString().isEmpty())
        return failed(makeSignInReply(*this, request));
    return *augury;
}

UpstreamResponse Client::forwardSigned(const std::string &line, const MessageFacts &request,
                                       const ForwardOptions &options)
{
    const Account account(m_config, m_makeSecrets);
    auto augury = loadCredential(account, request);
    if (!augury)
        return augury.error();

    Operation operation{line, randomToken()};
    const UpstreamResponse response = exchangeWithRepeats(operation, options, *augury);
    // A replacement needs the service's permission, a tool call that may safely run twice, and a
    // state that can still be reloaded. Otherwise the first response stands.
    if (!allowsReplacement(response) || !isReplaySafeToolCall(QByteArray::fromStdString(line)) ||
        !reload(account, *augury))
        return response;
    // The new id is derived from the installation and the first id instead of being random, and
    // the record names the operation it replaces. It gets a single exchange, with no repeats.
    Operation replacement{line, auguryRecomputeKey(augury->installation, operation.id),
                          operation.id};
    return exchange(replacement, options, *augury);
}

// Sends again after a refused credential is renewed, and again after an answer that broke off. The
// operation's id stays, so the service does the work only once.
UpstreamResponse Client::exchangeWithRepeats(Operation &operation, const ForwardOptions &options,
                                             AuguryState &augury)
{
    // Set by a result or an error in any of the exchanges; progress and other notifications don't
    // count.
    bool isAnswered = false;
    ForwardOptions watched = options;
    watched.on_message = [&](const std::string &text) {
        const QJsonObject message = parseAnswer(text).value_or(QJsonObject());
        isAnswered |= message.contains("result") || message.contains("error");
        return options.on_message(text);
    };

    UpstreamResponse response = exchange(operation, watched, augury);
    // The renewal updates `augury`, so the second exchange goes out with the new credential.
    if (response.http_status == 401 && renewCredential(augury, true))
        response = exchange(operation, watched, augury);
    // Once an answer has gone through, a repeat could deliver a second one. The operation must
    // also have been admitted. At most three exchanges happen: say a 401, then a broken answer,
    // then this one.
    if (!response.ok && !isAnswered && operation.admitted && !options.is_cancelled())
        response = exchange(operation, watched, augury);
    return response;
}

} // namespace zxaugury
