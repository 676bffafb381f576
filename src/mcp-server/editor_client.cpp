#include "mcp-server/editor_client.h"

#include "core/http.h"
#include "mcp-common/base_url.h"
#include "mcp-server/json_rpc.h"

#include <QUrl>

#include <httplib.h>

#include <algorithm>
#include <csignal>

namespace {

constexpr std::chrono::seconds connectTimeout{2};
constexpr std::size_t largestReply = 64 << 20; // bytes
constexpr int httpOk = 200;
constexpr char noEditor[] = "No running Zentrix Editor detected.";

struct Failure {
    QString error;
    QJsonObject refusal = {}; // how the editor explains a refused POST
};
using Reply = Result<QJsonObject, Failure>;

Reply mapEditorReply(HttpMethod method, int status, const QByteArray &body)
{
    const auto parsed = parseJsonObject(body);
    const QJsonObject reply = parsed.value_or(QJsonObject());
    if (method == Post && !parsed && !body.isEmpty())
        return failed(Failure{invalidJsonPayload});
    if (status != httpOk) {
        const QString error = reply["error"].toString();
        return failed(
            Failure{error.isEmpty() ? QString("Editor returned HTTP %1.").arg(status) : error,
                    method == Post ? reply : QJsonObject()});
    }
    if (!parsed || (method == Post && reply.isEmpty()))
        return failed(Failure{"Editor returned invalid JSON."});
    return reply;
}

Reply exchange(const QString &baseUrl, const EditorRequest &request,
               const httplib::Headers &headers)
{
    const std::optional<QByteArray> origin = loopbackOrigin(baseUrl);
    if (!origin)
        return failed(Failure{"The editor's address is not a local one."});
    httplib::Request http;
    http.method = request.method == Get ? "GET" : "POST";
    http.path = request.path.toStdString();
    http.headers = headers;
    if (request.method == Post) {
        http.set_header("Content-Type", "application/json");
        http.body = compactJson(request.body).toStdString();
    }
    // The editor works on its answer for as long as it may, and then sends it at once.
    const httplib::Result response =
        httpSend(*origin, http, {largestReply, 2 * request.readTimeout},
                 {.connectTimeout = connectTimeout, .readTimeout = request.readTimeout});
    if (!response)
        return failed(Failure{QString("HTTP request failed (%1).").arg(int(response.error()))});
    return mapEditorReply(request.method, response->status,
                          QByteArray::fromStdString(response->body));
}

// Without the token: whoever listens there now may not be the editor.
bool checkEditorHealth(const EditorDiscoveryRecord &editor)
{
    return exchange(editor.baseUrl, {Get, "/healthz", {}, briefTimeout}, {}).has_value();
}

bool hasShape(const QJsonObject &reply, const ReplyShape &shape)
{
    return std::ranges::all_of(shape.members, [&](const ReplyShape::Member &member) {
        return member.fits(reply[member.key]);
    });
}

QJsonObject buildEditorUnavailableStatus(const QString &message)
{
    return {
        {"ok",              false  },
        {"editorAvailable", false  },
        {"error",           message},
        {"message",         message}
    };
}

EditorCallResult unavailable(const QString &error, const QString &message)
{
    return {.payload = buildEditorUnavailableStatus(message), .error = error};
}

QJsonObject buildEditorErrorStatus(const EditorDiscoveryRecord &editor, const QString &error)
{
    return {
        {"ok",              false                     },
        {"editorAvailable", true                      },
        {"error",           error                     },
        {"discovery",       buildDiscoveryView(editor)}
    };
}

} // namespace

EditorCallResult callEditor(const EditorRequest &request, const std::optional<ReplyShape> &shape)
{
    const auto editor = findEditor();
    return editor ? sendToEditor(*editor, request, shape) : editor.error();
}

Result<EditorDiscoveryRecord, EditorCallResult> findEditor()
{
    const auto editor = EditorDiscoveryRecord::load();
    if (!editor)
        return failed(unavailable(noEditor, noEditor));
    if (checkEditorHealth(*editor))
        return *editor;
    // After a crash, an editor that is still open can take the place.
    if (kill(editor->pid, 0) == -1 && errno == ESRCH)
        removeDiscoveryRecordIfOwned(editor->ownerId);
    return failed(unavailable(
        "Advertised Zentrix Editor is not reachable.",
        "Zentrix Editor discovery file exists, but the advertised editor is not reachable."));
}

EditorCallResult sendToEditor(const EditorDiscoveryRecord &editor, const EditorRequest &request,
                              const std::optional<ReplyShape> &shape)
{
    httplib::Headers headers;
    headers.emplace(authTokenHeader, editor.authToken.toStdString());
    headers.emplace("Accept-Encoding", "identity"); // Compression only costs time on loopback.
    Reply reply = exchange(editor.baseUrl, request, headers);
    if (reply && shape && !hasShape(*reply, *shape))
        reply = failed(Failure{QString("Editor returned invalid %1 payload.").arg(shape->name)});
    if (reply)
        return {true, shape || reply->value("ok").toBool(), editor, *reply};
    const auto &[error, refusal] = reply.error();
    return {true, false, editor,
            refusal.isEmpty() ? buildEditorErrorStatus(editor, error) : refusal, error};
}

QByteArray withQuery(const QByteArray &path, const Query &items)
{
    QByteArrayList query;
    for (const auto &[key, value] : items) {
        if (!value.isEmpty())
            query << key + '=' + QUrl::toPercentEncoding(value);
    }
    return path + '?' + query.join('&');
}

QJsonObject buildDiscoveryView(const EditorDiscoveryRecord &editor)
{
    return {
        {"baseUrl",     editor.baseUrl                     },
        {"pid",         editor.pid                         },
        {"updatedAtMs", QString::number(editor.updatedAtMs)}
    };
}
