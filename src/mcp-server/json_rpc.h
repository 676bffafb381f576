#pragma once

#include "core/compact_json.h"

#include <optional>

// JSON-RPC 2.0 on standard input and output, one message a line. Only the main thread reads; any
// thread may write.

enum class RpcErrorCode {
    ParseError = -32700,
    InvalidRequest = -32600,
    MethodNotFound = -32601,
    InvalidParams = -32602,
};

struct RpcError {
    RpcErrorCode code;
    QString message;
    QJsonValue data = QJsonValue::Null;
};

constexpr char invalidJsonPayload[] = "Invalid JSON payload.";

// The client's next message; none at the end of input. A line on the way that is no JSON object is
// answered with an error.
std::optional<QJsonObject> readMessage();

void writeJsonRpcResult(const QJsonValue &id, const QJsonObject &result);
void writeJsonRpcError(const QJsonValue &id, const RpcError &error);
void writeJsonRpcRequest(int id, const QString &method, const QJsonObject &params);
void writeJsonRpcNotification(const QString &method, const QJsonObject &params);

std::optional<QJsonObject> parseJsonObject(const QByteArray &bytes);

// Reads a JSON number, or the decimal text in which sequence numbers travel.
std::optional<quint64> jsonToUInt64(const QJsonValue &value);
// A string as it is, a whole number from 0 up as its digits, anything else as the empty text.
QString jsonToDecimalText(const QJsonValue &value);
