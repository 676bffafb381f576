#include "mcp-server/json_rpc.h"

#include <cmath>
#include <cstdio>
#include <memory>
#include <mutex>

namespace {

std::mutex outputMutex;

// The next line that is not empty, without its line end.
std::optional<QByteArray> readStdinLine()
{
    QByteArray line;
    while (line.isEmpty()) {
        char *bytes = nullptr;
        size_t capacity = 0;
        const ssize_t length = getline(&bytes, &capacity, stdin);
        const std::unique_ptr<char, void (*)(void *)> owner(bytes, std::free);
        if (length < 0)
            return {};
        line = QByteArray(bytes, int(length));
        for (const char lineEnd : {'\n', '\r'}) {
            if (line.endsWith(lineEnd))
                line.chop(1);
        }
    }
    return line;
}

void writeJsonLine(QJsonObject message)
{
    message.insert("jsonrpc", "2.0");
    const QByteArray line = compactJson(message) + '\n';
    const std::lock_guard lock(outputMutex);
    std::fwrite(line.constData(), 1, line.size(), stdout);
    std::fflush(stdout);
}

} // namespace

std::optional<QJsonObject> readMessage()
{
    while (const auto line = readStdinLine()) {
        if (const auto message = parseJsonObject(*line))
            return message;
        writeJsonRpcError(QJsonValue::Null, {RpcErrorCode::ParseError, invalidJsonPayload});
    }
    return {};
}

void writeJsonRpcResult(const QJsonValue &id, const QJsonObject &result)
{
    writeJsonLine({
        {"id",     id    },
        {"result", result}
    });
}

void writeJsonRpcError(const QJsonValue &id, const RpcError &error)
{
    const QJsonObject object{
        {"code",    int(error.code)},
        {"message", error.message  },
        {"data",    error.data     }
    };
    writeJsonLine({
        {"id",    id    },
        {"error", object}
    });
}

void writeJsonRpcRequest(int id, const QString &method, const QJsonObject &params)
{
    writeJsonLine({
        {"id",     id    },
        {"method", method},
        {"params", params}
    });
}

void writeJsonRpcNotification(const QString &method, const QJsonObject &params)
{
    writeJsonLine({
        {"method", method},
        {"params", params}
    });
}

std::optional<QJsonObject> parseJsonObject(const QByteArray &bytes)
{
    const QJsonDocument document = QJsonDocument::fromJson(bytes);
    return document.isObject() ? std::optional(document.object()) : std::nullopt;
}

std::optional<quint64> jsonToUInt64(const QJsonValue &value)
{
    if (value.isString()) {
        bool ok = false;
        const quint64 number = value.toString().toULongLong(&ok);
        return ok ? std::optional(number) : std::nullopt;
    }
    const double number = value.toDouble(-1);
    if (number < 0 || number >= 0x1p64 || number != std::floor(number))
        return {};
    return quint64(number);
}

QString jsonToDecimalText(const QJsonValue &value)
{
    if (value.isString())
        return value.toString();
    const auto number = jsonToUInt64(value);
    return number ? QString::number(*number) : QString();
}
