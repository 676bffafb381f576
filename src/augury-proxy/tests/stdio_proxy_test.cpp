/*
 * Runs the proxy inside the test's process, with scripted input and a string for its output. A
 * Script gives the proxy one line whenever it asks for more, and between lines it runs steps of
 * the test, such as waiting at a gate or opening it. The upstream is either a callback in
 * ProxyOptions or a server on loopback. Calls run side by side and finish in any order, so their
 * replies are compared as sorted lines. Messages are written with single quotes, which json() and
 * readable() convert on the way in and out.
 */
#include "augury-proxy/stdio_proxy.h"

#include "augury-proxy/tests/json_text.h"
#include "testing/services/gate.h"
#include "testing/services/loopback_server.h"

#include <QTest>

#include <deque>
#include <sstream>

using namespace mcp_stdio_http;

namespace {

// Input that comes line by line. Each step is taken when the proxy is done with the line before.
class Script : public std::streambuf
{
public:
    Script &say(const QString &line)
    {
        // Filling m_line is what makes underflow() stop and hand over the line. A plain step
        // leaves it empty, so the next step follows at once.
        return then([this, line] { m_line = json(line) + '\n'; });
    }

    Script &then(const std::function<void()> &step)
    {
        m_steps.push_back(step);
        return *this;
    }

    // The lines that the proxy writes, sorted.
    QStringList run(const ProxyOptions &options)
    {
        std::istream in(this);
        std::ostringstream out;
        // A failed run gives one line that no expected reply equals.
        return run_proxy(in, out, options) == 0 ? sorted(readable(out.str()).split('\n'))
                                                : QStringList{"failed"};
    }

    static QStringList sorted(QStringList lines)
    {
        // Removes just the one empty piece that follows the last line break. A blank line written
        // by the proxy would remain and fail the comparison.
        lines.removeOne("");
        lines.sort();
        return lines;
    }

private:
    int_type underflow() override
    {
        // Called when the proxy has used up the line before. For say(A), then(f), say(B), the
        // first call runs A's step alone, and the second runs f and then B's. A step is dropped
        // only after it has run, and once none is left the input ends.
        for (m_line.clear(); m_line.empty() && !m_steps.empty(); m_steps.pop_front())
            m_steps.front()();
        // The stream reads straight from m_line, so the string must not change until the next
        // underflow().
        setg(m_line.data(), m_line.data(), m_line.data() + m_line.size());
        return m_line.empty() ? traits_type::eof() : traits_type::to_int_type(m_line.front());
    }

    std::deque<std::function<void()>> m_steps;
    std::string m_line;
};

const QString notice = "{'jsonrpc':'2.0','method':'n'}";

// The id is inserted as JSON text, so call(1) has a number and call("'1'") a string.
QString call(const QVariant &id, const QString &params = "{}")
{
    return "{'jsonrpc':'2.0','id':" + id.toString() + ",'method':'m','params':" + params + '}';
}

QString result(const QVariant &id)
{
    return "{'jsonrpc':'2.0','id':" + id.toString() + ",'result':{}}";
}

QString failure(const QVariant &id, const QString &data, const QString &message)
{
    // The keys stand in the order in which the proxy writes them, since replies are compared as
    // text.
    return QString("{'error':{'code':-32603,'data':{%1},'message':'%2'},'id':%3,'jsonrpc':'2.0'}")
        .arg(data, message, id.toString());
}

QString busy(int id)
{
    return failure(id, "'category':'request_busy'", "request cannot be accepted");
}

QString cancel(const QString &params)
{
    return "{'jsonrpc':'2.0','method':'notifications/cancelled','params':" + params + '}';
}

UpstreamResponse succeed(const std::string &line, const ForwardOptions &)
{
    // Takes the id from the forwarded line itself, so a reply that goes to the wrong call shows in
    // the output.
    return {.ok = true, .messages = {json(result(readable(read_message(line).id_json)))}};
}

ProxyOptions forwardingTo(const decltype(ProxyOptions::forward) &forward)
{
    ProxyOptions options;
    options.forward = forward;
    return options;
}

// Holds each call until the gate opens. The options refer to the gate, which must therefore
// outlive the run.
ProxyOptions heldAt(Gate &gate)
{
    return forwardingTo([&](const std::string &line, const ForwardOptions &options) {
        gate.pass();
        return succeed(line, options);
    });
}

ProxyOptions postingTo(const LoopbackServer &server)
{
    ProxyOptions options;
    options.upstream_url = server.origin().toStdString();
    // Ten minutes, so that a call which ends early was ended by the proxy and not by this
    // time-out.
    options.read_timeout_ms = 600'000;
    return options;
}

const QString transportError = "'category':'transport_error'";

} // namespace

class StdioProxyTest : public QObject
{
    Q_OBJECT

private slots:
    void answersLine_data()
    {
        QTest::addColumn<QString>("line");
        QTest::addColumn<QString>("reply"); // nothing listens upstream

        const QString unparsed =
            "{'error':{'code':-32700,'message':'Parse error'},'id':null,'jsonrpc':'2.0'}\n";
        const QString invalid =
            "{'error':{'code':-32600,'message':'Invalid Request'},'id':null,'jsonrpc':'2.0'}\n";
        QTest::newRow("blanks") << "  " << unparsed;
        QTest::newRow("unfinished") << "{'a':1" << unparsed;
        QTest::newRow("two values") << call(1) + "{}" << unparsed;
        QTest::newRow("comment") << call(1, "{/**/}") << unparsed;
        // The escape is well-formed, but half a surrogate pair has no UTF-8 form.
        QTest::newRow("not UTF-8") << call("'\\ud800'") << unparsed;
        QTest::newRow("too deep") << QString(100'000, '[') << unparsed;
        QTest::newRow("empty object") << "{}" << invalid;
        QTest::newRow("batch") << '[' + call(1) + ']' << invalid;
        QTest::newRow("old version") << call(1).replace("'2.0'", "2.0") << invalid;
        QTest::newRow("response") << result(1) << invalid;
        QTest::newRow("params as list") << call(1, "[]") << invalid;
        QTest::newRow("null id") << call("null") << invalid;
        // A notification gets no reply, not even when it cannot be delivered.
        QTest::newRow("notification") << notice << "";
        // An id must return exactly as written: the one of 24 digits would be rounded if it passed
        // through a double. The carriage return is not part of the message.
        for (const char *const id : {"1", "'1'", "'a\\'b'", "-1.5", "123456789012345678901234"})
            QTest::newRow(id) << call(id) + '\r'
                              << failure(id, transportError, "upstream transport failed") + '\n';
    }

    void answersLine()
    {
        QFETCH(QString, line);
        // The line has no line break at its end and must be answered all the same.
        std::istringstream in(json(line));
        std::ostringstream out;
        QVERIFY(run_proxy(in, out) == 0);
        QTEST(readable(out.str()), "reply");
    }

    void endsAtEmptyLine()
    {
        // The message after the empty line must get no reply, as the proxy has ended by then.
        for (const char *const input : {"\n{}\n", "\r\n{}\n"}) {
            std::istringstream in(input);
            std::ostringstream out;
            QVERIFY(run_proxy(in, out) == 1);
            QVERIFY(out.str().empty());
        }
    }

    void refusesMalformedUrl()
    {
        ProxyOptions options;
        options.upstream_url = "http://";
        std::stringstream stream;
        QCOMPARE(run_proxy(stream, stream, options).error(), "upstream URL host is empty");
    }

    void abortsWhenOutputFails()
    {
        // Optional, to tell a refused write from a callback that never ran.
        std::optional<bool> written;
        std::istringstream in(json(call(1)));
        // A stream without a buffer fails at every write.
        std::ostream out(nullptr);
        QVERIFY(run_proxy(in, out, forwardingTo([&](auto &, const ForwardOptions &options) {
                              written = options.on_message(json(notice));
                              return UpstreamResponse{};
                          })) == 1);
        QVERIFY(written == false);
    }

    void reportsFailureUnlessAnswered()
    {
        // Call 1 has its result before the error, so nothing is added. Call 2 has sent only a
        // notification, which is no answer, so the error is reported. Call 3 throws, which must
        // become a reply too instead of ending the proxy.
        const auto fail = [](const std::string &line, const ForwardOptions &options) {
            const std::string id = read_message(line).id_json;
            if (id == "3")
                throw std::runtime_error("no");
            options.on_message(json(id == "1" ? result(1) : notice));
            return UpstreamResponse::http_error(503, "");
        };
        QCOMPARE(Script().say(call(1)).say(call(2)).say(call(3)).run(forwardingTo(fail)),
                 Script::sorted({result(1), notice,
                                 failure(2, "'category':'http_error','httpStatus':503",
                                         "upstream server returned an HTTP error"),
                                 failure(3, transportError, "upstream request failed")}));
    }

    void keepsEachMessageOnOneLine()
    {
        const auto spread = [](auto &, auto &) {
            // Puts line breaks after the commas and at the end. Either would split the reply for a
            // client that reads line by line.
            return UpstreamResponse{true, {json(result(1).replace(",", ",\r\n") + '\n')}};
        };
        QCOMPARE(Script().say(call(1)).run(forwardingTo(spread)), QStringList{result(1)});
    }

    void runsEightAndQueuesSixtyFour()
    {
        Gate gate;
        Script script;
        // 8 running and 64 waiting make 72 calls, so the 73rd is the one refused.
        QStringList expected{busy(73)};
        for (int id = 1; id <= 72; ++id) {
            script.say(call(id));
            // Waits until the first eight are all running. If some were still waiting for their
            // turn, the queue could be full too early and refuse a call that is expected to
            // succeed.
            if (id == 8)
                script.then([&] { QVERIFY(gate.waitForArrivals(8)); });
            expected << result(id);
        }
        // The notification comes when there is no room left, and must add no line to the output.
        script.say(call(73)).say(notice).then([&] { gate.open(); });
        QCOMPARE(script.run(heldAt(gate)), Script::sorted(expected));
    }

    void refusesIdInUse()
    {
        Gate gate;
        Script script;
        // The number 1 and the string '1' are different ids. Only the third call repeats one that
        // is still in use.
        script.say(call(1)).say(call("'1'")).say(call(1)).then([&] { gate.open(); });
        QCOMPARE(script.run(heldAt(gate)), Script::sorted({result(1), result("'1'"), busy(1)}));
    }

    void freesIdWithItsResult()
    {
        Gate streamEnd;
        // Delivers the result but keeps the stream open, so the call has been answered while its
        // forwarding still runs.
        const auto linger = [&](auto &, const ForwardOptions &options) {
            options.on_message(json(result(1)));
            streamEnd.pass();
            return UpstreamResponse{true};
        };
        Script script;
        // The id is used again only after the first result is out and while that stream is still
        // open. It must be accepted, not refused as busy.
        script.say(call(1)).then([&] { streamEnd.waitForArrivals(); });
        script.say(call(1)).then([&] { streamEnd.open(); });
        QCOMPARE(script.run(forwardingTo(linger)), (QStringList{result(1), result(1)}));
    }

    void handsCancellationsToCallback()
    {
        Gate gate;
        QList<bool> found;
        ProxyOptions options = heldAt(gate);
        // The callback only takes notes, so the call goes on and still gets its result. The token
        // is set only if the id matches a call in progress, type included: 1 does, '1' and a
        // missing id do not.
        options.cancel = [&](auto &, const auto &token) { found << bool(token); };
        Script script;
        script.say(call(1));
        for (const char *const params : {"{'requestId':1}", "{'requestId':'1'}", "{}"})
            script.say(cancel(params));
        QCOMPARE(script.then([&] { gate.open(); }).run(options), QStringList{result(1)});
        QCOMPARE(found, (QList{true, false, false}));
    }

    void passesCancellationUpstream()
    {
        Gate cancelled;
        LoopbackServer server;
        server->Post("/", [&](const httplib::Request &request, httplib::Response &reply) {
            // Lets the call's own request go on, so the result proves that the cancellation
            // arrived, word for word.
            if (request.body == json(cancel("{'requestId':1}")))
                return cancelled.open();
            cancelled.pass();
            reply.body = json(result(1));
        });
        server.start();
        ProxyOptions options = postingTo(server);
        // Otherwise the end of the script could cut off the call before its result.
        options.cancel_in_flight_on_eof = false;
        options.read_timeout_ms = 30'000; // less than a gate's patience
        QCOMPARE(Script().say(call(1)).say(cancel("{'requestId':1}")).run(options),
                 QStringList{result(1)});
    }

    void closesConnection_data()
    {
        QTest::addColumn<bool>("atEnd");
        QTest::newRow("at the end of input") << true;
        QTest::newRow("to cancel under the newer protocol") << false;
    }

    void closesConnection()
    {
        QFETCH(bool, atEnd);
        Gate answer;
        LoopbackServer server;
        server->Post("/", [&](auto &, auto &) { answer.pass(); });
        server.start();
        ProxyOptions options = postingTo(server);
        // Off in the second row, where the cancellation alone must close the connection.
        options.cancel_in_flight_on_eof = atEnd;

        Script script;
        // The version in _meta is what puts this call under the newer protocol.
        script.say(call(1, "{'_meta':{'io.modelcontextprotocol/protocolVersion':'2026-07-28'}}"));
        // The request must have reached the server, so that an open connection is what gets
        // closed.
        script.then([&] { answer.waitForArrivals(); });
        if (!atEnd)
            script.say(cancel("{'requestId':1}"));
        QCOMPARE(script.run(options),
                 QStringList{failure(1, transportError, "upstream transport failed")});
        // Opened only after the run, so no answer can have ended the call. The held handler can
        // then return before the server is destroyed.
        answer.open();
    }
};

QTEST_GUILESS_MAIN(StdioProxyTest)
#include "stdio_proxy_test.moc"
