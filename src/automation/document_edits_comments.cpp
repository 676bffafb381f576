/*
 * Inserts, changes and removes the comment rows of the document. Each handler turns the address
 * into a row while it reads the members, lets EditRequest pick the first problem, and checks the
 * room for a text last. The change follows, and done() builds the reply afterwards so that it
 * holds the new revision.
 */
#include "automation/document_edits.h"

#include "automation/api_editor.h"
#include "automation/edit_request.h"
#include "automation/pipe_object.h"
#include "model/text_limits.h"

namespace {

// Passed to getCommentByteLimit when the comment has no row yet; the row to insert at would denote
// whatever stands there now.
constexpr int newComment = -1; // in place of a row

// A value that is not a string comes back as an empty text and fails both checks, but the first
// message is kept, so the client learns of the wrong type.
QString readComment(EditRequest &request)
{
    const QString text = request.text("comment");
    request.require(!text.isEmpty(), "comment must be a non-empty string.");
    return text;
}

// The limit depends on the row, so an update must pass the row of the comment that it replaces,
// and an insertion `newComment`.
Result<> checkRoom(const PipelineModel &document, int row, const QString &text)
{
    if (!fitsInUtf8Bytes(text, document.table().getCommentByteLimit(row)))
        return failed(PipelineModel::commentsExceedCapacity);
    return {};
}

// The row of a new comment: above a pipeline, or at the end.
Result<int> rowToInsertAt(const PipelineModel &document, Cell cell)
{
    // The row count is allowed as the append position: with 3 rows, 3 is accepted and 4 is not.
    if (cell.row < 0 || cell.row > document.table().getRowCount())
        return failed("Insert comment address row is out of range.");
    if (document.table().getRowType(cell.row) == MidiPipelineTableModel::CommentRow)
        return failed(
            "Insert comment address row does not reference a pipeline or append position.");
    // Whether the document takes another comment is asked last; its error is passed on, and
    // success is turned into the row.
    return document.canAddComments().map([cell] { return cell.row; });
}

// `verb` begins the sentence of a failure.
Result<int> commentRow(const PipelineModel &document, const QJsonArray &address,
                       const QString &verb)
{
    const Result<Cell> cell = apiParseAddress(address);
    if (!cell)
        return failed(cell.error());
    if (!isDocumentRow(document, cell->row))
        return failed(verb + " comment address row is out of range.");
    if (document.table().getRowType(cell->row) != MidiPipelineTableModel::CommentRow)
        return failed(verb + " comment address row does not reference a comment.");
    return cell->row;
}

// Repeats the address as the client sent it, column included, although only the row was used.
ApiReply done(const EditRequest &request, const QJsonObject &body, const char *operation)
{
    return request.succeed({}).with("address", body["address"]).with("operation", operation);
}

} // namespace

ApiReply apiInsertComment(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address"});
    // The row is looked up only if the address can be parsed. The result is kept rather than
    // returned at once, because a bad member or another revision takes precedence over it in
    // refusal().
    const Result<int> row = apiParseAddress(request.array("address")).and_then([&](Cell cell) {
        return rowToInsertAt(document, cell);
    });
    const QString text = readComment(request);
    if (const auto refusal = request.refusal(row))
        return *refusal;
    if (const Result<> room = checkRoom(document, newComment, text); !room)
        return request.refuse(room.error());
    document.addComment(document.index(*row, 0), text, false);
    return done(request, body, "insert");
}

ApiReply apiUpdateComment(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address"});
    const Result<int> row = commentRow(document, request.array("address"), "Update");
    const QString text = readComment(request);
    // Past this point `row` holds a value, so it may be dereferenced.
    if (const auto refusal = request.refusal(row))
        return *refusal;
    if (const Result<> room = checkRoom(document, *row, text); !room)
        return request.refuse(room.error());
    document.setComment(document.index(*row, 0), text);
    return done(request, body, "update");
}

ApiReply apiRemoveComment(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address"});
    const Result<int> row = commentRow(document, request.array("address"), "Remove");
    if (const auto refusal = request.refusal(row))
        return *refusal;
    document.removeComment(document.index(*row, 0));
    return done(request, body, "remove");
}
