/*
 * Plays the editor's local API for tests: a loopback server whose handler passes requests to
 * serve, which picks a canned reply, and a record file in a temporary folder through which
 * programs find it. Tests set replies and read the request log while the server answers, so both
 * sides take m_mutex. A poll for changes is held open until answerPoll supplies a reply or the
 * session is closed.
 */
#include "mcp-server/tests/fake_editor.h"

#include "testing/files.h"
#include "testing/services/loopback_server.h"

namespace {

QByteArray withDoubleQuotes(QByteArray json) { return json.replace('\'', '"'); }

QString routeOf(const std::string &path) { return QString::fromStdString(path).remove("/api/v1/"); }

} // namespace

FakeEditor::FakeEditor() : m_server(std::make_unique<LoopbackServer>())
{
    const auto handler = [this](const httplib::Request &request, httplib::Response &response) {
        // Logged with the target, which includes the query, while serve picks the reply by the
        // path alone. trimmed() removes the blank left by an empty body.
        const QString entry = QString::fromStdString(request.method) + ' ' +
                              routeOf(request.target) + ' ' +
                              QString::fromStdString(request.body).replace('"', '\'');
        const Reply reply = serve(routeOf(request.path), entry.trimmed(),
                                  request.get_header_value("X-Zentrix-Auth").c_str());
        response.status = reply.status;
        response.set_content(withDoubleQuotes(reply.body).toStdString(), "application/json");
    };
    (*m_server)->Get(".*", handler).Post(".*", handler);
    m_server->start();
    answer("mcp-sessions/register", "{'ok':true,'sessionId':'a+b','latestSeq':'7'}");
    answer("mcp-sessions/subscriptions", "{'ok':true}");
    qputenv("ZENTRIX_MCP_STATE_DIR", m_stateFolder.path().toUtf8());
    advertise();
}

// The server is the last member and so the first destroyed, while the mutex and the replies still
// exist.
FakeEditor::~FakeEditor() { serve("mcp-sessions/delete", {}, "secret"); } // ends a poll

void FakeEditor::advertise(const QByteArray &token, const QByteArray &baseUrl)
{
    const QString record =
        QString(
            "{'ownerId':'owner%1','authToken':'%2','baseUrl':'%3','pid':42,'updatedAtMs':'1000'}")
            .arg(++m_starts)
            .arg(token, baseUrl.isEmpty() ? m_server->origin() : baseUrl);
    const QByteArray fresh = m_stateFolder.filePath("fresh").toUtf8();
    putFile(fresh, withDoubleQuotes(record.toUtf8()));
    // Renaming puts the whole record in place in one step, so a reader can't meet a half-written
    // file.
    std::rename(fresh, m_stateFolder.filePath("current-editor.json").toUtf8());
}

void FakeEditor::withdraw() { QFile::remove(m_stateFolder.filePath("current-editor.json")); }

void FakeEditor::answer(const QString &route, const QList<Reply> &replies)
{
    const std::lock_guard lock(m_mutex);
    m_replies[route] = replies;
}

void FakeEditor::answerPoll(const QByteArray &body)
{
    const std::lock_guard lock(m_mutex);
    m_pollReplies << Reply{body};
    m_pollAnswered.notify_all();
}

QStringList FakeEditor::requests(const QString &containing) const
{
    const std::lock_guard lock(m_mutex);
    return m_requests.filter(containing);
}

bool FakeEditor::healthProbeHadToken() const
{
    const std::lock_guard lock(m_mutex);
    return m_healthProbeHadToken;
}

FakeEditor::Reply FakeEditor::serve(const QString &route, const QString &logEntry,
                                    const QByteArray &token)
{
    std::unique_lock lock(m_mutex);
    if (route == "/healthz") {
        m_healthProbeHadToken |= !token.isEmpty();
        return {"{'ok':true}"};
    }
    // Logged before the token is checked and before a poll waits, so refused requests and polls
    // still open are listed too.
    m_requests << logEntry;
    if (token != "secret")
        return {"{'ok':false,'error':'Unauthorized.'}", 401};
    if (route == "mcp-sessions/register" || route == "mcp-sessions/delete") {
        m_sessionOpen = route.endsWith("register");
        m_pollAnswered.notify_all();
    }
    if (route == "mcp-sessions/resource-changes") {
        // The wait gives the mutex up, so other requests are served meanwhile.
        m_pollAnswered.wait(lock, [this] { return !m_sessionOpen || !m_pollReplies.isEmpty(); });
        return m_sessionOpen ? m_pollReplies.takeFirst() : Reply{"{'ok':false}", 404};
    }
    QList<Reply> &replies = m_replies[route];
    // With two replies, the first call takes the first and later calls get the second; a route
    // without replies gives 404.
    return replies.size() > 1 ? replies.takeFirst() : replies.value(0, {"", 404});
}
