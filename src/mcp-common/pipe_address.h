#pragma once

#include "core/result.h"

#include <QJsonArray>
#include <QVector>

// How the local API and the MCP server name a pipe: [[3,0]] is row 3, column 0. The form has room
// for several segments, but only an address of one names a pipe today.
struct PipeAddressSegment {
    int row, column;
    bool operator==(const PipeAddressSegment &) const = default;
};
using PipeAddress = QVector<PipeAddressSegment>;

// These check the form, not whether there is such a pipe. A failure is a sentence for the client.
Result<PipeAddress> parsePipeAddressValue(const QJsonValue &value);
Result<PipeAddress> parsePipeAddress(const QString &text);
Result<PipeAddressSegment> parseSinglePipeAddressValue(const QJsonValue &value);
Result<PipeAddressSegment> parseSinglePipeAddress(const QString &text);

QJsonArray pipeAddressToJson(const PipeAddress &address);
QJsonArray makePipeAddress(int row, int column);
QString formatPipeAddress(const PipeAddress &address);
