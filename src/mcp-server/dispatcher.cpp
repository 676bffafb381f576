#include "mcp-server/dispatcher.h"

#include "mcp-server/catalog.h"
#include "mcp-server/change_feed.h"
#include "mcp-server/json_rpc.h"
#include "mcp-server/resources.h"
#include "mcp-server/tools.h"

#include <QJsonArray>

namespace {

using Reply = Result<QJsonObject, RpcError>;

constexpr char earlierProtocol[] = "2025-06-18", laterProtocol[] = "2025-11-25";

Reply invalidParams(const QString &message, const QJsonValue &data = QJsonValue::Null)
{
    return failed(RpcError{RpcErrorCode::InvalidParams, message, data});
}

bool takesForms(const QString &protocolVersion, const QJsonValue &elicitation)
{
    // Only the later protocol has modes; there a client that names none means forms.
    const QJsonObject modes = elicitation.toObject();
    return elicitation.isObject() &&
           (protocolVersion == earlierProtocol || modes.isEmpty() || modes.contains("form"));
}

Reply initialize(const QJsonObject &params, SessionState &state)
{
    const QString version = params["protocolVersion"].toString();
    const QJsonArray supported{earlierProtocol, laterProtocol};
    if (!supported.contains(version)) {
        const QJsonObject versions{
            {"supported", supported},
            {"requested", version  }
        };
        return invalidParams("Unsupported protocol version", versions);
    }
    state.formElicitation = takesForms(version, params["capabilities"]["elicitation"]);
    state.stayOffline = false;
    state.nextRequestId = 1;
    return buildInitializeResult(version);
}

template <QJsonObject (*build)()> Reply fixedReply(const QJsonObject &, SessionState &)
{
    return build();
}

Reply ping(const QJsonObject &, SessionState &) { return QJsonObject(); }

Reply readResource(const QJsonObject &params, SessionState &)
{
    const QString uri = params["uri"].toString();
    if (const auto readable = checkReadable(uri); !readable)
        return invalidParams(readable.error());
    return readResourceResult(uri);
}

template <void (*change)(const QString &, SessionState &)>
Reply changeSubscription(const QJsonObject &params, SessionState &state)
{
    const QString uri = params["uri"].toString();
    if (const auto subscribable = checkSubscribable(uri); !subscribable)
        return invalidParams(subscribable.error());
    change(uri, state);
    return QJsonObject(); // clients refuse any other result
}

Reply runTool(const QJsonObject &params, SessionState &state)
{
    const QString tool = params["name"].toString();
    const QJsonValue arguments = params["arguments"];
    if (!isKnownTool(tool))
        return invalidParams("Unknown tool.");
    if (!arguments.isUndefined() && !arguments.isObject())
        return invalidParams("Tool arguments must be a JSON object.");
    return callTool({tool, arguments.toObject(), state});
}

struct Method {
    const char *name;
    Reply (*run)(const QJsonObject &params, SessionState &state);
};

constexpr Method methods[] = {
    {"initialize",               initialize                           },
    {"ping",                     ping                                 },
    {"resources/list",           fixedReply<buildResourceList>        },
    {"resources/templates/list", fixedReply<buildResourceTemplateList>},
    {"resources/read",           readResource                         },
    {"resources/subscribe",      changeSubscription<subscribe>        },
    {"resources/unsubscribe",    changeSubscription<unsubscribe>      },
    {"tools/list",               fixedReply<buildToolList>            },
    {"tools/call",               runTool                              },
};

Reply runMethod(const QString &name, const QJsonObject &params, SessionState &state)
{
    if (name.isEmpty())
        return failed(RpcError{RpcErrorCode::InvalidRequest, "Missing method."});
    for (const Method &method : methods) {
        if (name == method.name)
            return method.run(params, state);
    }
    return failed(
        RpcError{RpcErrorCode::MethodNotFound, QString("Unsupported method '%1'.").arg(name)});
}

} // namespace

void serveClient()
{
    SessionState state;
    while (const auto message = readMessage())
        dispatchMessage(*message, state);
    stopChangeFeed(state);
}

void dispatchMessage(const QJsonObject &message, SessionState &state)
{
    if (!message.contains("id"))
        return;
    const Reply reply =
        runMethod(message["method"].toString(), message["params"].toObject(), state);
    if (reply)
        writeJsonRpcResult(message["id"], *reply);
    else
        writeJsonRpcError(message["id"], reply.error());
}
