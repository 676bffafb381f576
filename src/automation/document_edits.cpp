/*
 * Each handler here builds an EditRequest from the body, reads the members it needs and asks for
 * the refusal before it touches the document, so a bad member or another revision changes nothing.
 * What the document itself forbids is refused next, with a text for each case. Inserting and
 * duplicating are tried on a Preview first, since their outcome shows only afterwards; the same
 * helper then runs on the open document. Success replies are built after the change and so carry
 * the new revision.
 */
#include "automation/document_edits.h"

#include "automation/api_editor.h"
#include "automation/document_snapshot.h"
#include "automation/edit_request.h"
#include "automation/pipe_object.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_kind.h"
#include "model/document/apply_pipe_json.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_json.h"
#include "model/text_limits.h"

namespace {

// A copy to try an edit on, of which no device hears.
struct Preview {
    explicit Preview(const PipelineModel &original) : document(original.content(), steps, noDevice)
    {}

    // Declared before the document because its constructor is given this and the undo stack:
    // members are built in the order of declaration and destroyed in reverse, so both outlast the
    // model.
    DummySync noDevice;
    QUndoStack steps;
    PipelineModel document;
};

// `what` is "Pipe" or "Mapping".
std::optional<ApiReply> refuseWithoutRoom(const EditRequest &request, const QString &what,
                                          int required, int used, int maximum)
{
    // Filling the limit exactly is allowed: with 125 used and a maximum of 128, 3 more pass and 4
    // are refused.
    if (used + required <= maximum)
        return {};
    // `what` also forms the keys, so "Pipe" gives requiredPipeCount, usedPipeCount and
    // maxPipeCount; changing the word changes the reply that clients read.
    return request
        .refuse(QString("Requested duplication would exceed the %1 capacity limit.")
                    .arg(what.toLower()))
        .with("required" + what + "Count", required)
        .with("used" + what + "Count", used)
        .with("max" + what + "Count", maximum);
}

// Checks the row before its contents are counted, then the room for pipes, then the room for
// mappings. The first shortage is the one reported.
std::optional<ApiReply> refuseDuplication(const EditRequest &request, const PipelineModel &document,
                                          int row, bool withMappings)
{
    const MidiPipelineTableModel &table = document.table();
    if (!isDocumentRow(document, row))
        return request.refuse("row is out of range.");
    if (table.getRowType(row) != MidiPipelineTableModel::PipelineRow)
        return request.refuse("row does not reference a pipeline.");
    if (auto refusal = refuseWithoutRoom(request, "Pipe", table.getColumnCount(row),
                                         document.getPipes().usedCount(), document.pipeCapacity()))
        return refusal;
    const MidiMappings &mappings = document.getMappings();
    int required = 0;
    // Without mappings the loop does not run and `required` stays 0, so the check below asks for
    // no extra room.
    for (int column = 0; withMappings && column < table.getColumnCount(row); ++column)
        required += std::ssize(mappings.mappingsOfPipe(table.getPipeIdAt({row, column})));
    return refuseWithoutRoom(request, "Mapping", required, mappings.countMappings(),
                             mappings.maxMappings());
}

// Success is judged by the number of pipes, because the call's own result is not looked at. With
// 10 pipes in use and a row of 3, exactly 13 must be in use afterwards. The expected number has to
// be taken before the duplication, which changes both counts.
bool duplicatesWhole(PipelineModel &document, int row, bool withMappings)
{
    const int expected = document.getPipes().usedCount() + document.table().getColumnCount(row);
    document.duplicatePipeline(row, withMappings);
    return document.getPipes().usedCount() == expected;
}

// For a pipe that joins an existing row. Column 0 belongs to the row's source, so places begin at
// 1. They end at the output if there is one, else just past the last pipe: in a row of 4 with its
// output at column 3, columns 1 to 3 are accepted; without an output, 1 to 4.
Result<> checkPlaceInRow(const PipelineModel &document, const pipe_t &pipe, Cell cell)
{
    if (const Result<> row = checkPipelineRow(document, cell.row); !row)
        return row;
    const int end = document.table().getColumnCount(cell.row);
    const std::optional<int> output = document.table().findPipeOfType(cell.row, kind::output);
    if (pipe.kind() == kind::output && output)
        return failed("Pipe address row already contains an output pipe.");
    // Past this check a new output stands at `end`, and the row has no output yet, so the range
    // below lets it through.
    if (pipe.kind() == kind::output && cell.column != end)
        return failed("Output pipes must be inserted at the end of a pipeline.");
    if (cell.column < 1 || cell.column > output.value_or(end))
        return failed(columnOutOfRange);
    return {};
}

// Decides whether the pipe starts a row of its own or joins one. A generator starts a row, unless
// it has a modifier mode and the address is a later column of an existing row; then it is placed
// like an ordinary pipe.
Result<> checkPlace(const PipelineModel &document, const pipe_t &pipe, Cell cell)
{
    const bool isModifier =
        pipe_has_modifier_mode(pipe) && cell.column != 0 && isDocumentRow(document, cell.row);
    if (!pipe_is_generator(pipe) || isModifier)
        return checkPlaceInRow(document, pipe, cell);
    // The row count itself is a valid row here and means appending: with 5 rows, 0 to 5 are
    // accepted.
    if (cell.row < 0 || cell.row > document.table().getRowCount())
        return failed(rowOutOfRange);
    if (cell.column != 0)
        return failed("Event source pipes must be inserted at column 0.");
    return {};
}

bool inserts(PipelineModel &document, const pipe_t &pipe, Cell cell)
{
    return document.addNewPipe({pipe, {}, {}}, document.index(cell), true).isValid();
}

// Tries the insertion on a copy and looks for three failures: the model takes no pipe at the cell,
// the pipeline check rejects the resulting pipes, or the new pipe itself ends up broken. The open
// document and its undo history stay as they are.
Result<> previewInsertion(const PipelineModel &original, const pipe_t &pipe, Cell cell)
{
    const QString broken = "Requested pipe insertion would create a broken pipe state";
    Preview preview(original);
    if (!inserts(preview.document, pipe, cell))
        return failed("Requested pipe insertion is not allowed.");
    if (const auto status = MidiPipeline::check(preview.document.getPipes());
        status != MidiPipeline::Ok)
        return failed(QString("%1 (%2).").arg(broken, pipeline_status_text(status)));
    if (preview.document.table().getPipeAt(cell).isBroken())
        return failed(broken + '.');
    return {};
}

// The place is checked with the pipe as its type name yields it, before the parameters are read,
// so a wrong address is reported ahead of wrong parameters. The pipe with its parameters is then
// previewed and finally inserted.
ApiReply insertPipe(ApiEditor &editor, const EditRequest &request, Cell cell, const QString &type,
                    const QJsonObject &parameters)
{
    PipelineModel &document = editor.document();
    const std::optional<pipe_t> usual = pipeFromTypeName(type);
    if (!usual)
        return request.refuse(QString("Unknown pipe type \"%1\".").arg(type));
    if (const Result<> place = checkPlace(document, *usual, cell); !place)
        return request.refuse(place.error());
    const Result<pipe_t> pipe =
        importPipeParametersJson(*usual, parameters, cell.column == 0, editor.pipeContext());
    if (!pipe)
        return request.refuse(pipe.error()).with("type", type);
    if (const Result<> previewed = previewInsertion(document, *pipe, cell); !previewed)
        return request.refuse(previewed.error());
    // The preview has accepted this very insertion, so a failure now is not blamed on the request
    // and answers Unavailable.
    if (!inserts(document, *pipe, cell))
        return request.refuse("Failed to insert pipe.", HttpStatus::Unavailable);
    return apiEditedPipe(editor, cell);
}

} // namespace

ApiReply apiSetDescription(ApiEditor &editor, const QJsonObject &body)
{
    EditRequest request(editor.document(), body);
    const QString text = request.text("description");
    if (const auto refusal = request.refusal())
        return *refusal;
    // The limit counts UTF-8 bytes, not characters: an "é" takes two. The reply names the bytes
    // used so that a client can shorten the text.
    if (!fitsInUtf8Bytes(text, descriptionByteLimit))
        return request.refuse(
            QString("Description exceeds the UTF-8 byte limit of %1 bytes (%2 used).")
                .arg(descriptionByteLimit)
                .arg(utf8Length(text)));
    editor.document().setDescription(text);
    return request.succeed({
        {"operation",   "set_description"},
        {"description", text             }
    });
}

ApiReply apiMoveRow(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"sourceRow", "destinationRow"});
    const int from = request.number("sourceRow"), to = request.number("destinationRow");
    if (const auto refusal = request.refusal())
        return *refusal;
    if (!isDocumentRow(document, from))
        return request.refuse("sourceRow is out of range.");
    if (!isDocumentRow(document, to))
        return request.refuse("destinationRow is out of range.");
    // Moving a row onto itself would leave nothing for the revision test below to detect.
    if (from == to)
        return request.refuse("sourceRow and destinationRow must differ.");
    document.movePipe(document.index(from, 0), document.index(to, 0));
    // The refusal above made sure that the revision was the expected one, so a difference now
    // shows that the move took place.
    if (!request.isRevisionPast())
        return request.refuse("Failed to move row.", HttpStatus::Unavailable);
    return request.succeed({
        {"operation",      "move"},
        {"sourceRow",      from  },
        {"destinationRow", to    }
    });
}

ApiReply apiDuplicatePipeline(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"row"});
    const int row = request.number("row");
    const bool withMappings = request.flag("withMappings");
    if (const auto refusal = request.refusal())
        return *refusal;
    if (const auto refusal = refuseDuplication(request, document, row, withMappings))
        return *refusal;
    // The preview lives only within this condition; the copy is gone before the open document is
    // changed.
    if (Preview preview(document); !duplicatesWhole(preview.document, row, withMappings))
        return unavailable("Failed to preview pipeline duplication.");
    if (!duplicatesWhole(document, row, withMappings))
        return unavailable("Failed to duplicate pipeline.");
    return request.succeed({
        {"sourceRow",     row         },
        {"duplicatedRow", row + 1     },
        {"withMappings",  withMappings}
    });
}

ApiReply apiInsertPipe(ApiEditor &editor, const QJsonObject &body)
{
    EditRequest request(editor.document(), body, {"address"});
    const Result<Cell> cell = apiParseAddress(request.array("address"));
    const QString type = body["type"].toString();
    request.require(!type.isEmpty(), "type must be a non-empty string.");
    // Absent parameters are fine and become an empty object below, but a null is present without
    // being an object and is refused.
    request.require(!body.contains("parameters") || body["parameters"].isObject(),
                    "parameters must be an object when provided.");
    if (const auto refusal = request.refusal(cell))
        return *refusal;
    return insertPipe(editor, request, *cell, type, body["parameters"].toObject());
}

ApiReply apiSetPipeParameters(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address"});
    // Resolved before the revision is compared, yet a failure is reported only after that
    // comparison: an address that went stale yields the revision mismatch instead.
    const auto pipe = apiResolvePipeAddress(document, request.array("address"));
    const QJsonObject parameters = request.object("parameters");
    if (const auto refusal = request.refusal(pipe))
        return *refusal;
    const Result<> applied =
        applyPipeParametersJson(document, pipe->id, parameters, editor.pipeContext());
    return applied ? apiEditedPipe(editor, pipe->cell) : request.refuse(applied.error());
}

ApiReply apiRemovePipe(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address"});
    const auto pipe = apiResolvePipeAddress(document, request.array("address"));
    if (const auto refusal = request.refusal(pipe))
        return *refusal;
    // Asked beforehand, so that a forbidden removal gets its own refusal and the success below
    // needs no further test.
    if (!document.canRemove(document.index(pipe->cell)))
        return request.refuse("Requested pipe removal is not allowed.");
    document.removePipe(document.index(pipe->cell));
    // The reply gives the address alone, since the removed pipe can no longer be described from
    // its cell.
    return request.succeed({
        {"address", apiAddress(pipe->cell)}
    });
}
