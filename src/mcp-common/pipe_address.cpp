#include "mcp-common/pipe_address.h"

#include <QJsonDocument>

namespace {

Result<PipeAddressSegment> parseSegment(const QJsonValue &value, int index)
{
    const auto refuse = [index](const char *text) { return failed(QString(text).arg(index)); };
    if (!value.isArray())
        return refuse("Pipe address segment %1 must be an array.");
    const QJsonArray pair = value.toArray();
    if (pair.size() != 2)
        return refuse("Pipe address segment %1 must contain exactly two coordinates.");
    // toInt() gives its default for fractions and for numbers beyond 32 bits too.
    const PipeAddressSegment segment{pair[0].toInt(-1), pair[1].toInt(-1)};
    if (segment.row < 0)
        return refuse("Pipe address row at segment %1 must be a non-negative integer.");
    if (segment.column < 0)
        return refuse("Pipe address column at segment %1 must be a non-negative integer.");
    return segment;
}

Result<PipeAddressSegment> onlySegment(const PipeAddress &address)
{
    if (address.size() != 1)
        return failed("Pipe address must contain exactly one segment in the current build.");
    return address.first();
}

} // namespace

Result<PipeAddress> parsePipeAddressValue(const QJsonValue &value)
{
    if (!value.isArray())
        return failed("Pipe address must be an array of coordinate pairs.");
    const QJsonArray segments = value.toArray();
    if (segments.isEmpty())
        return failed("Pipe address must contain at least one segment.");

    PipeAddress address;
    for (const QJsonValue element : segments) {
        const auto segment = parseSegment(element, address.size());
        if (!segment)
            return failed(segment.error());
        address.append(*segment);
    }
    return address;
}

Result<PipeAddress> parsePipeAddress(const QString &text)
{
    const QJsonDocument json = QJsonDocument::fromJson(text.toUtf8());
    if (!json.isArray())
        return failed("Pipe address must contain a JSON array of coordinate pairs.");
    return parsePipeAddressValue(json.array());
}

Result<PipeAddressSegment> parseSinglePipeAddressValue(const QJsonValue &value)
{
    return parsePipeAddressValue(value).and_then(onlySegment);
}

Result<PipeAddressSegment> parseSinglePipeAddress(const QString &text)
{
    return parsePipeAddress(text).and_then(onlySegment);
}

QJsonArray pipeAddressToJson(const PipeAddress &address)
{
    QJsonArray segments;
    for (const auto [row, column] : address)
        segments.append(QJsonArray{row, column});
    return segments;
}

QJsonArray makePipeAddress(int row, int column)
{
    const PipeAddressSegment segment{row, column};
    return pipeAddressToJson({segment});
}

QString formatPipeAddress(const PipeAddress &address)
{
    return QJsonDocument(pipeAddressToJson(address)).toJson(QJsonDocument::Compact);
}
