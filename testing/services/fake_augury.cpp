#include "testing/services/fake_augury.h"

#include "testing/services/jose.h"

#include <QDateTime>
#include <QJsonArray>
#include <QJsonDocument>

namespace {

QString hashOf(const std::string &text) { return jose::hashOf(QByteArray::fromStdString(text)); }

std::string freshToken() { return jose::randomId().toStdString(); }

QJsonObject parse(const QByteArray &text) { return QJsonDocument::fromJson(text).object(); }

// The claims of a proof that the key with the thumbprint has signed; else nothing.
QJsonObject verifiedClaims(const QString &proof, const QString &keyThumbprint)
{
    const QJsonObject header = jose::headerOf(proof), key = header["jwk"].toObject();
    const bool isValid = header["typ"] == "dpop+jwt" && jose::thumbprintOf(key) == keyThumbprint &&
                         jose::isSignedBy(proof, key);
    return isValid ? jose::claimsOf(proof) : QJsonObject();
}

QJsonObject textResult(const QString &text)
{
    const QJsonObject content{
        {"type", "text"},
        {"text", text  }
    };
    return {
        {"content", QJsonArray{content}}
    };
}

// The results that need no credential, by method or tool.
const QJsonObject openAnswers = parse(R"({
    "initialize": {"protocolVersion": "2025-11-25", "serverInfo": {"name": "augury", "version": "1"},
                   "capabilities": {"tools": {}, "resources": {}, "prompts": {}}},
    "notifications/initialized": {},
    "ping": {},
    "prompts/list": {"prompts": []},
    "resources/list": {"resources": []},
    "resources/templates/list": {"resourceTemplates": []},
    "tools/list": {"tools": [{"name": "zentrix_get_pipe", "inputSchema": {"type": "object"}}]},
    "zentrix_augury_access_help": {"content": [{"type": "text", "text": "Sign in."}]}
})");

const QJsonObject unknownOutcome = parse(R"({"code":-32002,"message":"Outcome unknown",
    "data":{"category":"execution_status","replacementAllowed":true}})");

std::string reply(const QJsonObject &call, const char *member, const QJsonObject &value)
{
    const QJsonObject message{
        {"jsonrpc", "2.0"     },
        {"id",      call["id"]},
        {member,    value     }
    };
    return QJsonDocument(message).toJson(QJsonDocument::Compact).toStdString();
}

std::string progressOf(const QJsonObject &call)
{
    const QJsonValue token = call["params"]["_meta"]["progressToken"];
    const QJsonObject params{
        {"progressToken", token.isUndefined() ? 0 : token},
        {"progress",      1                              }
    };
    const QJsonObject message{
        {"jsonrpc", "2.0"                   },
        {"method",  "notifications/progress"},
        {"params",  params                  }
    };
    return QJsonDocument(message).toJson(QJsonDocument::Compact).toStdString();
}

bool sendEvent(httplib::DataSink &sink, const std::string &data)
{
    const std::string event = "event: message\r\ndata: " + data + "\r\n\r\n";
    return sink.write(event.data(), event.size());
}

} // namespace

FakeAugury::FakeAugury(LoopbackServer::Security security, int port)
    : m_nonce(freshToken()), m_server(security)
{
    // Each waiting call holds a thread.
    m_server->new_task_queue = [] { return new httplib::ThreadPool(32); };
    m_server->Post(".*", std::bind_front(&FakeAugury::serve, this));
    m_server.start(port);
}

FakeAugury::~FakeAugury()
{
    const std::lock_guard lock(m_mutex);
    m_isClosing = true;
}

void FakeAugury::enrol(const QString &installation, const QString &keyThumbprint,
                       const QString &chainToken)
{
    const std::lock_guard lock(m_mutex);
    m_installation = installation;
    m_keyThumbprint = keyThumbprint;
    m_chain = chainToken.toStdString();
    m_operations.clear();
}

void FakeAugury::acceptOnly(const QString &token)
{
    const std::lock_guard lock(m_mutex);
    m_token = token.toStdString();
}

void FakeAugury::changeNonce()
{
    const std::lock_guard lock(m_mutex);
    m_nonce = freshToken();
}

void FakeAugury::forgetAnswers()
{
    const std::lock_guard lock(m_mutex);
    m_isForgetful = true;
}

void FakeAugury::onNext(Stage stage, const Hook &hook)
{
    const std::lock_guard lock(m_mutex);
    m_hooks[stage].push_back(hook);
}

FakeAugury::Hook FakeAugury::answering(int status, const std::string &body)
{
    return [=](httplib::Response &response) {
        response.status = status;
        response.body = body;
        return true;
    };
}

QStringList FakeAugury::takeLog()
{
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_log, {});
}

QStringList FakeAugury::executed() const
{
    const std::lock_guard lock(m_mutex);
    return m_executed;
}

void FakeAugury::serve(const httplib::Request &request, httplib::Response &response)
{
    if (!request.has_header("Authorization")) {
        answerUnsigned(request, response);
    } else if (!request.has_header("DPoP")) {
        if (!runHook(Challenged, response))
            answerChallenge(request, response);
    } else if (request.get_header_value("Zentrix-Control") == "cancel") {
        if (isAuthentic(request, response))
            cancel(request, response);
    } else if (!runHook(Received, response) && isAuthentic(request, response)) {
        const std::optional<Operation> operation = admit(request, response);
        if (operation && !runHook(Admitted, response))
            stream(request, *operation, response);
    }
}

bool FakeAugury::runHook(Stage stage, httplib::Response &response)
{
    std::unique_lock lock(m_mutex);
    if (m_hooks[stage].empty())
        return false;
    const Hook hook = m_hooks[stage].front();
    m_hooks[stage].pop_front();
    lock.unlock();
    return hook(response);
}

void FakeAugury::answerUnsigned(const httplib::Request &request, httplib::Response &response)
{
    const std::lock_guard lock(m_mutex);
    const QJsonObject call = parse(request.body.c_str());
    const QJsonValue name =
        call["method"] == "tools/call" ? call["params"]["name"] : call["method"];
    if (!openAnswers.contains(name.toString())) {
        refuse(response, 401, "credential_missing");
        return;
    }
    m_log << "unsigned";
    response.status = call.contains("id") ? 200 : 202;
    if (call.contains("id"))
        response.set_content(reply(call, "result", openAnswers[name.toString()].toObject()),
                             "application/json");
}

void FakeAugury::answerChallenge(const httplib::Request &request, httplib::Response &response)
{
    const std::lock_guard lock(m_mutex);
    if (request.get_header_value("Authorization") != "DPoP " + m_token) {
        refuse(response, 401, "invalid_token");
        return;
    }
    m_log << "challenge";
    response.status = 401;
    response.set_header("DPoP-Nonce", m_nonce);
}

bool FakeAugury::isAuthentic(const httplib::Request &request, httplib::Response &response)
{
    const std::lock_guard lock(m_mutex);
    if (request.get_header_value("Authorization") != "DPoP " + m_token)
        return refuse(response, 401, "invalid_token");

    QJsonObject claims = verifiedClaims(request.get_header_value("DPoP").c_str(), m_keyThumbprint);
    const QString proofId = claims.take("jti").toString();
    const double age = QDateTime::currentSecsSinceEpoch() - claims.take("iat").toDouble();
    const QString nonce = claims.take("nonce").toString();
    if (claims != expectedClaims(request) || std::abs(age) > 300 || m_usedProofs.contains(proofId))
        return refuse(response, 400, "invalid_dpop_proof");
    m_usedProofs << proofId;
    if (nonce == m_nonce.c_str())
        return true;
    response.set_header("DPoP-Nonce", m_nonce);
    return refuse(response, 401, "use_dpop_nonce");
}

// A proof vouches for every header that has a meaning.
QJsonObject FakeAugury::expectedClaims(const httplib::Request &request) const
{
    QJsonObject claims{
        {"htm",             "POST"                                                    },
        {"htu",             QString(m_server.origin() + request.path.c_str())         },
        {"ath",             hashOf(m_token)                                           },
        {"installation_id", m_installation                                            },
        {"chain_hash",      hashOf(request.get_header_value("Zentrix-Chain-Token"))   },
        {"body_hash",       hashOf(request.body)                                      },
        {"recovery",        request.get_header_value("Zentrix-Recovery") == "metadata"},
    };
    for (const auto &[claim, header] : {
             std::pair{"operation_id",       "Zentrix-Operation-Id"   },
             {"original_body_hash", "Zentrix-Request-Digest" },
             {"replacement_for",    "Zentrix-Replacement-For"},
             {"control",            "Zentrix-Control"        }
    })
        if (request.has_header(header))
            claims[claim] = request.get_header_value(header).c_str();
    return claims;
}

void FakeAugury::cancel(const httplib::Request &request, httplib::Response &response)
{
    const std::lock_guard lock(m_mutex);
    const auto known = m_operations.find(request.get_header_value("Zentrix-Operation-Id"));
    if (known == m_operations.end() ||
        known->second.predecessor != request.get_header_value("Zentrix-Chain-Token") ||
        known->second.digest != request.get_header_value("Zentrix-Request-Digest") ||
        parse(request.body.c_str()).value("method") != "notifications/cancelled") {
        refuse(response, 404, "unknown_operation");
        return;
    }
    m_log << "cancel";
    known->second.isCancelled = true;
    m_changed.notify_all();
    response.status = 202;
}

std::optional<FakeAugury::Operation> FakeAugury::admit(const httplib::Request &request,
                                                       httplib::Response &response)
{
    const std::lock_guard lock(m_mutex);
    const auto header = [&](const char *name) { return request.get_header_value(name); };
    const std::string id = header("Zentrix-Operation-Id"), token = header("Zentrix-Chain-Token");
    const bool isRecovery = request.has_header("Zentrix-Recovery");
    const bool isReplacement = request.has_header("Zentrix-Replacement-For");
    const std::string digest =
        isRecovery ? header("Zentrix-Request-Digest") : hashOf(request.body).toStdString();
    const bool isNew = !m_operations.contains(id);
    if ((isNew ? token != m_chain
               : token != m_operations[id].predecessor || digest != m_operations[id].digest) ||
        (isReplacement && !m_operations.contains(header("Zentrix-Replacement-For")))) {
        refuse(response, 409, "chain_broken");
        return {};
    }

    m_log << (isRecovery ? "recovery" : !isNew ? "replay" : isReplacement ? "replacement" : "call");
    Operation &operation = m_operations[id];
    if (isNew) {
        m_chain = freshToken();
        operation = {token, digest, m_chain, int(m_operations.size()), {}};
    }
    if (isNew && !isRecovery) {
        m_executed << parse(request.body.c_str()).value("params")["arguments"]["text"].toString();
        operation.result = textResult(m_executed.last());
    } else if (m_isForgetful) {
        operation.result.reset();
    }
    response.set_header("Zentrix-Chain-Next", operation.successor);
    response.set_header("Zentrix-Chain-Position", std::to_string(operation.position));
    response.set_header("Zentrix-Operation-Id", id);
    return operation;
}

void FakeAugury::stream(const httplib::Request &request, const Operation &operation,
                        httplib::Response &response)
{
    const QJsonObject call = parse(request.body.c_str());
    if (!call.contains("id")) { // a notification or a recovery
        response.status = 202;
        return;
    }
    const std::string id = request.get_header_value("Zentrix-Operation-Id");
    const std::string answer = operation.result ? reply(call, "result", *operation.result)
                                                : reply(call, "error", unknownOutcome);
    response.set_chunked_content_provider(
        "text/event-stream", [=, this](std::size_t, httplib::DataSink &sink) {
            httplib::Response unused;
            if (!sendEvent(sink, progressOf(call)) || runHook(Streaming, unused) ||
                (call["params"]["name"] == "wait" && !waitForCancel(id, sink)))
                return false;
            sendEvent(sink, answer);
            sink.done();
            return true;
        });
}

// False where the client hangs up instead.
bool FakeAugury::waitForCancel(const std::string &id, httplib::DataSink &sink)
{
    std::unique_lock lock(m_mutex);
    while (!m_operations[id].isCancelled) {
        if (m_isClosing || !sink.write(":\n", 2)) {
            m_log << "hangup";
            return false;
        }
        m_changed.wait_for(lock, std::chrono::milliseconds(20));
    }
    return true;
}

// Under the mutex. Always false.
bool FakeAugury::refuse(httplib::Response &response, int status, const std::string &error)
{
    m_log << error.c_str();
    response.status = status;
    response.set_content(R"({"error":")" + error + "\"}", "application/json");
    return false;
}
