/*
 * Tests the API's records that need no device: request statistics, the sessions with their lists
 * of changed resources, and the JSON made of monitor events. Time is a variable that the test
 * sets, so intervals and idle limits are exact and take no waiting. Statistics gathers what the
 * collector hands to its two callbacks as lines of text, and the event table feeds packed values
 * through one comparison.
 */
#include "automation/local_api_telemetry_collector.h"
#include "automation/mcp_sessions.h"
#include "automation/monitor_event_json.h"
#include "automation/tests/api_bench.h"

using namespace std::chrono_literals;

namespace {

// Stands at both ends of the collector: it supplies the clock and receives the reports and
// summaries.
struct Statistics {
    using Request = LocalApiTelemetryCollector::Request;

    Statistics() { collector.setEnabled(true); }

    void report(const Request &request, quint64 generation)
    {
        reports << QString("%1 %2 %3").arg(request.method, request.endpoint).arg(request.status);
        lastGeneration = generation;
    }
    void summarise(qint64 elapsed, const QVariantList &rows)
    {
        summary << QString::number(elapsed);
        // A variant map is sorted by key, so the order of the values follows from the names of the
        // members and not from the order in which they were set.
        for (const QVariant &row : rows)
            summary << QVariant(row.toMap().values()).toStringList().join(' ');
    }

    // Declared ahead of the collector, as are the lists, because its callbacks and clock use them.
    qint64 now = 100;
    QStringList reports, summary; // the time, then "endpoint method count status"
    quint64 lastGeneration = 0;
    LocalApiTelemetryCollector collector{std::bind_front(&Statistics::report, this),
                                         std::bind_front(&Statistics::summarise, this),
                                         [this] { return now; }};
};

} // namespace

// What the local API keeps and tells beside the document.
class ApiRecordsTest : public QObject
{
    Q_OBJECT

private slots:
    void countsRequests();
    void boundsItsCounts();
    void listsChanges();
    void forgetsIdleSessions();
    void describesEvents_data();
    void describesEvents();
};

void ApiRecordsTest::countsRequests()
{
    Statistics at;
    // The second round shows which requests are told one by one and which are only counted.
    for (int twice = 0; twice < 2; ++twice) {
        at.collector.recordRequest("GET", "/healthz", 200);
        at.collector.recordRequest("BREW", "/api/v1/secret?of=somebody", 200);
        at.collector.recordRequest("POST", "/api/v1/account/augury/renew", 200);
        at.collector.recordRequest("GET", "/api/v1/mcp-sessions/resource-changes", 200);
        at.collector.recordRequest("GET", "/api/v1/mcp-resource-changes", 400);
        at.collector.recordRequest("GET", "/api/v1/probe-slots?a#b", 200);
        at.collector.recordRequest("POST", "/api/v1/probe-slots", 200);
    }
    // The clock began at 100, so the summary covers 250 milliseconds.
    at.now = 350;
    at.collector.flush();
    // A second flush has nothing left to tell and must not add another summary.
    at.collector.flush();
    // Each successful POST to a known endpoint is reported, a failure only the first time; its
    // repetition appears in the summary with count 1. Unknown paths and methods are folded into
    // _other and OTHER, so no text of a caller gets through. /healthz and the sessions' resource
    // changes don't appear at all.
    QCOMPARE(at.reports,
             QStringList({"GET /api/v1/mcp-resource-changes 400", "POST /api/v1/probe-slots 200",
                          "POST /api/v1/probe-slots 200"}));
    QCOMPARE(at.summary, QStringList({"250", "/api/v1/mcp-resource-changes GET 1 400",
                                      "/api/v1/probe-slots GET 2 200", "/api/v1/_other OTHER 2 200",
                                      "/api/v1/_other POST 2 200"}));

    QVERIFY(at.collector.isCurrentGeneration(at.lastGeneration));
    at.summary.clear();
    // Recorded while enabled but not flushed: switching off must drop it. The next request comes
    // while nothing is recorded. Switching on again starts a new generation, so the earlier report
    // no longer counts as current.
    at.collector.recordRequest("GET", "/api/v1/status", 200);
    at.collector.setEnabled(false);
    at.collector.recordRequest("GET", "/api/v1/status", 200);
    at.collector.setEnabled(true);
    at.collector.flush();
    QVERIFY(at.summary.isEmpty() && !at.collector.isCurrentGeneration(at.lastGeneration));
}

void ApiRecordsTest::boundsItsCounts()
{
    Statistics at;
    // 131 different statuses, of which 128 are reported. The other 3 go to _overflow without a
    // status of their own.
    for (int status = 400; status < 531; ++status)
        at.collector.recordRequest("GET", "/api/v1/status", status);
    // A status that is known already is still counted under its own name after the limit has been
    // reached.
    at.collector.recordRequest("GET", "/api/v1/status", 400);
    at.collector.flush();
    QCOMPARE(at.reports.size(), 128);
    QCOMPARE(at.summary,
             QStringList({"0", "/api/v1/status GET 1 400", "/api/v1/_overflow OTHER 3 0"}));
}

void ApiRecordsTest::listsChanges()
{
    // Starts with 10 as the latest number, so there are changes to list without a session.
    const McpSessions sessions(10);
    COMPARE_REPLY(sessions.changes(3), 200,
                  "{'sinceSeq': '3', 'latestSeq': '10', 'changedResources': ["
                  "'zentrix-mcp://current-preset', 'zentrix-mcp://port-names', "
                  "'zentrix-mcp://status', 'zentrix-mcp://document-snapshot', "
                  "'zentrix-mcp://document-snapshot-with-port-options']}");
    COMPARE_REPLY(sessions.changes(9), 200, "{'changedResources': ['zentrix-mcp://port-names']}");
    // A number beyond the latest gives an empty list; it must not wrap around to the beginning.
    COMPARE_REPLY(sessions.changes(~quint64(0)), 200, "{'changedResources': []}");
}

void ApiRecordsTest::forgetsIdleSessions()
{
    qint64 now = 0;
    McpSessions sessions(0, [&now] { return now; });
    const QString id = sessions.add().body["sessionId"].toString();
    // Exactly 60,000 is still in time, and the poll renews the session: the next one succeeds
    // 120,000 after it was added. One millisecond more than 60,000 ends it.
    now += 60'000;
    // Without a wait the poll returns at once and doesn't count as timed out, unlike the one below
    // that waits for 1 ms in vain.
    COMPARE_REPLY(sessions.poll(id, 0, 0ms), 200, "{'timedOut': false}");
    now += 60'000;
    COMPARE_REPLY(sessions.poll(id, 0, 1ms), 200, "{'timedOut': true, 'changedResources': []}");
    now += 60'001;
    COMPARE_REPLY(sessions.subscribe(id, {}), 404, "{'error': 'Unknown MCP session.'}");
}

void ApiRecordsTest::describesEvents_data()
{
    QTest::addColumn<int>("type");
    // In 0x00'3C'92'19 the event is 0x19 = 25, the status 0x92 = 146 with channel 2, the note 0x3C
    // = 60 and the velocity 0, which makes a note_off of a note-on status.
    QTest::addColumn<quint64>("data"); // the first byte last
    QTest::addColumn<QByteArray>("expected");
    const auto row = [](const char *name, int type, quint64 data, const QByteArray &members) {
        QTest::newRow(name) << type << data
                            << "{'ticks': '7', 'direction': 'output', " + members + '}';
    };
    const QByteArray midi = "'type': 'midi_event_processed', 'midi': ";
    // clang-format off
    row("silent note", 0, 0x00'3C'92'19, midi + "{'type': 'note_off', 'event': 25, 'status': 146, 'data': [60, 0], 'channel': 2, 'note': 60, 'velocity': 0}");
    // The data bytes are 0 and 64, the lower seven bits first: 64 * 128 + 0 = 8192, the middle of
    // the range.
    row("pitch bend", 0, 0x40'00'E0'0E, midi + "{'type': 'pitch_bend', 'event': 14, 'status': 224, 'data': [0, 64], 'channel': 0, 'value': 8192}");
    // The type isn't known, but the MIDI bytes are told nevertheless. A clock message has no
    // channel, so that member is absent.
    row("unknown type", 7, 0xF8'0F, "'type': 'invalid', 'midi': {'type': 'clock', 'event': 15, 'status': 248, 'data': [0, 0]}");
    // The lower 32 bits are the index, the upper ones the value. It is read as unsigned and given
    // as a text.
    row("parameter", 3, 0xFFFFFFFF'00000005, "'type': 'set_param_event_processed', 'paramIndex': 5, 'value': '4294967295'");
    row("overflow", 4, 0, "'type': 'overflow'");
    row("losses", 6, 0x00000002'00000001, "'type': 'overflow_summary', 'overflowInEvents': 1, 'overflowOutEvents': 2");
    // clang-format on
}

void ApiRecordsTest::describesEvents()
{
    QFETCH(int, type);
    QFETCH(quint64, data);
    QFETCH(QByteArray, expected);
    // Compares whole objects rather than with includes(), so an additional member fails as well.
    // The 7 becomes ticks and the 2 the direction 'output'.
    QCOMPARE(apiMonitorEventJson({7, static_cast<qint16>(type), 2, data}),
             json(expected).toObject());
}

QTEST_GUILESS_MAIN(ApiRecordsTest)
#include "api_records_test.moc"
