/*
 * Gives the open preset as JSON and applies a client's patch to it. The patch works on a fresh
 * export, never on the document itself; the outcome is read back by the preset importer, exported
 * again and compared with the first export. The document is touched in a single call after all of
 * this has succeeded, so a failure on the way leaves it alone.
 */
#include "automation/preset_patch.h"

#include "automation/api_editor.h"
#include "automation/document_snapshot.h"
#include "automation/edit_request.h"
#include "automation/json_patch.h"
#include "automation/known_pipes.h"
#include "core/compact_json.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"

namespace {

Result<ExportedPreset> exportCurrentPresetJson(const ApiEditor &editor)
{
    return exportPresetJson(editor.document().content(), editor.pipeContext());
}

// The patched object becomes text again because the importer reads text. The capacities of the
// open document are the limits, so a patch cannot grow the preset beyond what this document holds.
Result<LoadedPreset, PresetJsonError> readForDocument(const ApiEditor &editor,
                                                      const QJsonObject &preset)
{
    const PipelineModel &document = editor.document();
    return readPresetJson(compactJson(preset), editor.pipeContext(),
                          {.pipes = document.pipeCapacity(),
                           .mappings = document.getMappings().capacity(),
                           .commentBytes = document.getAnnotationCapacity()});
}

// After a patch that leaves the rows alone, all pipes and mappings keep their numbers too.
PresetContent withTextsOf(PresetContent preset, const PresetContent &patched)
{
    // Only these two members come from the patched preset. Another part outside the rows that a
    // patch may change would have to be copied here as well, or its change would be lost.
    preset.description = patched.description;
    preset.portNames = patched.portNames;
    return preset;
}

ApiReply refusePatch(const EditRequest &request, const PatchFailure &failure)
{
    const ApiReply reply = request.refuse(failure.text).with("errorCode", failure.code);
    // A negative number says that no single operation is to blame, so the reply then has no index.
    return failure.operation < 0 ? reply : reply.with("failedOperationIndex", failure.operation);
}

ApiReply applyPatch(ApiEditor &editor, const EditRequest &request, const QJsonArray &operations)
{
    const Result<ExportedPreset> current = exportCurrentPresetJson(editor);
    if (!current)
        return unavailable(current.error());
    const auto patched = applyJsonPatch(current->json, operations);
    if (!patched)
        return refusePatch(request, patched.error());
    const auto loaded = readForDocument(editor, *patched);
    if (!loaded)
        return refusePatch(request, {"patched_preset_invalid", loaded.error().text});
    QStringList warnings = current->warnings;
    // A patch that leaves the JSON equal, such as one with only "test" operations, succeeds
    // without an edit.
    if (*patched != current->json) {
        // In the words of the document: clients leave out members, and send some of the snapshot.
        const auto result = exportPresetJson(loaded->preset, editor.pipeContext());
        if (!result)
            return unavailable(result.error());
        PipelineModel &document = editor.document();
        const bool changesDescription = loaded->preset.description != document.getDescription();
        if (const auto refusal = request.refusalAfterTyping(changesDescription))
            return *refusal;
        // Both sides come from the exporter, so a member that the client left out and the exporter
        // writes again does not count as a change of the rows.
        const QJsonArray rows = result->json["rows"].toArray();
        document.changePreset(
            rows == current->json["rows"].toArray()
                ? withTextsOf(document.content(), loaded->preset)
                : withKnownPipes(loaded->preset, document, {current->json, operations, rows}));
        // The importer's warnings are told only if its preset was used; those of the first export
        // are told in any case.
        warnings += loaded->warnings;
    }

    const ApiReply reply = request.succeed({
        {"operation",   "apply_preset_patch"    },
        {"wouldChange", request.isRevisionPast()}
    });
    return withDocumentSnapshot(editor, reply.withWarnings(warnings));
}

} // namespace

ApiReply apiCurrentPreset(ApiEditor &editor)
{
    const Result<ExportedPreset> preset = exportCurrentPresetJson(editor);
    if (!preset)
        return unavailable(preset.error());
    return apiOk()
        .with("revision", apiRevision(editor.document()))
        .with("preset", preset->json)
        .withWarnings(preset->warnings);
}

ApiReply apiApplyPresetPatch(ApiEditor &editor, const QJsonObject &body)
{
    if (editor.bench.isBusy())
        return busyWithDevice();
    EditRequest request(editor.document(), body);
    request.require(body["patch"].isArray(), "patch must be an array of RFC6902 operations.");
    // A malformed operation is told before a revision mismatch.
    const std::optional<ApiReply> refusal = request.refusal();
    // Any other refusal is kept until the form of the operations has been checked, and is returned
    // at the end.
    if (refusal && refusal->status == HttpStatus::BadRequest)
        return *refusal;
    const QJsonArray operations = body["patch"].toArray();
    for (int i = 0; i < operations.size(); ++i) {
        // Counts from zero: in [{}, 5] the index told is 1. No operation has been applied yet.
        if (!operations[i].isObject())
            return badRequest("Each patch operation must be an object.")
                .with("failedOperationIndex", i);
    }
    return refusal ? *refusal : applyPatch(editor, request, operations);
}
