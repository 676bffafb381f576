/*
 * Sends single messages through forward_upstream() to a server on loopback and checks how the
 * reply is judged. An Endpoint joins a server that has one handler to a config pointing at it, and
 * a test varies the config, the ForwardOptions or the handler. outcome() condenses a response into
 * one line of text, which the tables can hold as the expected verdict. Where a server must stay
 * silent, its handler waits at a Gate that outlives the Endpoint and is opened at the end of the
 * test.
 */
#include "augury-proxy/upstream.h"

#include "augury-proxy/tests/json_text.h"
#include "testing/services/gate.h"
#include "testing/services/loopback_server.h"

#include <QElapsedTimer>
#include <QTest>

#include <future>

using namespace mcp_stdio_http;
using namespace std::chrono_literals;

namespace {

const QString call = "{'jsonrpc':'2.0','id':1,'method':'ping'}";
const QString notice = "{'jsonrpc':'2.0','method':'n'}";
const QString result = "{'jsonrpc':'2.0','id':1,'result':{}}";

// For a and b this gives "data: a", a blank line, "data: b" and another blank line, so each text
// is an event of its own.
QString events(const QStringList &data) { return "data: " + data.join("\n\ndata: ") + "\n\n"; }

// Answers every POST with one handler.
struct Endpoint {
    // The handler runs on a thread of the server, so whatever it refers to must outlive the
    // Endpoint.
    explicit Endpoint(const httplib::Server::Handler &handler,
                      LoopbackServer::Security security = LoopbackServer::Plain)
        : server(security)
    {
        server->Post("/mcp", handler);
        server.start();
        // No time-out of a socket comes to the rescue of a test.
        config = *make_transport_config(
            {.upstream_url = server.origin().toStdString() + "/mcp", .read_timeout_ms = 600'000});
    }

    UpstreamResponse post(const QString &message, const ForwardOptions &options = {}) const
    {
        return forward_upstream(config, json(message), options);
    }

    LoopbackServer server;
    TransportConfig config;
};

httplib::Server::Handler answering(int status, const QString &body)
{
    // Copies status and body, because the handler is called after answering() has returned.
    return [=](const httplib::Request &, httplib::Response &reply) {
        reply.status = status;
        // Sent with every status: it shows that a redirect is not followed, and gives the header
        // handlers something to look for.
        reply.set_header("Location", "/mcp");
        // The start of the body decides its type, so a table row picks stream or JSON by its text
        // alone.
        reply.set_content(json(body), body.startsWith("data:") ? "text/event-stream; charset=utf-8"
                                                               : "application/json");
    };
}

// Gives the error, then the status and body, then the messages. A success without messages is an
// empty string. A status with an empty body leaves a blank at the end, as in the "redirect" row.
QString outcome(const UpstreamResponse &response)
{
    QStringList parts;
    if (!response.ok)
        parts << readable(response.category + ": " + response.message);
    if (response.http_status)
        parts << QString::number(*response.http_status) << readable(response.body);
    for (const std::string &message : response.messages)
        parts << readable(message);
    return parts.join(' ');
}

const QString stopped = "transport_error: upstream transport failed";

} // namespace

class UpstreamTest : public QObject
{
    Q_OBJECT

private slots:
    void parsesUrl_data()
    {
        QTest::addColumn<QString>("parts");

        // The name of each row is the URL to parse. A missing port follows from the scheme, and a
        // missing path becomes "/".
        QTest::newRow("https://host") << "https host 443 /";
        // A colon after the first slash belongs to the path and starts no port.
        QTest::newRow("http://host/a:b") << "http host 80 /a:b";
        QTest::newRow("http://host:8080/mcp?x=1") << "http host 8080 /mcp?x=1";
        QTest::newRow("ftp://host") << "upstream URL must start with http:// or https://";
        QTest::newRow("http://:80") << "upstream URL host is empty";
        // A port that is empty or too large for an int makes std::stoi throw, and its message
        // becomes the error.
        QTest::newRow("http://host:") << "stoi";
        QTest::newRow("http://host:99999999999") << "stoi";
    }

    void parsesUrl()
    {
        const auto url = parse_upstream_url(QTest::currentDataTag());
        QTEST(url ? readable(url->scheme + ' ' + url->host + ' ' + std::to_string(url->port) + ' ' +
                             url->path)
                  : url.error(),
              "parts");
    }

    void judgesReply_data()
    {
        QTest::addColumn<QString>("request");
        QTest::addColumn<int>("status");
        QTest::addColumn<QString>("body");
        QTest::addColumn<QString>("outcome");

        const QString invalid = "invalid_response: invalid JSON response";
        const QString brokenOff = "invalid_response: upstream transport failed";
        const QString refused = "http_error: upstream server returned an HTTP error ";
        const QString incomplete = "response_incomplete: upstream response ended before a result";
        const QString question = "{'jsonrpc':'2.0','id':7,'method':'roots/list'}";
        // The result contains the digit 1 only as its id, so nothing else is replaced.
        const auto resultFor = [](const char *id) { return QString(result).replace("1", id); };
        QTest::newRow("JSON") << call << 200 << result << result;
        // Notifications and the server's own requests pass through in order, even a notification
        // that follows the result.
        QTest::newRow("stream") << call << 200 << events({notice, question, result, notice})
                                << QStringList{notice, question, result, notice}.join(' ');
        // Nothing is owed to a notification, so an empty reply is a success. The same emptiness
        // after a call is incomplete.
        QTest::newRow("notification") << notice << 202 << ""
                                      << "";
        // 1.0 equals the id 1 as a number and is passed on as written, while the string '1' does
        // not match.
        QTest::newRow("id by value") << call << 200 << resultFor("1.0") << resultFor("1.0");
        QTest::newRow("id as text") << call << 200 << resultFor("'1'") << invalid;
        QTest::newRow("empty") << call << 200 << "" << incomplete;
        QTest::newRow("no result") << call << 200 << events({notice}) << incomplete;
        // A wrong message in a stream breaks off the transfer, hence another text than for a JSON
        // body that is judged as a whole.
        QTest::newRow("two results") << call << 200 << events({result, result}) << brokenOff;
        QTest::newRow("other id") << call << 200 << events({resultFor("2")}) << brokenOff;
        // No blank line closes this event, so it is judged only when the stream has ended.
        QTest::newRow("bad last event") << call << 200 << "data: {"
                                        << "sse_parse_error: invalid SSE response";
        QTest::newRow("old version") << call << 200 << "{'jsonrpc':2.0,'method':'n'}" << invalid;
        QTest::newRow("batch") << call << 200 << '[' + result + ']' << invalid;
        QTest::newRow("not found") << call << 404 << "<html>" << refused + "404 <html>";
        // The reply names /mcp as its new place, but the request is not sent again and the status
        // is reported as an error.
        QTest::newRow("redirect") << call << 302 << "" << refused + "302 ";
    }

    void judgesReply()
    {
        QFETCH(QString, request);
        QFETCH(int, status);
        QFETCH(QString, body);
        QTEST(outcome(Endpoint(answering(status, body)).post(request)), "outcome");
    }

    void handsBackRawBodyUpToLimit()
    {
        // Padded with blanks to exactly 16 MiB. It is sent as an event stream whose data is no
        // message, so it comes back intact only because raw bodies are not parsed.
        const QString longest = QString("data: x\n\n").leftJustified(16 * 1024 * 1024);
        const ForwardOptions raw{.raw_response = true};
        QVERIFY(Endpoint(answering(200, longest)).post(call, raw).body == json(longest));
        // One more byte exceeds the limit.
        QCOMPARE(outcome(Endpoint(answering(200, longest + ' ')).post(call, raw)),
                 "invalid_response: upstream transport failed");
    }

    void showsEveryHeadToItsHandler()
    {
        // The handler comes before any judgement of the status, so it sees the 401 as well, and
        // its refusal replaces the usual error.
        for (const int status : {200, 204, 401}) {
            std::vector<std::int64_t> seen;
            const auto refuse = [&](std::int64_t status, const Headers &headers) {
                if (std::ranges::count(headers, Headers::value_type("Location", "/mcp")))
                    seen.push_back(status);
                return false;
            };
            const Endpoint endpoint(answering(status, ""));
            QCOMPARE(outcome(endpoint.post(notice, {.on_response_headers = refuse})),
                     "header_rejected: upstream headers rejected");
            // Exactly one entry: the handler ran once and found the header.
            QCOMPARE(seen, std::vector<std::int64_t>{status});
        }
    }

    void namesMessageInHeaders_data()
    {
        QTest::addColumn<QString>("method");
        QTest::addColumn<QString>("params");
        QTest::addColumn<QString>("headers"); // version, method, name

        const QString meta = "'_meta':{'io.modelcontextprotocol/protocolVersion':'2026-07-28'}";
        // Without a version in _meta the older one is sent, and the headers for method and name
        // stay away.
        QTest::newRow("older protocol") << "tools/call"
                                        << "'name':'a'"
                                        << "2025-11-25||";
        // A ping acts on nothing that has a name, so the parameter is not repeated in a header.
        QTest::newRow("no subject") << "ping" << meta + ",'name':'a'"
                                    << "2026-07-28|ping|";
        // For a resource the subject is its uri, even if there is a name.
        QTest::newRow("resource") << "resources/read" << meta + ",'name':'a','uri':'z://b'"
                                  << "2026-07-28|resources/read|z://b";
        // The character is C3 A9 in UTF-8, which is w6k= in base64.
        QTest::newRow("not ASCII") << "tools/call" << meta + ",'name':'\\u00e9'"
                                   << "2026-07-28|tools/call|=?base64?w6k=?=";
        // Sent as it is, the line break would end the header and start another.
        QTest::newRow("line break") << "a\\r\\nb" << meta << "2026-07-28|=?base64?YQ0KYg==?=|";
        // Plain ASCII, but the receiver would take it for the start of an encoded value, so it is
        // encoded itself.
        QTest::newRow("looks encoded")
            << "=?base64?" << meta << "2026-07-28|=?base64?PT9iYXNlNjQ/?=|";
    }

    void namesMessageInHeaders()
    {
        QFETCH(QString, method);
        QFETCH(QString, params);
        std::promise<httplib::Request> received;
        Endpoint endpoint([&](const auto &request, auto &) { received.set_value(request); });
        // The caller's own header must displace this token although its name is in lower case. Two
        // Authorization headers would show in the count below.
        endpoint.config.bearer_token = "replaced";
        endpoint.post("{'method':'" + method + "','params':{" + params + "}}",
                      {.headers = {{"authorization", "Own"}}});

        const httplib::Request request = received.get_future().get();
        const auto header = [&](auto name) { return readable(request.get_header_value(name)); };
        QTEST(header("MCP-Protocol-Version") + '|' + header("Mcp-Method") + '|' +
                  header("Mcp-Name"),
              "headers");
        QCOMPARE(request.get_header_value_count("Authorization"), 1u);
        QCOMPARE(header("Authorization"), "Own");
        QCOMPARE(header("User-Agent"), "mcp-stdio-http/1.0");
    }

    void verifiesServer()
    {
        // The certificate's authority is unknown until the config names its file. Nothing else
        // changes between the two posts, so the first fails for that reason alone.
        Endpoint endpoint(answering(200, result), LoopbackServer::Tls);
        QCOMPARE(outcome(endpoint.post(call)), stopped);
        endpoint.config.ca_cert_path = LoopbackServer::authorityFile().toStdString();
        QCOMPARE(outcome(endpoint.post(call)), result);
    }

    // The shortest deadline passes before the request is under way.
    void givesUpOnSilentServer()
    {
        Gate answer;
        Endpoint endpoint([&](auto &, auto &) { answer.pass(); }, LoopbackServer::Tls);
        endpoint.config.ca_cert_path = LoopbackServer::authorityFile().toStdString();
        // 1 ms runs out while the connection is being made, 200 ms while the server is silent.
        // Both must give the same outcome.
        for (const int timeout : {1, 200})
            QCOMPARE(outcome(endpoint.post(call, {.response_timeout_ms = timeout})), stopped);
        // Releases the handlers that are still held, so that the server can shut down.
        answer.open();
    }

    void givesStreamItsOwnDeadline()
    {
        const Endpoint endpoint([](const httplib::Request &, httplib::Response &reply) {
            // A comment line every 20 ms, without end. The connection is never idle and no event
            // ever forms, so only a deadline for the whole stream can stop it.
            reply.set_chunked_content_provider("text/event-stream", [](auto, auto &sink) {
                std::this_thread::sleep_for(20ms);
                return sink.write(":\n", 2);
            });
        });
        // Where a busy machine brings the head too late, the next round allows twice the time.
        for (int headMs = 250; headMs < 60'000; headMs *= 2) {
            QElapsedTimer clock;
            clock.start();
            bool cameInTime = false;
            const ForwardOptions options{.response_timeout_ms = headMs,
                                         .stream_timeout_ms = 2 * headMs,
                                         .on_response_headers = [&](auto, auto &) {
                                             // The clock started before the request, so it cannot
                                             // show less time than the deadline has seen.
                                             cameInTime = clock.elapsed() < headMs;
                                             return true;
                                         }};
            QCOMPARE(outcome(endpoint.post(call, options)), stopped);
            if (cameInTime) {
                // For 250 ms the post must last at least 500, which shows that the head's deadline
                // no longer counts once the head is there.
                QVERIFY(clock.elapsed() >= 2 * headMs);
                return;
            }
        }
        // Reached after eight rounds, from 250 ms to 32 s.
        QFAIL("No head has come in time.");
    }

    void stopsWhenCancelled()
    {
        const auto cancellation = std::make_shared<Cancellation>();
        Gate answer;
        const Endpoint endpoint([&](auto &, auto &) {
            // Cancels from the server's side, when the request is certain to be under way, and
            // then holds back the answer so that it cannot win the race.
            cancellation->cancel();
            answer.pass();
        });
        QCOMPARE(outcome(endpoint.post(call, {.cancellation = cancellation})), stopped);
        // The same cancellation is already set before this post, which therefore ends as cancelled
        // and not as a broken transfer.
        QCOMPARE(outcome(endpoint.post(call, {.cancellation = cancellation})),
                 "cancelled: request cancelled");
        answer.open();
    }
};

QTEST_GUILESS_MAIN(UpstreamTest)
#include "upstream_test.moc"
