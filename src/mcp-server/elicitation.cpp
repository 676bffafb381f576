#include "mcp-server/elicitation.h"

#include "mcp-server/dispatcher.h"
#include "mcp-server/json_rpc.h"
#include "mcp-server/payloads.h"

namespace {

// The wait for a question is nested in the waits of those before it, so the stack needs a limit.
constexpr size_t maxOpenQuestions = 100;

struct Question {
    QString message, title, description;
    QVector<Choice> choices;
    QString unanswered; // the error, if the client gives neither an answer nor a reason
};

struct Answer {
    QString action, selection;
};

// Empty at the end of input. A response to an outer question is kept for that question's wait.
QJsonObject awaitClientResponse(int id, SessionState &state)
{
    auto &awaited = state.awaitedResponses;
    awaited.emplace(id, std::nullopt);
    while (!awaited[id]) {
        const auto message = readMessage();
        if (!message)
            break;
        const auto question = awaited.find(message->value("id").toInt());
        if (!message->value("method").toString().isEmpty())
            dispatchMessage(*message, state);
        else if (question != awaited.end() && !question->second)
            question->second = message;
    }
    return awaited.extract(id).mapped().value_or(QJsonObject());
}

QJsonObject requestElicitation(const QJsonObject &params, SessionState &state)
{
    if (state.awaitedResponses.size() >= maxOpenQuestions)
        return {};
    // "initialize" starts the ids over, also while questions are open.
    while (state.awaitedResponses.contains(state.nextRequestId))
        ++state.nextRequestId;
    const int id = state.nextRequestId++;
    writeJsonRpcRequest(id, "elicitation/create", params);
    return awaitClientResponse(id, state);
}

QJsonObject selectionSchema(const Question &question)
{
    QJsonArray options;
    for (const Choice &choice : question.choices)
        options << QJsonObject{
            {"const", choice.value},
            {"title", choice.title}
        };
    const QJsonObject selection{
        {"type",        "string"            },
        {"title",       question.title      },
        {"description", question.description},
        {"oneOf",       options             }
    };
    const QJsonObject properties{
        {"selection", selection}
    };
    return {
        {"type",                 "object"               },
        {"additionalProperties", false                  },
        {"properties",           properties             },
        {"required",             QJsonArray{"selection"}}
    };
}

ToolStep<Answer> ask(const ToolCall &call, const Question &question)
{
    const QJsonObject params{
        {"mode",            "form"                   },
        {"message",         question.message         },
        {"requestedSchema", selectionSchema(question)}
    };
    const QJsonObject response = requestElicitation(params, call.state);
    if (const QJsonValue result = response["result"]; result.isObject())
        return Answer{result["action"].toString(), result["content"]["selection"].toString()};

    const QJsonObject error = response["error"].toObject();
    const QString reason = error["message"].toString();
    return failed(buildToolError(call.tool, reason.isEmpty() ? question.unanswered : reason,
                                 "elicitation_request_failed", error));
}

// None if the answer names nothing that was offered.
std::optional<DeviceSelection> selectionOf(const Answer &answer, const Choice &extra,
                                           const QJsonArray &devices)
{
    if (answer.action == "decline" || answer.action == "cancel")
        return DeviceSelection{SelectionOutcome::Cancelled};
    if (answer.action != "accept")
        return {};
    const QString selection = answer.selection.trimmed();
    if (selection == extra.value)
        return DeviceSelection{SelectionOutcome::Extra};
    for (const QJsonValue &device : devices) {
        if (selection == deviceSelector(device.toObject()))
            return DeviceSelection{SelectionOutcome::Device, device["serial"].toString(),
                                   device["name"].toString()};
    }
    return {};
}

} // namespace

ToolStep<DeviceSelection> elicitDeviceSelection(const ToolCall &call,
                                                const DeviceQuestion &question,
                                                const QJsonArray &devices)
{
    QVector<Choice> choices;
    for (const QJsonValue &device : devices)
        choices << Choice{deviceSelector(device.toObject()), deviceLabel(device.toObject())};
    choices << question.extra;

    const auto answer =
        ask(call, {question.message, "Device selection", question.prompt, choices,
                   "The client did not complete the device-selection elicitation."});
    if (!answer)
        return failed(answer.error());
    if (const auto selection = selectionOf(*answer, question.extra, devices))
        return *selection;
    return failed(buildToolError(call.tool,
                                 "The client returned an invalid device-selection response.",
                                 "invalid_elicitation_response"));
}

ToolStep<bool> elicitReplacement(const ToolCall &call, const QJsonObject &device)
{
    const Choice proceed{"continue", "Continue"}, cancel{"cancel", "Cancel"};
    const Question question{
        .message = QString("Connecting to %1 would replace the current offline document. Continue "
                           "to  the downloaded preset, or cancel so the current document stays "
                           "untouched and can be saved manually first.")
                       .arg(deviceLabel(device)),
        .title = "Connect action",
        .description = "Choose Continue to replace the offline document with the device preset, or "
                       "Cancel to keep the current document untouched.",
        .choices = {proceed, cancel},
        .unanswered = "The client did not complete the destructive connect confirmation prompt.",
    };
    return ask(call, question).map([&](const Answer &answer) {
        return answer.action == "accept" && answer.selection == proceed.value;
    });
}
