/*
 * Describes the open document as JSON, from single pipes up to all rows with the description and
 * the selection. apiPipeObject is the common base: rows collect its results, and the replies for
 * one pipe use it directly. Port options are added only on request. An error in any pipe travels
 * up and fails the whole snapshot, so a client does not get a partial one. The public functions
 * turn such an error into a reply, whose kind depends on whether the client or the document is to
 * blame.
 */
#include "automation/document_snapshot.h"

#include "automation/api_editor.h"
#include "automation/edit_request.h"
#include "automation/pipe_object.h"
#include "automation/status_json.h"
#include "engine/pipe_kind.h"
#include "model/pipes/port_names.h"

namespace {

// Carried from the public functions down to each pipe, so that plain snapshots skip the graph
// queries for every port.
enum class PortOptions { Without, With };

QJsonObject pipePortOptionsJson(const ApiEditor &editor, pipe_id_t id)
{
    const pipe_t pipe = editor.document().getPipeById(id);
    const bool isInput = pipe.kind() == kind::input;
    const PortDir direction = isInput ? PortDir::Input : PortDir::Output;
    const PipeGraph &graph = editor.document().table().graph();
    // Which ports are allowed depends on the direction: an input asks the graph with
    // loopsForOutput, any other pipe with loopsForChain. Both take the pipe's id, not its cell.
    const PipeGraph::FreePorts allowed =
        isInput ? graph.loopsForOutput(id) : graph.loopsForChain(id);
    const port_t selected = pipe_get_port(pipe);

    QJsonArray ports;
    // Ports that are not allowed are listed too, marked as such, so the array has portCount
    // entries and an entry's place equals its id.
    for (port_t port = 0; port < portCount; ++port) {
        const QString name = portDisplayName(editor.bench.names(), port, direction);
        const char *const kind = portKind(port) == PortKind::Virtual ? "virtual" : "physical";
        ports << QJsonObject{
            {"id",       port            },
            {"name",     name            },
            {"kind",     kind            },
            {"allowed",  allowed[port]   },
            {"selected", port == selected}
        };
    }
    QJsonObject options{
        {"parameter",      isInput ? "source" : "destination"},
        {"direction",      isInput ? "input" : "output"      },
        {"selectedPortId", selected                          },
        {"ports",          ports                             }
    };
    // The selected value can lie outside the list. Then no entry is marked as selected and the
    // name is left out, while selectedPortId still tells the value.
    if (selected < portCount)
        options["selectedPortName"] = portDisplayName(editor.bench.names(), selected, direction);
    return options;
}

Result<QJsonObject> apiPipeObject(const ApiEditor &editor, Cell cell, PortOptions options)
{
    const MidiPipelineTableModel &table = editor.document().table();
    Result<QJsonObject> pipe = apiPipeJson(editor.document(), cell, editor.pipeContext());
    // The order of the conditions matters: the cell is read from the table only after apiPipeJson
    // has succeeded for it. Pipes without a port get no "portOptions" member, and
    // apiPipePortOptions relies on that absence.
    if (pipe && options == PortOptions::With && pipe_has_port(table.getPipeAt(cell)))
        pipe->insert("portOptions", pipePortOptionsJson(editor, table.getPipeIdAt(cell)));
    return pipe;
}

Result<QJsonObject> rowJson(const ApiEditor &editor, int row, PortOptions options)
{
    const MidiPipelineTableModel &table = editor.document().table();
    if (table.getRowType(row) == MidiPipelineTableModel::CommentRow)
        return QJsonObject{
            {"row",     row                  },
            {"rowType", "comment"            },
            {"comment", table.getComment(row)}
        };
    QJsonArray pipes;
    for (int column = 0; column < table.getColumnCount(row); ++column) {
        const Result<QJsonObject> pipe = apiPipeObject(editor, {row, column}, options);
        // One pipe that cannot be described fails the row, which keeps columnCount and the places
        // in "pipes" true to the table.
        if (!pipe)
            return pipe;
        pipes << *pipe;
    }
    return QJsonObject{
        {"row",         row         },
        {"rowType",     "pipeline"  },
        {"columnCount", pipes.size()},
        {"pipes",       pipes       }
    };
}

Result<QJsonArray> apiDocumentRowsJson(const ApiEditor &editor, PortOptions options)
{
    QJsonArray rows;
    for (int row = 0; row < editor.document().table().getRowCount(); ++row) {
        const Result<QJsonObject> json = rowJson(editor, row, options);
        if (!json)
            return failed(json.error());
        rows << *json;
    }
    return rows;
}

QJsonValue selectedItemAddress(const PipelineModel &document, const QModelIndex &selected)
{
    // With nothing selected the index has row -1, and the member becomes a JSON null.
    if (!isDocumentRow(document, selected.row()))
        return {};
    const bool isComment =
        document.table().getRowType(selected.row()) == MidiPipelineTableModel::CommentRow;
    // A comment has no columns of its own, so a selection in row 4, column 2 of a comment row is
    // reported as row 4, column 0.
    return apiAddress({selected.row(), isComment ? 0 : selected.column()});
}

Result<QJsonObject> snapshot(const ApiEditor &editor, PortOptions options)
{
    const PipelineModel &document = editor.document();
    const Result<QJsonArray> rows = apiDocumentRowsJson(editor, options);
    if (!rows)
        return failed(rows.error());
    // Begins with the document's summary and adds to it, so the names used below replace equal
    // ones there.
    QJsonObject json = apiDocumentSummary(editor.bench);
    json["description"] = document.getDescription();
    json["selectedItem"] = selectedItemAddress(document, editor.selectedCell());
    json["rows"] = *rows;
    return json;
}

ApiReply snapshotReply(const ApiEditor &editor, PortOptions options)
{
    const Result<QJsonObject> json = snapshot(editor, options);
    return json ? apiOk(*json) : unavailable(json.error());
}

// The revision is read when the reply is made, so after an edit it is the one to expect in the
// next request.
ApiReply pipeReply(const ApiEditor &editor, const QJsonObject &pipe)
{
    return apiOk().with("revision", apiRevision(editor.document())).with("pipe", pipe);
}

} // namespace

ApiReply apiDocumentSnapshot(ApiEditor &editor)
{
    return snapshotReply(editor, PortOptions::Without);
}

ApiReply apiDocumentSnapshotWithPortOptions(ApiEditor &editor)
{
    return snapshotReply(editor, PortOptions::With);
}

ApiReply apiPipePortOptions(ApiEditor &editor, Cell cell)
{
    const Result<QJsonObject> pipe = apiPipeObject(editor, cell, PortOptions::With);
    // The cell comes from the client here, so a failure is a bad request; apiEditedPipe answers
    // Unavailable for the same error.
    if (!pipe)
        return badRequest(pipe.error());
    if (!pipe->contains("portOptions"))
        return badRequest("Pipe does not expose selectable input/output ports.");
    return pipeReply(editor, *pipe);
}

ApiReply apiPipeMappings(ApiEditor &editor, Cell cell)
{
    const Result<QJsonObject> pipe = apiPipeObject(editor, cell, PortOptions::Without);
    if (!pipe)
        return badRequest(pipe.error());
    return pipeReply(editor, *pipe).with("mappings", pipe->value("mappings"));
}

ApiReply withDocumentSnapshot(ApiEditor &editor, const ApiReply &reply)
{
    const Result<QJsonObject> json = snapshot(editor, PortOptions::Without);
    // Going through apiOk gives the nested snapshot the same form as the body of
    // apiDocumentSnapshot.
    return json ? reply.with("documentSnapshot", apiOk(*json).body)
                : reply.withWarnings({json.error()});
}

// Call it after the change, as it reads the pipe and the revision anew. An error reply from here
// does not undo the edit.
ApiReply apiEditedPipe(ApiEditor &editor, Cell cell)
{
    const Result<QJsonObject> pipe = apiPipeObject(editor, cell, PortOptions::Without);
    if (!pipe)
        return unavailable(pipe.error());
    return pipeReply(editor, *pipe).with("address", apiAddress(cell));
}
