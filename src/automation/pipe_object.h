#pragma once

#include "core/result.h"
#include "model/preset/midi_pipeline_table_model.h"

#include <QJsonArray>
#include <QJsonObject>

class IPipeContext;
class PipelineModel;

// How the local API names a pipe of the document, and how it describes one.

struct AddressedPipe {
    Cell cell;
    pipe_id_t id;
    pipe_t record;
};

QJsonArray apiAddress(Cell cell);
Result<Cell> apiParseAddress(const QJsonValue &address); // the cell need not hold a pipe

bool isDocumentRow(const PipelineModel &document, int row);
Result<> checkPipelineRow(const PipelineModel &document, int row);
constexpr char rowOutOfRange[] = "Pipe address row is out of range.",
               columnOutOfRange[] = "Pipe address column is out of range.";

Result<AddressedPipe> apiResolvePipe(const PipelineModel &document, Cell cell);
Result<AddressedPipe> apiResolvePipeAddress(const PipelineModel &document,
                                            const QJsonValue &address);

// As in a preset, but with its address, without its product, and with empty members too.
Result<QJsonObject> apiPipeJson(const PipelineModel &document, Cell cell,
                                const IPipeContext &context);
