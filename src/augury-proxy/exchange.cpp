/*
 * Carries one operation to the hosted service and brings back its answer. The state is loaded
 * under a lock, a different operation still pending is settled first, and the own one is stored as
 * pending before anything is sent. Then come up to three signed attempts, each with a nonce the
 * service has offered. The turning point is commit(), which post() calls when a response's head
 * arrives: it stores the admission and frees the lock, so the long answer is read without holding
 * up others. The callbacks leave their findings in members, which the loop reads once post() has
 * returned.
 */
#include "augury-proxy/client.h"

#include "account/account_guards.h"
#include "account/encoding.h"
#include "augury-proxy/chain.h"
#include "augury-proxy/error_replies.h"

#include <QDeadlineTimer>
#include <QScopeGuard>

namespace zxaugury {

using namespace zxaccount;
using mcp_stdio_http::Headers;

// Only a response that asks for a new nonce leads to another attempt; any other outcome ends the
// loop.
constexpr int maxAttempts = 3;
constexpr int admissionWindowMs = 15000; // for all attempts together, until the response's head
constexpr int longestAnswerMs = 300000;

// One sending of an operation. The operation is stored as pending before it leaves, and stays so
// until the service has admitted it: whatever happens in between, the next exchange finds it. For
// that time the admission lock keeps all other exchanges waiting, those of other programs too.
class Client::Exchange
{
public:
    Exchange(Client &client, Operation &operation, const ForwardOptions &options)
        : m_client(client), m_operation(operation), m_options(options),
          m_body(QByteArray::fromStdString(operation.body)),
          m_request(mcp_stdio_http::read_message(operation.body)),
          m_account(client.m_config, client.m_makeSecrets)
    {}

    UpstreamResponse run(const AuguryState &expected);

private:
    using Step = Result<void, UpstreamResponse>; // fails with the end of the exchange

    // The return type is deduced so that the same failure fits both a Step and the result of
    // sendSigned().
    static auto refuse(const Refusal &refusal) { return failed(makeFailure(refusal)); }

    Step lockAndLoad(const AuguryState &expected);
    UpstreamResponse recoverFirst(const OperationRecord &pending);
    Step storeAsPending();
    UpstreamResponse attemptAdmission();
    Step fetchNonce();
    Step saveNonce(const Refusal &ifUnsaved);
    // The service's response; fails like a step, with a response made here that ends the exchange.
    Result<UpstreamResponse, UpstreamResponse> sendSigned();
    bool commit(std::int64_t status, const Headers &headers);
    void repeatEarlyCancel();
    bool filterMessage(const std::string &text);
    bool asksForNewNonce(const UpstreamResponse &response) const;
    UpstreamResponse refused(UpstreamResponse response);

    bool keepNonce(const Headers &headers);
    // An expired window has 0 ms left; the lower bound of 1 keeps a timeout that is handed on from
    // being zero.
    int remainingMs() const { return std::max<int>(1, m_window.remainingTime()); }
    UpstreamResponse post(const std::string &body, const ForwardOptions &options) const;

    Client &m_client;
    Operation &m_operation;
    const ForwardOptions &m_options;
    const QByteArray m_body;
    const MessageFacts m_request;
    const Account m_account;

    // Taken in lockAndLoad() and given up in commit() or recoverFirst(); on any other way out it
    // goes with the exchange.
    HeldLock m_admissionLock;
    AuguryState m_augury;
    std::shared_ptr<Active> m_active;
    QDeadlineTimer m_window;
    QString m_offeredNonce; // by the latest response
    // Set in commit(), which can only answer post() with true or false; sendSigned() turns it into
    // the proper refusal.
    bool m_commitUnsaved = false;
    std::optional<std::string> m_executionStatus; // held back: a replacement may yet answer
};

UpstreamResponse Client::exchange(Operation &operation, const ForwardOptions &options,
                                  const AuguryState &expected)
{
    // Cleared first, because callers such as recoverFirst() read it afterwards to learn how this
    // exchange went.
    operation.admitted = false;
    return Exchange(*this, operation, options).run(expected);
}

UpstreamResponse Client::Exchange::run(const AuguryState &expected)
{
    purgeAugurySecrets(m_account.client);
    if (const Step loaded = lockAndLoad(expected); !loaded)
        return loaded.error();
    const OperationRecord pending = pendingOperation(m_augury);
    // A pending record with this operation's own id is no obstacle: it was sent earlier without
    // being admitted, and storeAsPending() takes its record up again.
    if (!pending.isEmpty() && pending.operation != m_operation.id)
        return recoverFirst(pending);
    if (const Step stored = storeAsPending(); !stored)
        return stored.error();

    // Has to follow storeAsPending(), which fills in m_operation.record.
    m_active =
        std::make_shared<Active>(m_augury, m_operation.record, m_request.cancels_by_closing());
    m_client.m_cancelControl.enter(m_options.cancellation, m_active);
    const QScopeGuard leave([this] { m_client.m_cancelControl.leave(m_options.cancellation); });
    return attemptAdmission();
}

Client::Exchange::Step Client::Exchange::lockAndLoad(const AuguryState &expected)
{
    // The lock comes before the load, so that no other exchange can change the state between
    // reading it and storing the pending operation.
    m_admissionLock = waitForLock(m_client.m_config, auguryLock, auguryLockPatience);
    if (!m_admissionLock)
        return refuse(refusal::busy);
    const Result<AuguryState> stored = loadAuguryState(m_account.client);
    if (!stored)
        return failed(makeSignInReply(m_client, m_request));
    // The wait for the lock may have been long. If the user signed out or in again meanwhile, the
    // request belongs to an earlier context and must not be sent under the new one.
    if (!isSameContext(*stored, expected))
        return refuse(refusal::staleRequest);
    if (secondsUntilExpiry(*stored) <= 0) // also where the service has taken the token back
        return refuse(refusal::expired);
    m_augury = *stored;
    return {};
}

// The message of the pending operation is gone with its sender; its record is enough to settle it.
UpstreamResponse Client::Exchange::recoverFirst(const OperationRecord &pending)
{
    // The nested exchange takes the same lock for itself, so this one has to let go first. Should
    // another program store a different pending operation in between, the nested exchange settles
    // that one before its own.
    m_admissionLock.reset();
    // It bears the id of the pending operation and so passes the check in run() that led here. The
    // body is a mere "{}".
    Operation recovery{"{}", pending.operation, pending.replacementFor, true};
    const UpstreamResponse response = m_client.exchange(recovery, {}, m_augury);
    // The operation now starts afresh and loads the new state itself. The old m_augury will do as
    // the expected state, since only its generation and installation are compared.
    if (recovery.admitted)
        return m_client.exchange(m_operation, m_options, m_augury);
    // The reply is made again from this operation's message, as the one at hand was made for the
    // body "{}", which has no id.
    if (response.category == refusal::signedOut.category)
        return makeErrorReply(m_request, {refusal::signedOut.category, response.message.c_str()});
    return response;
}

Client::Exchange::Step Client::Exchange::storeAsPending()
{
    // The record is looked for in order: pending, already admitted, brought along by the caller.
    // Only an id found nowhere gets a new one, so a repeated operation keeps the place in the
    // chain and the digest it first had.
    OperationRecord record = pendingOperation(m_augury);
    if (record.isEmpty()) {
        record = admittedOperation(m_augury, m_operation.id);
        if (record.isEmpty() && m_operation.record.operation == m_operation.id)
            record = m_operation.record;
        if (record.isEmpty())
            record = nextOperation(m_augury, m_operation.id, m_body, m_operation.replacementFor);
        m_augury.state["pending"] = record.toJson();
        // Saved before the first byte is sent. If this fails, the service has not heard of the
        // operation.
        if (!saveAuguryState(m_account.client, m_augury))
            return refuse(refusal::pendingUnsaved);
    }
    // An id stands for one body: sending it again with another text is refused. A recovery is
    // exempt, because its "{}" never has the digest of the original message, but what it replaces
    // must still agree.
    if ((!m_operation.isRecovery && record.digest != digestOf(m_body)) ||
        record.replacementFor != m_operation.replacementFor)
        return refuse(refusal::recoveryMismatch);
    m_operation.record = record;
    return {};
}

UpstreamResponse Client::Exchange::attemptAdmission()
{
    // The clock starts here, so waiting for the lock and recovering another operation cost
    // nothing. If the first attempt takes 6000 ms, the second has 9000 left for its response's
    // head.
    m_window.setRemainingTime(admissionWindowMs, Qt::PreciseTimer);
    for (int attempt = 0; attempt < maxAttempts && !m_window.hasExpired(); ++attempt) {
        if (m_options.is_cancelled())
            return makeFailure(refusal::cancelled);
        auto response = fetchNonce().and_then([this] { return sendSigned(); });
        if (!response)
            return response.error();
        // Set by commit() during the post. It is checked before anything else, since an admitted
        // operation must not be sent again, however its answer ended.
        if (m_operation.admitted) {
            // filterMessage() kept this status from on_message, so it reaches the caller with the
            // response instead.
            if (m_executionStatus)
                response->messages.push_back(*m_executionStatus);
            return *response;
        }
        if (!asksForNewNonce(*response))
            return refused(*response);
        // The offer may be empty here, where only the body asked for a nonce. Storing it then
        // clears the used one, and the next fetchNonce() requests another.
        if (const Step saved = saveNonce(refusal::nonceUnsaved); !saved)
            return saved.error();
    }
    return makeFailure(refusal::notAdmitted);
}

Client::Exchange::Step Client::Exchange::fetchNonce()
{
    // A stored nonce is tried without asking; if the service no longer takes it, its 401 leads to
    // the next attempt.
    if (isBase64Url32(m_augury.state.value("nonce").toString()))
        return {};
    // This request has no proof and names no operation. Only the nonce in the response's head
    // matters, whatever the status.
    const UpstreamResponse response = post(
        "{}", {.raw_response = true,
               .response_timeout_ms = remainingMs(),
               .stream_timeout_ms = shortRequestMs,
               .headers = {authorizationHeader(m_augury)},
               .on_response_headers = [this](auto, auto &headers) { return keepNonce(headers); }});
    if (!isBase64Url32(m_offeredNonce))
        return failed(refused(response));
    return saveNonce(refusal::challengeUnsaved);
}

bool Client::Exchange::keepNonce(const Headers &headers)
{
    // A missing or repeated header gives an empty text, which also wipes the offer of an earlier
    // response.
    m_offeredNonce = uniqueHeaderValue(headers, "DPoP-Nonce");
    return true;
}

Client::Exchange::Step Client::Exchange::saveNonce(const Refusal &ifUnsaved)
{
    m_augury.state["nonce"] = std::exchange(m_offeredNonce, {});
    if (!saveAuguryState(m_account.client, m_augury))
        return refuse(ifUnsaved);
    return {};
}

Result<UpstreamResponse, UpstreamResponse> Client::Exchange::sendSigned()
{
    const Purpose purpose = m_operation.isRecovery ? Purpose::Recovery : Purpose::Call;
    // Made anew for each attempt, as the proof covers the nonce and has its own id and time.
    const Result<QString> proof = makeAuguryDpopProof(
        m_account.client, m_augury,
        makeDpopClaims(m_client.m_config, m_augury, m_operation.record, m_body, purpose));
    if (!proof)
        return refuse(refusal::noSigner);

    // Two limits apply: the head must come within what is left of the admission window, while the
    // answer after it may take up to 300000 ms.
    UpstreamResponse response =
        post(m_operation.body,
             {.raw_response = m_operation.isRecovery,
              .response_timeout_ms = remainingMs(),
              .stream_timeout_ms = longestAnswerMs,
              .headers = makeAuguryHeaders(m_augury, m_operation.record, *proof, purpose),
              .on_response_headers = std::bind_front(&Exchange::commit, this),
              .on_message = std::bind_front(&Exchange::filterMessage, this),
              .cancellation = m_options.cancellation});
    if (m_commitUnsaved)
        return refuse(refusal::successorUnsaved);
    return response;
}

// Saves the admission that a response's head announces, before any of the answer is read.
bool Client::Exchange::commit(std::int64_t status, const Headers &headers)
{
    keepNonce(headers);
    // Other statuses pass, so that their body is read and attemptAdmission() can judge it.
    if (!mcp_stdio_http::is_success(status))
        return true;
    const std::optional<QString> successor = successorIn(headers, m_operation.record);
    // Read again rather than taken from m_augury, because a renewal works under another lock and
    // may have stored a new credential meanwhile.
    std::optional<AuguryState> stored = successor ? reload(m_account, m_augury) : std::nullopt;
    if (!stored || !admitOperation(*stored, m_operation.record, *successor))
        return false;
    // Memory follows the store: only after a successful save does the operation count as admitted
    // and the lock go. Freed earlier, it would let another exchange find the operation still
    // pending.
    m_commitUnsaved = !saveAuguryState(m_account.client, *stored);
    if (m_commitUnsaved)
        return false;

    m_augury = *stored;
    m_operation.admitted = true;
    m_admissionLock.reset();
    if (m_active->cancelRequested)
        repeatEarlyCancel();
    return true;
}

// The service had nothing to cancel before the admission.
void Client::Exchange::repeatEarlyCancel()
{
    // The id is already compact JSON and goes in without quotes of its own: 7 gives "requestId":7
    // and "a" gives "requestId":"a".
    const std::string notification =
        R"({"jsonrpc":"2.0","method":"notifications/cancelled","params":{"requestId":)" +
        m_request.id_json + "}}";
    m_client.cancel(notification, m_options.cancellation);
}

bool Client::Exchange::filterMessage(const std::string &text)
{
    const std::optional<QJsonObject> message = parseAnswer(text);
    // Checked for each message, so an answer stops reaching the caller once its context is no
    // longer current.
    if (!message || !isAuguryContextCurrent(m_client.m_config, m_augury))
        return false;
    if (!isExecutionStatus(*message))
        return m_options.on_message(text);
    m_executionStatus = text;
    return true;
}

bool Client::Exchange::asksForNewNonce(const UpstreamResponse &response) const
{
    // Either sign is enough: a well-formed nonce in the head, or the error code in the body. A
    // body that can't be parsed counts as one without the code.
    return response.http_status == 401 &&
           (isBase64Url32(m_offeredNonce) ||
            parseAnswer(response.body).value_or(QJsonObject()).value("error") == "use_dpop_nonce");
}

UpstreamResponse Client::Exchange::refused(UpstreamResponse response)
{
    // Both callers come here without an admission, so even a success has to become a failure
    // before it is mapped. The body is copied into the new value before the old one is
    // overwritten.
    if (response.ok) // a challenge without a nonce; the request would never be answered
        response = {.body = response.body,
                    .message = refusal::notAdmitted.message,
                    .category = refusal::notAdmitted.category};
    return mapUpstreamFailure(m_client, m_account, m_augury, m_request, std::move(response));
}

UpstreamResponse Client::Exchange::post(const std::string &body,
                                        const ForwardOptions &options) const
{
    mcp_stdio_http::UpstreamOptions service = makeAuguryUpstreamOptions(m_client.m_config);
    service.read_timeout_ms = longestAnswerMs;
    return zxaugury::post(service, body, options);
}

} // namespace zxaugury
