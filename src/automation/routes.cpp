/*
 * Holds the table of the local API's paths and the functions that answer them. Each function reads
 * its query or body and refuses bad input first, and then either runs a handler in the editor or
 * asks the sessions or the account directly. The templates build such functions from a handler
 * given at compile time, so the table needs only plain function pointers.
 */
#include "automation/routes.h"

#include "automation/api_editor.h"
#include "automation/api_run.h"
#include "automation/device_connect.h"
#include "automation/device_scan.h"
#include "automation/document_snapshot.h"
#include "automation/port_names_api.h"
#include "automation/preset_patch.h"
#include "automation/status_json.h"
#include "mcp-common/pipe_address.h"

#include <QJsonDocument>

namespace {

constexpr int usualGroups = 50;
constexpr int usualPoll = 30'000, longestPoll = 60'000; // ms

// Reads the numbers of a query, and remembers the first that is bad.
struct QueryNumbers {
    // Only a reference, so the request must outlive this reader.
    const ApiRequest &request;
    QString problem = {};

    // Without `otherwise`, a missing number is a bad one.
    int number(const QString &name, int otherwise = -1)
    {
        // The default takes the same way as a given text. A missing "slot" becomes "-1" and is
        // refused as negative, while a missing "maxGroups" becomes "50" and passes.
        const QString text = request.query.value(name, QString::number(otherwise));
        const std::optional<int> number = apiReadNonNegativeInt(text);
        check(number.has_value(), name);
        // A bad number reads as 0, so callers must look at `problem` before they use any result.
        return number.value_or(0);
    }
    quint64 sinceSeq()
    {
        bool isNumber = false;
        // Here a missing number is good and means 0. It has its own method because sequence
        // numbers need 64 bits.
        const quint64 number = request.query.value("sinceSeq", "0").toULongLong(&isNumber);
        check(isNumber, "sinceSeq");
        return number;
    }
    void check(bool isGood, const QString &name)
    {
        if (!isGood && problem.isEmpty())
            problem = notNonNegativeText(name + " query parameter");
    }
};

// The shapes that several routes have

template <ApiReply (*handler)(ApiEditor &)> ApiReply reads(ApiRun &run, const ApiRequest &)
{
    return run.inEditor(handler);
}

// Checks only that the address is well formed, before the editor is involved. Nothing here tells
// whether the document has such a cell.
template <ApiReply (*handler)(ApiEditor &, Cell)>
ApiReply readsPipe(ApiRun &run, const ApiRequest &request)
{
    if (!request.query.contains("address"))
        return badRequest("address query parameter must contain a JSON array of coordinate pairs.");
    const Result<PipeAddressSegment> address = parseSinglePipeAddress(request.query["address"]);
    if (!address)
        return badRequest(address.error());
    const Cell cell{address->row, address->column};
    return run.inEditor([cell](ApiEditor &editor) { return handler(editor, cell); });
}

template <typename Answer> ApiReply withBody(const ApiRequest &request, Answer answer)
{
    // Text that is not JSON gives a null document, so broken JSON and a valid array get the same
    // refusal.
    const QJsonDocument body = QJsonDocument::fromJson(request.body);
    return body.isObject() ? answer(body.object())
                           : badRequest("Request body must be a JSON object.");
}

template <ApiReply (*handler)(ApiEditor &, const QJsonObject &)>
ApiReply asks(ApiRun &run, const ApiRequest &request)
{
    return withBody(request, [&run](const QJsonObject &body) {
        // The body is captured by value because the reference belongs to a temporary of withBody.
        return run.inEditor([body](ApiEditor &editor) { return handler(editor, body); });
    });
}

// Calls the handler straight on this thread, not in the editor, which works because McpSessions
// does its own locking.
template <ApiReply (*handler)(McpSessions &, const QString &id, const QJsonObject &)>
ApiReply ofSession(ApiRun &run, const ApiRequest &request)
{
    return withBody(request, [&run](const QJsonObject &body) {
        // A missing id or one that is not a string gives empty text and is refused below. longPoll
        // trims its id too, so both find the same session.
        const QString id = body["sessionId"].toString().trimmed();
        return id.isEmpty() ? badRequest("sessionId must be a non-empty string.")
                            : handler(run.sessions, id, body);
    });
}

// Editor and account

ApiReply health(ApiRun &, const ApiRequest &) { return apiOk(); }

// The body is passed on as raw bytes, without the check for a JSON object that withBody makes.
ApiReply renew(ApiRun &run, const ApiRequest &request)
{
    return apiRenewAuguryCredentials(run.account, request.body);
}

ApiReply status(ApiRun &run, const ApiRequest &)
{
    // Read here on the worker, before the editor is asked, and then added to the editor's reply.
    const bool isSignedIn = run.account.isSignedIn();
    return run.inEditor(apiStatus).with("signedIn", isSignedIn);
}

// Probes

ApiReply apiProbeSlots(ApiEditor &editor) { return editor.probes.list(); }

// A free function around the method, since `asks` takes a function pointer as its template
// argument.
ApiReply apiSetProbeSlot(ApiEditor &editor, const QJsonObject &body)
{
    return editor.probes.set(body);
}

ApiReply probeEvents(ApiRun &run, const ApiRequest &request)
{
    QueryNumbers query{request};
    const int slot = query.number("slot");
    const quint64 sinceSeq = query.sinceSeq();
    const int maxGroups = query.number("maxGroups", usualGroups);
    // Must come before the test for zero: a malformed "maxGroups" also reads as 0 and would get
    // the wrong message.
    if (!query.problem.isEmpty())
        return badRequest(query.problem);
    if (maxGroups == 0)
        return badRequest("maxGroups query parameter must be greater than zero.");
    return run.inEditor(
        [=](ApiEditor &editor) { return editor.probes.events(slot, sinceSeq, maxGroups); });
}

// Changes and sessions

ApiReply allChanges(ApiRun &run, const ApiRequest &request)
{
    QueryNumbers query{request};
    const quint64 sinceSeq = query.sinceSeq();
    return query.problem.isEmpty() ? run.sessions.changes(sinceSeq) : badRequest(query.problem);
}

ApiReply addSession(ApiRun &run, const ApiRequest &) { return run.sessions.add(); }

// An empty array is accepted and subscribes to all resources, as an empty set does in McpSessions.
ApiReply subscribe(McpSessions &sessions, const QString &id, const QJsonObject &body)
{
    const QJsonValue subscribed = body["subscribedUris"];
    if (!subscribed.isArray())
        return badRequest("subscribedUris must be an array.");
    QSet<QString> uris;
    for (const QJsonValue &uri : subscribed.toArray()) {
        // An entry that is not a string has empty text here, so this one test refuses it too.
        if (uri.toString().trimmed().isEmpty())
            return badRequest("subscribedUris entries must be non-empty strings.");
        // Kept untrimmed, although the test above trims. The set drops duplicates, but the reply
        // repeats the array just as it was sent.
        uris << uri.toString();
    }
    const ApiReply reply = sessions.subscribe(id, uris);
    return reply.status == HttpStatus::Ok ? reply.with("subscribedUris", subscribed) : reply;
}

ApiReply longPoll(ApiRun &run, const ApiRequest &request)
{
    if (!request.query.contains("sessionId"))
        return badRequest("sessionId query parameter is required.");
    const QString id = request.query["sessionId"].trimmed();
    if (id.isEmpty())
        return badRequest("sessionId query parameter must be non-empty.");
    QueryNumbers query{request};
    const quint64 sinceSeq = query.sinceSeq();
    // A long timeout is cut, not refused: 90000 becomes 60000, and a missing one is 30000. Zero is
    // allowed.
    const int timeout = std::min(query.number("timeoutMs", usualPoll), longestPoll);
    if (!query.problem.isEmpty())
        return badRequest(query.problem);
    // May hold this worker for the whole timeout. It does not go through the editor, which
    // therefore stays free meanwhile.
    return run.sessions.poll(id, sinceSeq, std::chrono::milliseconds(timeout));
}

// The body is unused, but the parameter is needed to fit the handler type of ofSession.
ApiReply removeSession(McpSessions &sessions, const QString &id, const QJsonObject &)
{
    return sessions.remove(id);
}

using enum Route::Flag;

// clang-format off
constexpr Route routes[] = {
    {"GET",  "/healthz",                              health,                        Open             },
    {"POST", "/api/v1/account/augury/renew",          renew,                         NoStore | Unnamed},
    {"GET",  "/api/v1/status",                        status,                        0                },
    {"GET",  "/api/v1/probe-slots",                   reads<apiProbeSlots>,          0                },
    {"POST", "/api/v1/probe-slots",                   asks<apiSetProbeSlot>,         Reported         },
    {"GET",  "/api/v1/probe-events",                  probeEvents,                   0                },
    {"GET",  "/api/v1/current-preset",                reads<apiCurrentPreset>,       0                },
    {"GET",  "/api/v1/mcp-resource-changes",          allChanges,                    Poll             },
    {"POST", "/api/v1/mcp-sessions/register",         addSession,                    Reported         },
    {"POST", "/api/v1/mcp-sessions/subscriptions",    ofSession<subscribe>,          0                },
    {"GET",  "/api/v1/mcp-sessions/resource-changes", longPoll,                      Poll             },
    {"POST", "/api/v1/mcp-sessions/delete",           ofSession<removeSession>,      0                },
    {"GET",  "/api/v1/port-names",                    reads<apiPortNames>,           0                },
    {"GET",  "/api/v1/available-devices",             reads<apiAvailableDevices>,    0                },
    {"POST", "/api/v1/apply-preset-patch",            asks<apiApplyPresetPatch>,     Reported         },
    {"POST", "/api/v1/connect-assessment",            asks<apiConnectAssessment>,    0                },
    {"POST", "/api/v1/connect",                       asks<apiConnect>,              Reported         },
    {"POST", "/api/v1/set-port-names",                asks<apiSetPortNames>,         Reported         },
    {"GET",  "/api/v1/document-snapshot",             reads<apiDocumentSnapshot>,    0                },
    {"GET",  "/api/v1/document-snapshot-with-port-options",
                                                      reads<apiDocumentSnapshotWithPortOptions>, 0    },
    {"GET",  "/api/v1/pipe-port-options",             readsPipe<apiPipePortOptions>, 0                },
    {"GET",  "/api/v1/pipe-mappings",                 readsPipe<apiPipeMappings>,    0                },
};
// clang-format on

} // namespace

// The table is constant and lives as long as the program, so the span may be kept.
std::span<const Route> apiRoutes() { return routes; }
