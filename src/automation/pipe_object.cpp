/*
 * Translates between the JSON addresses of the local API and cells of the document, and looks up
 * the pipe in a cell. The checks build on each other: the row must exist, then be a pipeline, and
 * only then is its column count asked for. A failure is handed up as text through each Result, so
 * callers can pass it on as it is.
 */
#include "automation/pipe_object.h"

#include "mcp-common/pipe_address.h"
#include "model/document/pipeline_model.h"
#include "model/files/preset_json_export.h"

QJsonArray apiAddress(Cell cell) { return makePipeAddress(cell.row, cell.column); }

// Judges only the form of the address, so a cell far outside the document still parses.
Result<Cell> apiParseAddress(const QJsonValue &address)
{
    return parseSinglePipeAddressValue(address).map([](PipeAddressSegment segment) {
        return Cell{segment.row, segment.column};
    });
}

bool isDocumentRow(const PipelineModel &document, int row)
{
    return row >= 0 && row < document.table().getRowCount();
}

Result<> checkPipelineRow(const PipelineModel &document, int row)
{
    if (!isDocumentRow(document, row))
        return failed(rowOutOfRange);
    if (document.table().getRowType(row) != MidiPipelineTableModel::PipelineRow)
        return failed("Pipe address row does not reference a pipeline.");
    return {};
}

Result<AddressedPipe> apiResolvePipe(const PipelineModel &document, Cell cell)
{
    if (const Result<> row = checkPipelineRow(document, cell.row); !row)
        return failed(row.error());
    if (cell.column < 0 || cell.column >= document.table().getColumnCount(cell.row))
        return failed(columnOutOfRange);
    const pipe_id_t id = document.table().getPipeIdAt(cell);
    // The record is held by value, so it is a snapshot that does not follow later edits.
    return AddressedPipe{cell, id, document.getPipeById(id)};
}

Result<AddressedPipe> apiResolvePipeAddress(const PipelineModel &document,
                                            const QJsonValue &address)
{
    return apiParseAddress(address).and_then(
        [&document](Cell cell) { return apiResolvePipe(document, cell); });
}

Result<QJsonObject> apiPipeJson(const PipelineModel &document, Cell cell,
                                const IPipeContext &context)
{
    const Result<AddressedPipe> pipe = apiResolvePipe(document, cell);
    if (!pipe)
        return failed(pipe.error());
    Result<QJsonObject> json = exportPipeJson(
        pipe->record, document.getMappings().mappingsOfPipe(pipe->id), cell.column == 0, context);
    if (!json)
        return json;
    json->insert("address", apiAddress(cell));
    // Present only when true: clients must take a missing "broken" as false.
    if (pipe->record.isBroken())
        json->insert("broken", true);
    return json;
}
