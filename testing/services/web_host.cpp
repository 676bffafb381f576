/*
 * Builds a JSON feed, signs it, and serves pages that tests put under a path. Server threads and
 * tests share the pages and the request log under m_mutex. A page can be left unanswered, in which
 * case its request waits until the host is destroyed.
 */
#include "testing/services/web_host.h"

namespace {

QString releaseMembers(const FeedContent::Release &release)
{
    // Without braces, so that json() can add more members to the same object. Values go in
    // unescaped and must not contain quotes.
    return QString(R"("version": "%1", "important": %2)")
        .arg(release.version, release.important ? "true" : "false");
}

QString downloadMembers(const FeedContent::Release &release)
{
    return QString(R"("url": "%1", "sha256": "%2")").arg(release.url, release.sha256);
}

QString day(const QString &date, const QString &kind, const QString &version)
{
    return QString(R"("%1": {"messages": [{"text": "News of the %2", )"
                   R"("tags": [{"name": "%2", "version": "%3"}]}]})")
        .arg(date, kind, version);
}

} // namespace

QByteArray FeedContent::json() const
{
    const QString days = !entries.isEmpty() ? entries
                                            : day("2030.02.01", "editor", editor.version) + ", " +
                                                  day("2030.01.01", "firmware", firmware.version);
    // The message is inserted as JSON, so a plain text needs its own quotes.
    const QString announcement = message.isEmpty() ? "" : R"(, "message": )" + message;
    // One arg() call fills all eight places at once; chained calls would also replace a "%1"
    // inside inserted text. Only Linux x64 gets the editor's download, while the other platforms
    // share a fixed one.
    return QString(R"({"version": 1, "wversion": %1, "entries": {%2}, "latest": {)"
                   R"("editor": {%3, "platforms": {"Windows": {%4}, "macOS": {%4}, )"
                   R"("Linux x64": {%5}, "Linux ARM": {%4}}}, "firmware": {%6, %7}}%8})")
        .arg(QString::number(wversion), days, releaseMembers(editor),
             R"("url": "https://vornik.example/other", "sha256": "ff")", downloadMembers(editor),
             releaseMembers(firmware), downloadMembers(firmware), announcement)
        .toUtf8();
}

QByteArray signedFeed(const QByteArray &json, const KeyPair &keys)
{
    // The signature covers `json` as given, before this member and the newline are added. mid(1)
    // drops the opening brace, so {"version": 1} becomes {"signature": "...", "version": 1}.
    return R"({"signature": ")" + keys.sign(json).toBase64() + R"(", )" + json.mid(1) + '\n';
}

WebHost::WebHost(LoopbackServer::Security security, int port) : m_server(security)
{
    m_server->Get(".*", std::bind_front(&WebHost::answer, this));
    m_server.start(port);
}

WebHost::~WebHost()
{
    // This runs before any member is destroyed, so waiting requests are let go before the server
    // joins its threads.
    const std::lock_guard lock(m_mutex);
    m_isStopping = true;
    m_stopping.notify_all();
}

void WebHost::put(const QByteArray &path, const Page &page)
{
    const std::lock_guard lock(m_mutex);
    m_pages[path] = page;
}

std::vector<httplib::Request> WebHost::requests()
{
    const std::lock_guard lock(m_mutex);
    return m_requests;
}

void WebHost::answer(const httplib::Request &request, httplib::Response &response)
{
    constexpr char type[] = "application/octet-stream";
    std::unique_lock lock(m_mutex);
    m_requests.push_back(request);
    // A copy, so a later put() does not change a request that already waits. The query plays no
    // part in the lookup.
    const Page page = m_pages.value(QByteArray::fromStdString(request.path), {"Not found", 404});
    m_stopping.wait(lock, [&] { return page.isAnswered || m_isStopping; });

    response.status = page.status;
    response.headers.insert(page.headers.begin(), page.headers.end());
    if (page.hasLength)
        return response.set_content(page.body.toStdString(), type);
    // The provider runs after this method has returned, so it needs its own copy of the page.
    // Chunked, the answer states no length.
    response.set_chunked_content_provider(type, [page](std::size_t, httplib::DataSink &sink) {
        sink.write(page.body.data(), page.body.size());
        sink.done();
        return true;
    });
}
