/*
 * Adds, replaces and removes the mappings of an addressed pipe. A record is named by its number,
 * which must be found on that very pipe, and a new mapping must not equal one that the pipe
 * already has. Number 0 stands for no record throughout, both as the result of a search and as a
 * failed addition. Additions and replacements answer with the edited pipe and the number to use
 * from then on.
 */
#include "automation/document_edits.h"

#include "automation/api_editor.h"
#include "automation/document_snapshot.h"
#include "automation/edit_request.h"
#include "automation/mapping_object.h"
#include "automation/pipe_object.h"

namespace {

using Entry = MidiMappings::param_info_t;

// An unreadable number is an empty optional, which compares as less than 0, so one test refuses
// missing, negative and zero values. It comes before number(), whose own message would otherwise
// be kept, and number() also stores the value that refusals repeat.
int readMappingId(EditRequest &request, const QJsonObject &body)
{
    request.require(apiReadNonNegativeInt(body["mappingId"]) > 0,
                    "mappingId must be a positive integer.");
    return request.number("mappingId");
}

// Searches the addressed pipe alone, so the number of a record on another pipe is refused. The
// entry is returned as a copy and does not depend on the list while the document changes.
Result<Entry> apiFindMappingEntry(const PipelineModel &document, pipe_id_t pipe, int id)
{
    for (const Entry &entry : document.getMappings().mappingsOfPipe(pipe)) {
        if (entry.id == id)
            return entry;
    }
    return failed("Mapping does not exist on the addressed pipe.");
}

// The number of the record that holds such a mapping; 0: none.
int apiFindDuplicateMapping(const PipelineModel &document, const Entry &wanted)
{
    for (const Entry &entry : document.getMappings().mappingsOfPipe(wanted.mapping.pipe)) {
        if (entry.slot == wanted.slot && entry.mapping.isSameMapping(wanted.mapping))
            return entry.id;
    }
    return 0;
}

// A mapping that the pipe does not have yet, unless as the record that is being replaced.
Result<Entry, ApiReply> readNewMapping(const ApiEditor &editor, const EditRequest &request,
                                       const AddressedPipe &pipe, const QJsonObject &json,
                                       int replacedId = 0)
{
    Result<Entry> entry = apiParseMapping(json, pipe.record, editor.pipeContext());
    if (!entry)
        return failed(request.refuse(entry.error()));
    // Must be set before the search for duplicates, which takes from it the pipe to look through.
    entry->mapping.pipe = pipe.id;
    const int duplicate = apiFindDuplicateMapping(editor.document(), *entry);
    // When record 7 is replaced by an equal mapping, the duplicate found is 7 itself and is
    // accepted; a duplicate in record 9 is refused. For an addition `replacedId` is 0, so each
    // duplicate found is refused.
    if (duplicate != 0 && duplicate != replacedId)
        return failed(request.refuse("An equivalent mapping already exists on the addressed pipe.")
                          .with("slot", entry->slot)
                          .with("conflictingMappingId", duplicate));
    return *entry;
}

} // namespace

ApiReply apiAddMapping(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address"});
    const auto pipe = apiResolvePipeAddress(document, request.array("address"));
    const QJsonObject json = request.object("mapping");
    if (const auto refusal = request.refusal(pipe))
        return *refusal;
    const auto entry = readNewMapping(editor, request, *pipe, json);
    if (!entry)
        return entry.error();
    const int id = document.mapParameter(pipe->id, entry->slot, entry->mapping);
    if (id == 0)
        return unavailable("Failed to add mapping.");
    return apiEditedPipe(editor, pipe->cell).with("mappingId", id);
}

ApiReply apiReplaceMapping(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address", "mappingId"});
    const auto pipe = apiResolvePipeAddress(document, request.array("address"));
    const int id = readMappingId(request, body);
    const QJsonObject json = request.object("mapping");
    if (const auto refusal = request.refusal(pipe))
        return *refusal;
    const Result<Entry> before = apiFindMappingEntry(document, pipe->id, id);
    if (!before)
        return request.refuse(before.error());
    // The number of the replaced record is passed along, so that sending a mapping unchanged is
    // not taken for a conflict.
    const auto after = readNewMapping(editor, request, *pipe, json, id);
    if (!after)
        return after.error();

    // The record is not assumed to keep its number. It is searched again by its content, which
    // both proves the change and yields the number for the reply; clients must go on with that
    // one.
    document.changeMapping(*before, *after);
    const int newId = apiFindDuplicateMapping(document, *after);
    if (newId == 0)
        return request.refuse("Failed to update mapping.", HttpStatus::Unavailable);
    return apiEditedPipe(editor, pipe->cell).with("mappingId", newId);
}

ApiReply apiRemoveMapping(ApiEditor &editor, const QJsonObject &body)
{
    PipelineModel &document = editor.document();
    EditRequest request(document, body, {"address", "mappingId"});
    const auto pipe = apiResolvePipeAddress(document, request.array("address"));
    const int id = readMappingId(request, body);
    if (const auto refusal = request.refusal(pipe))
        return *refusal;
    // The client sends no slot, but unmapParameter needs it, so the entry is looked up first.
    const Result<Entry> entry = apiFindMappingEntry(document, pipe->id, id);
    if (!entry)
        return request.refuse(entry.error());
    document.unmapParameter(entry->slot, entry->id);
    // The revision equalled the expected one before the call, so if it still does, nothing was
    // removed.
    if (!request.isRevisionPast())
        return request.refuse("Failed to remove mapping.", HttpStatus::Unavailable);
    return request.succeed({
        {"address",   apiAddress(pipe->cell)},
        {"mappingId", id                    },
        {"operation", "remove"              }
    });
}
