/*
 * Checks how an open preset is read and changed through JSON calls. A test builds a bench from
 * short row texts, sends it a call written in single-quoted JSON, and compares the status and the
 * named members of the reply; where it matters, it then looks at the document, its undo steps and
 * the announcements. Many cases turn on identity: a patch yields new JSON for the preset, yet
 * pipes that it leaves alone, moves or sends again must stay the pipes they were, with values that
 * JSON does not carry. The tests share constants and helpers only, since benches are built anew
 * inside them.
 */
#include "automation/device_scan.h"
#include "automation/document_snapshot.h"
#include "automation/port_names_api.h"
#include "automation/tests/api_bench.h"
#include "base/finish_editing.h"
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/pipe_json.h"
#include "testing/files.h"
#include "testing/preset_difference.h"
#include "testing/random_edits.h"

namespace {

// Several tests rely on what this gives: the Transpose has pipe id 2 and address [0, 1], and the
// document starts at revision 4.
const QStringList split{"Input > Transpose > Output", "# Left hand"};
// An operation that succeeds on its own. Put before a failing one, it shows whether a refused
// patch leaves something behind.
const QByteArray describe = "{'op': 'replace', 'path': '/description', 'value': 'Split'}";

// The record without the links and the order that its place gives it.
pipe_t withoutPlace(pipe_t pipe)
{
    // Links name neighbours, so they differ once a pipe stands elsewhere, even if nothing else
    // about it has changed.
    pipe.setNext(0);
    if (pipe_is_listed(pipe))
        pipe_set_list_next(pipe, 0);
    // For a generator, element 1 holds that order, so it has to be cleared before records from
    // different rows can be compared.
    if (pipe_is_generator(pipe))
        pipe[1] = 0;
    return pipe;
}

// The pipes from that row on, each with its place.
std::vector<std::pair<Cell, pipe_id_t>> pipesFrom(const PipelineModel &document, int firstRow)
{
    // A first row at or beyond the row count gives an empty list.
    std::vector<std::pair<Cell, pipe_id_t>> pipes;
    for (int row = firstRow; row < document.table().getRowCount(); ++row) {
        // An id of 0 ends the row, so the columns are read from the left up to the first cell
        // without a pipe.
        for (int column = 0; const pipe_id_t id = document.table().getPipeIdAt({row, column});
             ++column)
            pipes.emplace_back(Cell{row, column}, id);
    }
    return pipes;
}

// The records, and what drives their parameters.
auto contentOf(const PipelineModel &document, int firstRow)
{
    // Cells and ids are left out, so the content of a document can be compared with that of the
    // same rows further down. The order still counts, as pipes are collected by row and column.
    std::vector<std::pair<pipe_t, std::vector<MidiMappings::param_info_t>>> content;
    for (const auto &[cell, id] : pipesFrom(document, firstRow)) {
        // A copy, so clearing the fields below does not touch the document.
        auto mappings = document.getMappings().mappingsOfPipe(id);
        for (auto &[mapping, number, slot] : mappings) {
            // Pipe id, link and number say where a mapping is kept, not what it does. The slot
            // stays, so a mapping that ends up on another controller still counts as a difference.
            mapping.pipe = 0;
            mapping.link = {};
            number = 0;
        }
        content.emplace_back(withoutPlace(document.getPipeById(id)), mappings);
    }
    return content;
}

// All rows, of Transposes between an Input and an Output: "5a 5 | 7" is two in a row, of 5
// semitones, the first with a controller of its own, and one of 7 in another row.
ApiReply sendRows(ApiBench &at, const QString &text)
{
    // The text is read by position: the first character is the value, so it has one digit, and a
    // second one, if there is one, selects the controller.
    QByteArrayList rows;
    for (const QString &row : text.split(" | ")) {
        QByteArray pipes = "{'type': 'Input'}, ";
        for (const QString &pipe : row.split(' ')) {
            pipes +=
                "{'type': 'Transpose', 'parameters': {'semitones': " + pipe.left(1).toUtf8() + '}';
            // The letter's character code serves as the slot: 'a' gives 97 and 'b' gives 98.
            // Different letters are thus different controllers, and a pipe without a letter has no
            // mappings.
            if (pipe.size() > 1)
                pipes += ", 'mappings': [{'parameter': 'semitones', 'source': 'CC', 'slot': " +
                         QByteArray::number(pipe[1].unicode()) +
                         ", 'port': 'MIDI A', 'channel': 1, 'mode': 'Scale', 'range': [0, 9], "
                         "'skipPipelineProcessing': true}]";
            pipes += "}, ";
        }
        rows << "{'rowType': 'pipeline', 'pipes': [" + pipes + "{'type': 'Output'}]}";
    }
    // All rows are replaced and the pipes carry no address, so only their content and order can
    // tell which pipes of the document they are.
    return at.patch("{'op': 'replace', 'path': '/rows', 'value': [" + rows.join(", ") + "]}");
}

} // namespace

// The open preset as clients read and change it, without a device.
class PresetPatchTest : public QObject
{
    Q_OBJECT

private slots:
    // Qt Test runs the private slots one by one. A slot ending in _data is not a test itself: it
    // fills the table for the slot of the same name, which then runs once for each row of it.
    void describesDocument();
    void tellsAllowedPorts();
    void patchesInOneStep();
    void takesRowsOfSnapshot();
    void refusesPatch_data();
    void refusesPatch();
    void refusesRevisionOfUndoneStep();
    void takesTheUsersEntryFirst();
    void keepsWhatItLeavesAlone();
    void keepsUnchangedPipes_data();
    void keepsUnchangedPipes();
    void makesNoStepForTheSame();
    void followsPipes_data();
    void followsPipes();
    void knowsPipesOfSentRows_data();
    void knowsPipesOfSentRows();
    void breaksLoopInNewRow();
    void appliesExamples();
    void renamesPorts();
    void renamesPortsWithoutSnapshot();
    void refusesPortNames_data();
    void refusesPortNames();
};

// Compares the whole snapshot with a document that has a mapping, a description and a comment,
// then asks for the mappings of single pipes.
void PresetPatchTest::describesDocument()
{
    ApiBench at(split);
    // One value holds both port and channel: 0x41 comes back as 'USB A' and channel 2. Parameter 1
    // of a Transpose comes back as 'semitones'.
    at.document.mapParameter(2, 74, {.portAndChannel = 0x41, .parameter = 1});
    at.document.setDescription("Grüße");
    COMPARE_REPLY(apiDocumentSnapshot(at.editor), 200, "{'selectedItem': null}");
    // The comment row has a single cell, so this selection is reported as [[1, 0]].
    at.selected = {1, 1};
    // Revision 6 is the initial 4 plus one each for the mapping and the description. The limits
    // count UTF-8 bytes, not characters: "Grüße" has five characters but takes 7 bytes, as ü and ß
    // take two each, which leaves 1017 of 1024.
    COMPARE_REPLY(apiDocumentSnapshot(at.editor), 200, R"({
        'ok': true, 'filename': '', 'revision': 6, 'rowCount': 2, 'selectedItem': [[1, 0]],
        'usedPipeCount': 4, 'maxPipeCount': 256, 'availablePipeCount': 252, 'hasMappings': true,
        'usedMappingCount': 1, 'maxMappingCount': 511, 'availableMappingCount': 510,
        'commentCount': 1, 'commentStorageBytesUsed': 13, 'singleCommentUtf8BytesRemaining': 1008,
        'descriptionUtf8BytesUsed': 7, 'descriptionUtf8BytesRemaining': 1017,
        'rows': [
            {'row': 0, 'rowType': 'pipeline', 'columnCount': 3, 'pipes': [
                {'address': [[0, 0]], 'type': 'Input', 'mappings': []},
                {'address': [[0, 1]], 'parameters': {'semitones': 0},
                 'mappings': [{'slot': 74, 'parameter': 'semitones', 'port': 'USB A', 'channel': 2}]},
                {'type': 'Output'}]},
            {'row': 1, 'rowType': 'comment', 'comment': 'Left hand'}]})");
    COMPARE_REPLY(apiPipeMappings(at.editor, {0, 1}), 200,
                  "{'pipe': {'type': 'Transpose'}, 'mappings': [{'slot': 74}]}");
    // Row 1 is the comment. The error is about the row, although column 9 does not exist either.
    COMPARE_REPLY(apiPipeMappings(at.editor, {1, 9}), 400,
                  "{'error': 'Pipe address row does not reference a pipeline.'}");
}

// The ports offered for one end of a pipeline depend on the port at its other end.
void PresetPatchTest::tellsAllowedPorts()
{
    ApiBench at(split);
    // With the row reading from Virtual B, its Output may not send there. The second operation
    // names an output port, so that the reply can show the name in use: 'BASS' appears as 'MIDI
    // BASS'.
    at.patch("{'op': 'add', 'path': '/rows/0/pipes/0/parameters/source', 'value': 'Virtual B'},"
             "{'op': 'add', 'path': '/portNames', 'value': {'outputs': {'MIDI A': 'BASS'}}}");
    const ApiReply reply = apiPipePortOptions(at.editor, {0, 2});
    COMPARE_REPLY(reply, 200,
                  "{'pipe': {'portOptions': {'parameter': 'destination', 'direction': 'output', "
                  "'selectedPortId': 0, 'selectedPortName': 'MIDI BASS'}}}");
    // Ports are found by id here: entry 9 has the id 9. Its neighbour 10 stays allowed, so it is
    // the Input's choice that rules out number 9.
    const QJsonValue ports = reply.body["pipe"]["portOptions"]["ports"];
    QCOMPARE(ports[9], json("{'id': 9, 'name': 'Virtual B', 'kind': 'virtual', 'allowed': false, "
                            "'selected': false}"));
    QVERIFY(ports[10]["allowed"].toBool());
    // The snapshot with port options must hold the same object for a pipe as the call for that
    // single pipe. A Transpose has no port to select: the snapshot leaves the member out, while
    // asking for it directly is an error.
    const ApiReply snapshot = apiDocumentSnapshotWithPortOptions(at.editor);
    QCOMPARE(snapshot.body["rows"][0]["pipes"][2], reply.body["pipe"]);
    QVERIFY(snapshot.body["rows"][0]["pipes"][1]["portOptions"].isUndefined());
    COMPARE_REPLY(apiPipePortOptions(at.editor, {0, 1}), 400,
                  "{'error': 'Pipe does not expose selectable input/output ports.'}");
}

// However many operations a patch has, it makes one undo step and raises the revision by one. A
// patch that leads to the same preset makes none.
void PresetPatchTest::patchesInOneStep()
{
    ApiBench at(split);
    const ApiReply before = apiCurrentPreset(at.editor);
    const QByteArray lower =
        "{'op': 'replace', 'path': '/rows/0/pipes/1/parameters/semitones', 'value': -12}";
    // The revision is accepted as a string of digits, too.
    COMPARE_REPLY(at.call(apiApplyPresetPatch, "{'expectedRevision': '4', 'patch': [" + lower +
                                                   ", {'op': 'remove', 'path': '/rows/1'}]}"),
                  200,
                  "{'operation': 'apply_preset_patch', 'revision': 5, 'wouldChange': true, "
                  "'documentSnapshot': {'revision': 5, "
                  "'rows': [{'pipes': [{}, {'parameters': {'semitones': -12}}, {}]}]}}");
    // Other JSON for the same preset
    COMPARE_REPLY(at.patch("{'op': 'remove', 'path': '/rows/0/pipes/1/parameters/bypass'}"), 200,
                  "{'revision': 5, 'wouldChange': false}");
    // Still one step, so the second patch has added none. Undoing it must take back both
    // operations of the first.
    QCOMPARE(at.undo.count(), 1);
    at.undo.undo();
    QCOMPARE(apiCurrentPreset(at.editor).body, before.body);

    // Kept in a variable so that it lasts for the calls below. The patch itself is valid and would
    // change the semitones, so the 409 can only come from the connecting.
    const auto connecting = at.bench.beginConnecting();
    COMPARE_REPLY(at.patch(lower), 409, "{'errorCode': 'busy'}");
    COMPARE_REPLY(apiAvailableDevices(at.editor), 409, "{'errorCode': 'busy'}");
}

// Rows of a snapshot have members that say where they were, such as row and address. A client may
// send them back unedited, so a patch has to accept them.
void PresetPatchTest::takesRowsOfSnapshot()
{
    ApiBench at(split);
    const ApiReply snapshot = apiDocumentSnapshot(at.editor);
    const QByteArray row = QJsonDocument(snapshot.body["rows"][0].toObject()).toJson();
    // Sent to its own place, the row changes nothing. Appended with '/rows/-', it becomes a new
    // row at the end, although its addresses still name row 0.
    COMPARE_REPLY(at.patch("{'op': 'replace', 'path': '/rows/0', 'value': " + row + '}'), 200,
                  "{'wouldChange': false}");
    at.patch("{'op': 'add', 'path': '/rows/-', 'value': " + row + '}');
    QCOMPARE(at.rows(), "Input > Transpose > Output | # Left hand | Input > Transpose > Output");
}

// The rows go from a malformed request through failing operations to patched JSON that is no valid
// preset. Each expects an error code or text, or the index of the operation at fault.
void PresetPatchTest::refusesPatch_data()
{
    QTest::addColumn<QByteArray>("body");
    QTest::addColumn<int>("status");
    QTest::addColumn<QByteArray>("expected");
    const auto row = [](const char *name, const QByteArray &body, int status,
                        const QByteArray &expected) {
        QTest::newRow(name) << body << status << "{'ok': false, " + expected + '}';
    };
    // The valid operation comes first, so the one under test has index 1. That also tells a
    // correct failedOperationIndex from one that is merely 0.
    const auto second = [](const QByteArray &operations) {
        return "{'patch': [" + describe + ", " + operations + "]}";
    };
    // Both numbers sent with this error would become the current revision 4 if they were cut to a
    // 32-bit integer: 4.5 loses its fraction, and 4294967300 is 2^32 + 4. They must be refused,
    // not converted.
    const QByteArray badRevision = "'error': 'expectedRevision must be a non-negative integer.'";
    // Appends the list of rows to itself, so the JSON roughly doubles each time.
    const QByteArray doubling = "{'op': 'copy', 'from': '/rows', 'path': '/rows/-'}";
    // clang-format off
    row("fraction", "{'expectedRevision': 4.5}", 400, badRevision);
    row("beyond 31 bits", "{'expectedRevision': 4294967300, 'patch': []}", 400, badRevision);
    row("no array", "{'patch': {}}", 400, "'error': 'patch must be an array of RFC6902 operations.'");
    // Two things are wrong here: revision 3 is stale, and operation 1 is no object. The form is
    // judged first, hence 400 and not 409. The empty object before it passes as far as this check
    // goes.
    row("no object, and stale", "{'expectedRevision': 3, 'patch': [{}, 1]}", 400, "'failedOperationIndex': 1");
    row("stale", "{'expectedRevision': 3, 'patch': []}", 409, "'error': 'Revision mismatch.', 'expectedRevision': 3, 'revision': 4");
    // The revision is still 4, although the operation before the failed test was valid.
    row("test", second("{'op': 'test', 'path': '/version', 'value': 2}"), 400, "'errorCode': 'test_failed', 'failedOperationIndex': 1, 'revision': 4");
    row("unknown operation", second("{'op': 'delete', 'path': '/rows/0'}"), 400, "'errorCode': 'invalid_patch', 'error': 'Patch operation 1 failed: Invalid JSON Patch document.'");
    row("no value", second("{'op': 'add', 'path': '/rows/0'}"), 400, "'errorCode': 'invalid_patch'");
    row("odd source", second("{'op': 'move', 'from': 5, 'path': '/rows/0'}"), 400, "'failedOperationIndex': 1");
    // The index does not fit in 64 bits, and must not wrap round to a row that exists.
    row("no such row", second("{'op': 'remove', 'path': '/rows/99999999999999999999'}"), 400, "'errorCode': 'remove_failed'");
    // The empty path means the whole document, so the patch itself succeeds and leaves a bare
    // number.
    row("no preset", second("{'op': 'replace', 'path': '', 'value': 1}"), 400, "'errorCode': 'patched_preset_conversion_failed'");
    // The message counts rows from 1, the path from 0: 'Row 1' is '/rows/0'.
    row("no input", second("{'op': 'remove', 'path': '/rows/0/pipes/0'}"), 400, "'errorCode': 'patched_preset_invalid', 'error': 'Row 1 pipeline must start with an input or generator pipe.'");
    row("unknown value", second("{'op': 'replace', 'path': '/rows/1/rowType', 'value': 'text'}"), 400, "'error': 'Preset JSON failed schema validation at /rows/1/rowType against https://vornik.example/schemas/zentrix-preset-v1.schema.json with keyword enum: \\u0027text\\u0027 is not a valid enum value. Valid are: pipeline, comment.'");
    // Adding a member that does not exist is a valid patch, so the schema has to catch this one.
    // With 'replace', as in a later row, the patch operation itself fails.
    row("unknown parameter", second("{'op': 'add', 'path': '/rows/0/pipes/1/parameters/cents', 'value': 5}"), 400, "'error': 'Preset JSON failed schema validation at /rows/0/pipes/1/parameters/cents against https://vornik.example/schemas/zentrix-preset-v1.schema.json with keyword additionalProperties: Additional property \\u0027cents\\u0027 not allowed by schema. Valid are: bypass, semitones.'");
    // Here the parameter's name is not the problem: the values beside it exclude it, and the
    // message has to say so.
    row("parameter ruled out by another", second("{'op': 'add', 'path': '/rows/0/pipes/1', 'value': {'type': 'Randomizer', 'parameters': {'CC': 1}}}"), 400, "'error': 'Preset JSON failed schema validation at /rows/0/pipes/1/parameters/CC against https://vornik.example/schemas/zentrix-preset-v1.schema.json with keyword false: False schema always fails: the values beside it rule it out.'");
    row("unknown member of a mapping", second("{'op': 'add', 'path': '/rows/0/pipes/1/mappings', 'value': [{'cc': 1}]}"), 400, "'error': 'Preset JSON failed schema validation at /rows/0/pipes/1/mappings/0/cc against https://vornik.example/schemas/zentrix-preset-v1.schema.json with keyword additionalProperties: Additional property \\u0027cc\\u0027 not allowed by schema. Valid are: slot, parameter, port, channel, range, mode, source, skipPipelineProcessing.'");
    // Modes are case-sensitive: 'Scale' is one, 'scale' is not. The message comes from the
    // conversion to a preset, not from the schema.
    row("unknown mode of a mapping", second("{'op': 'add', 'path': '/rows/0/pipes/1/mappings', 'value': [{'parameter': 'semitones', 'mode': 'scale'}]}"), 400, "'error': 'Unknown mapping mode for parameter \\u0022semitones\\u0022. Valid are: Scale, Toggle, Clip, Slice.'");
    row("no such parameter", second("{'op': 'replace', 'path': '/rows/0/pipes/1/parameters/cents', 'value': 5}"), 400, "'errorCode': 'replace_failed', 'error': 'Patch operation 1 failed: JSON Patch replace operation failed, as there is only bypass, semitones.'");
    // Unlike a snapshot, which shows an empty list, the preset's JSON has no 'mappings' for a pipe
    // without any. There is nothing to copy, and in the next row no list to append to.
    row("nothing to copy", second("{'op': 'copy', 'from': '/rows/0/pipes/1/mappings', 'path': '/rows/0/pipes/2/mappings'}"), 400, "'errorCode': 'copy_failed', 'error': 'Patch operation 1 failed: JSON Patch copy operation failed, as there is only parameters, type.'");
    row("no such list", second("{'op': 'add', 'path': '/rows/0/pipes/1/mappings/-', 'value': {}}"), 400, "'errorCode': 'add_failed', 'error': 'Patch operation 1 failed: JSON Patch add operation failed, as there is no /rows/0/pipes/1/mappings.'");
    // 61 copies in a row would make the JSON about 2^61 times as large, so the patch has to stop
    // long before the end.
    row("doubled and doubled", second((doubling + ',').repeated(60) + doubling), 400, "'errorCode': 'json_patch_failed'");
    // The JSON does not grow here, but removing the first of about 100,000 elements 200 times
    // moves some 20 million of them. The work has to be limited as well as the size.
    row("long list, moved and moved", second("{'op': 'add', 'path': '/a', 'value': [0" + QByteArray(",0").repeated(100'000) + "]}" + QByteArray(", {'op': 'remove', 'path': '/a/0'}").repeated(200)), 400, "'errorCode': 'json_patch_failed'");
    // clang-format on
}

void PresetPatchTest::refusesPatch()
{
    QFETCH(QByteArray, body);
    QFETCH(int, status);
    QFETCH(QByteArray, expected);
    ApiBench at(split);
    COMPARE_REPLY(at.call(apiApplyPresetPatch, body), status, expected);
    // A refused patch is refused as a whole: no undo step, and no description from the valid
    // operation that came first.
    QCOMPARE(at.undo.count(), 0);
    QCOMPARE(at.document.getDescription(), "");
}

// The client has read a preset that is gone since.
void PresetPatchTest::refusesRevisionOfUndoneStep()
{
    // A revision must stand for one content only. If the numbers were simply counted, the next
    // edit after an undo would get the number that the client has read, and its patch would go to
    // a different preset.
    ApiBench at(split);
    const int before = apiRevision(at.document);
    at.document.setDescription("Read by the client");
    // The patch has no operations, so nothing but the revision can cause the 409.
    const QByteArray patch =
        "{'patch': [], 'expectedRevision': " + QByteArray::number(apiRevision(at.document)) + '}';
    at.undo.undo();
    QCOMPARE(apiRevision(at.document), before);
    // Another edit from the same starting point as the undone one, which is where a plain counter
    // would repeat itself.
    at.document.removePipe(at.document.index(0, 1));
    COMPARE_REPLY(at.call(apiApplyPresetPatch, patch), 409, "{}");
    at.undo.undo();
    // A newly installed document must not take up that number either.
    at.bench.installDocument(PresetContent(), {});
    COMPARE_REPLY(at.call(apiApplyPresetPatch, patch), 409, "{}");
}

// Text still being typed in a cell is committed before a patch is applied. That is an edit, so the
// revision goes from 4 to 5 and the patch, written for 4, is refused. The typed text stays, and so
// does the row.
void PresetPatchTest::takesTheUsersEntryFirst()
{
    ApiBench at(split);
    QObject cell;
    // Stands in for an open cell editor, whose entry is stored when editing is asked to finish.
    onFinishEditing(&cell, [&at] { at.document.setComment(at.document.index(1, 0), "Typed"); });
    COMPARE_REPLY(at.patch("{'op': 'remove', 'path': '/rows/1'}"), 409, "{'revision': 5}");
    QCOMPARE(at.rows(), "Input > Transpose > Output | # Typed");
}

// Random documents reach combinations that the written cases do not. Whatever the patch does not
// mention must come through unchanged, including what JSON cannot express.
void PresetPatchTest::keepsWhatItLeavesAlone()
{
    for (int seed = 0; seed < 40; ++seed) {
        ApiBench at;
        RandomEdits edits(at.document, seed);
        for (int i = 0; i < 100; ++i)
            edits.makeOne();
        // This changes the document, so it has to come before the content is recorded.
        unmapUnknownParameters(at);
        const PresetContent before = at.document.content();
        COMPARE_REPLY(at.patch(describe), 200, "{'wouldChange': true}");
        // Only the description was patched, so here even ids, links and places have to be the
        // same.
        QCOMPARE(difference(at.document.content().store, before.store), "");
        QCOMPARE(at.document.getAnnotations(), before.comments);

        const auto pipes = contentOf(at.document, 0);
        // The new row moves all others down by one. They are therefore compared from row 1 on,
        // without the parts that depend on their place.
        COMPARE_REPLY(at.patch("{'op': 'add', 'path': '/rows/0', 'value': "
                               "{'rowType': 'pipeline', 'pipes': [{'type': 'Input'}]}}"),
                      200, "{'wouldChange': true}");
        // The seed is shown on failure, so that the same edits can be made again.
        QVERIFY2(contentOf(at.document, 1) == pipes, QByteArray::number(seed));
    }
}

// The second column lists the decays of the Note Lengths afterwards, with '|' between rows. Before
// the patch they are "1 2 | 3". A number that is still there shows that the pipe was recognised,
// and 60000 that it was made from JSON alone.
void PresetPatchTest::keepsUnchangedPipes_data()
{
    QTest::addColumn<QByteArray>("patch");
    QTest::addColumn<QString>("decays");
    const auto row = [](const char *name, const QByteArray &patch, const char *decays) {
        QTest::newRow(name) << patch << QString(decays);
    };
    // Changes the pipe that stands second in row 1 when its turn comes. After a move that can be a
    // different pipe from the one there at first.
    const QByteArray bypass =
        "{'op': 'add', 'path': '/rows/1/pipes/1/parameters/bypass', 'value': true}";
    // NOTE_LENGTH, ROW_0 and ROW_1 are placeholders, which the test replaces with JSON of the
    // document.
    const QByteArray added = "{'rowType': 'pipeline', 'pipes': [{'type': 'Input'}, NOTE_LENGTH]}";
    // clang-format off
    row("other row", bypass, "1 2 | 60000");
    row("row above", "{'op': 'add', 'path': '/rows/0', 'value': " + added + '}', "60000 | 1 2 | 3");
    // A move takes the pipe out first, so index 3 is the place just before the Output. Both Note
    // Lengths have the same JSON, and only following the operation can tell that their order is
    // now 2 1.
    row("behind its equal", "{'op': 'move', 'from': '/rows/0/pipes/1', 'path': '/rows/0/pipes/3'}", "2 1 | 3");
    row("to another row", "{'op': 'move', 'from': '/rows/0/pipes/1', 'path': '/rows/1/pipes/2'}", "2 | 3 1");
    row("moved and changed", "{'op': 'move', 'from': '/rows/0/pipes/1', 'path': '/rows/1/pipes/1'}, " + bypass, "2 | 60000 3");
    // A copy takes the decay of its source along, so 3 appears twice.
    row("tested and copied", "{'op': 'test', 'path': '/rows/1', 'value': ROW_1}, {'op': 'copy', 'from': '/rows/1', 'path': '/rows/0'}", "3 | 1 2 | 3");
    // An address sent with a pipe does not decide which pipe it is. This one names the second Note
    // Length, but the first one keeps its 1.
    row("with the address of another", "{'op': 'add', 'path': '/rows/0/pipes/1/address', 'value': [[0, 3]]}, " + bypass, "1 2 | 60000");
    row("one row sent whole", "{'op': 'replace', 'path': '/rows/0', 'value': ROW_0}, " + bypass, "1 2 | 60000");
    row("one row sent with another pipe", "{'op': 'replace', 'path': '/rows/0', 'value': ROW_0}, {'op': 'add', 'path': '/rows/0/pipes/1', 'value': {'type': 'Chance'}}", "1 2 | 3");
    // ROW_1 is sent twice and the first copy then changed. The decay 3 goes to the unchanged copy,
    // although the other one comes first.
    row("all rows sent, below a changed copy", "{'op': 'replace', 'path': '/rows', 'value': [ROW_1, ROW_1, ROW_0]}, {'op': 'add', 'path': '/rows/0/pipes/1/parameters/bypass', 'value': true}", "60000 | 3 | 1 2");
    // clang-format on
}

// The decay of a Note Length does not apply at first, so JSON has none. A new pipe gets 60000.
void PresetPatchTest::keepsUnchangedPipes()
{
    QFETCH(QByteArray, patch);
    ApiBench at(
        {"Input > Note Length > Transpose > Note Length > Output", "Input > Note Length > Output"});
    // Numbers the Note Lengths 1, 2, 3 in reading order, so that a decay tells which pipe it came
    // from.
    int decay = 0;
    for (const auto &[cell, id] : pipesFrom(at.document, 0)) {
        const pipe_t pipe = at.document.getPipeById(id);
        if (pipe.kind() == kind::noteLength)
            at.document.setPipeParameter(id, pipe, note_length_param::decay, ++decay);
    }
    // Read after the decays are set, and still without them. The three Note Lengths are therefore
    // alike in JSON.
    const QJsonObject preset = apiCurrentPreset(at.editor).body["preset"].toObject();
    for (const int row : {0, 1})
        patch.replace("ROW_" + QByteArray::number(row),
                      QJsonDocument(preset["rows"][row].toObject()).toJson());
    patch.replace("NOTE_LENGTH", QJsonDocument(preset["rows"][1]["pipes"][1].toObject()).toJson());

    COMPARE_REPLY(at.patch(patch), 200, "{'wouldChange': true}");
    QString decays;
    for (const auto &[cell, id] : pipesFrom(at.document, 0)) {
        const pipe_t pipe = at.document.getPipeById(id);
        // The first pipe of a row other than the top one puts the separator before it. The leading
        // space is trimmed at the end.
        if (cell.row > 0 && cell.column == 0)
            decays += " |";
        if (pipe.kind() == kind::noteLength)
            decays += QString(" %1").arg(pipe_get_param(pipe, note_length_param::decay));
    }
    QTEST(decays.trimmed(), "decays");
}

// Whose pipes a reader of the preset would number differently
void PresetPatchTest::makesNoStepForTheSame()
{
    ApiBench at({"Input > Transpose"});
    // This row is made last but stands first, so the pipes are not numbered in reading order.
    // Comparing numbered records would show a difference where there is none.
    addRows(at.document, {"Input"}); // above
    COMPARE_REPLY(at.patch("{'op': 'remove', 'path': '/rows/1/pipes/1/parameters/bypass'}"), 200,
                  "{'wouldChange': false}");
    QCOMPARE(at.undo.count(), 0);
}

// Names the cell where the Transpose from row 0, column 1 should be after the patch.
void PresetPatchTest::followsPipes_data()
{
    QTest::addColumn<QByteArray>("patch");
    QTest::addColumn<int>("row"); // of the Transpose afterwards
    QTest::addColumn<int>("column");
    const auto move = [](const char *to) {
        return QByteArray("{'op': 'move', 'from': '/rows/0/pipes/1', 'path': '/rows/") + to + "'}";
    };
    const auto rowOf = [](const QByteArray &pipes) {
        return "{'rowType': 'pipeline', 'pipes': [" + pipes + "]}";
    };
    const QByteArray clock = rowOf("{'type': 'Clock'}");
    QTest::newRow("in its row") << move("0/pipes/3") << 0 << 3;
    QTest::newRow("to another row") << move("1/pipes/1") << 1 << 1;
    QTest::newRow("changed, and a row above")
        << "{'op': 'replace', 'path': '/rows/0/pipes/1/parameters/semitones', 'value': 7}, "
           "{'op': 'add', 'path': '/rows/0', 'value': " +
               clock + '}'
        << 1 << 1;
    // The description now holds a text that came from the Input. That must not lead to mistaking
    // one pipe for another, even though the Transpose is both moved and changed.
    QTest::newRow("changed, and beside a text from another pipe")
        << "{'op': 'copy', 'from': '/rows/0/pipes/0/type', 'path': '/description'}, " +
               move("1/pipes/1") +
               ", {'op': 'replace', 'path': '/rows/1/pipes/1/parameters/semitones', 'value': 7}"
        << 1 << 1;
    // Nothing says here that the Transpose was moved or changed. It has to be recognised by its
    // type and its neighbours, with 7 semitones in place of 0.
    QTest::newRow("the same, with all rows sent")
        << "{'op': 'replace', 'path': '/rows', 'value': [" + clock + ", " +
               rowOf("{'type': 'Input'}, {'type': 'Transpose', 'parameters': {'semitones': 7}}, "
                     "{'type': 'Chance'}, {'type': 'Delay'}, {'type': 'Output'}") +
               "]}"
        << 1 << 1;
}

// As the selection does
void PresetPatchTest::followsPipes()
{
    QFETCH(QByteArray, patch);
    QFETCH(int, row);
    QFETCH(int, column);
    ApiBench at({"Input > Transpose > Chance > Delay > Output", "Input > Output"});
    // Follows its pipe only if the model reports a move. If the pipe were removed and inserted
    // again, the index would become invalid.
    const QPersistentModelIndex pipe = at.document.index(0, 1);
    COMPARE_REPLY(at.patch(patch), 200, "{'wouldChange': true}");
    QCOMPARE(QModelIndex(pipe), at.document.index(row, column));
    // The undo has to report the move back, too.
    at.undo.undo();
    QCOMPARE(QModelIndex(pipe), at.document.index(0, 1));
}

// The Transposes of 'before' are numbered from 0 in reading order, across rows. 'known' gives that
// number for each one sent, or '-' for a new one: after "5a 1 | 5b", sending "5b 1 | 5a" should
// give "2 1 | 0".
void PresetPatchTest::knowsPipesOfSentRows_data()
{
    QTest::addColumn<QString>("before"); // Transposes: semitones, and a controller that drives them
    QTest::addColumn<QString>("sent");
    QTest::addColumn<QString>("known"); // which of the document's Transposes each one is
    const auto row = [](const char *name, const char *before, const char *sent, const char *known) {
        QTest::newRow(name) << QString(before) << QString(sent) << QString(known);
    };
    // clang-format off
    row("added, and another row changed", "5a 5b | 5c 5d 5e", "5a 5b 5f | 6c 5d 5e", "0 1 - | 2 3 4");
    row("so without controllers", "5 5 | 5 5 5", "5 5 5 | 6 5 5", "0 1 - | 2 3 4");
    row("moved to the other row", "5a 5b | 5c 5d 5e", "5a 5b 5e | 5c 5d", "0 1 4 | 2 3");
    row("exchanged", "5a 1 | 5b", "5b 1 | 5a", "2 1 | 0");
    // A controller says more than a value: 6a is the old 5a with a new value, while 5c is new
    // although it has an old value.
    row("added before a changed one", "5a 5b", "5c 6a 5b", "- 0 1");
    // With another controller but between the same neighbours, the pipe is still the same one.
    row("other controller", "5a 5b 1", "5a 5c 1 2", "0 1 2 -");
    row("row added above equal ones", "5 | 5 | 5", "1 2 | 5 | 5 | 5", "- - | 0 | 1 | 2");
    // A row that is the same as a whole goes before a single equal pipe in another row, so the 5
    // in the added row is new.
    row("row added above one that it includes", "5 | 1", "2 5 | 5 | 1", "- - | 0 | 1");
    // The unchanged row takes its own pipes 2 to 5. The row below it looks similar, but only 0 and
    // 1 are left for it, though their values differ.
    row("row added below one that it includes, others removed", "1 2 | 3 4 5 6", "3 4 5 6 | 3 4 7 5 6", "2 3 4 5 | 0 1 - - -");
    row("exchanged, and a row added", "1 | 2", "2 | 1 | 3 4", "1 | 0 | - -");
    // Equal rows are told apart by their order. The changed ones keep their places between the
    // others, so all four are known.
    row("one of equal rows changed", "5 | 5 | 5 | 5", "6 | 5 | 7 | 5", "0 | 1 | 2 | 3");
    row("row added above equal ones, one changed", "5 5 | 5 5 | 5 5", "1 | 5 5 | 5 6 | 5 5", "- | 0 1 | 2 3 | 4 5");
    row("one of equal pipes changed", "5 5 5", "5 6 5", "0 1 2");
    row("value changed, and an equal row added", "5 1 | 3", "6 1 | 3 | 5 2", "0 1 | 2 | - -");
    row("last row moved up", "1 5 5 5 | 2 5 5 5 | 3 5 5 5", "3 5 5 5 | 1 5 5 5 | 2 5 5 5", "8 9 10 11 | 0 1 2 3 | 4 5 6 7");
    row("other order", "1 2 3 | 4 5 | 6", "6 | 4 5 | 1 2 3", "5 | 3 4 | 0 1 2");
    // clang-format on
}

void PresetPatchTest::knowsPipesOfSentRows()
{
    QFETCH(QString, before);
    QFETCH(QString, sent);
    ApiBench at;
    QCOMPARE(sendRows(at, before).status, HttpStatus::Ok);
    // In reading order, so the index in this list is the number that the table uses.
    QList<pipe_id_t> old;
    for (const auto &[cell, id] : pipesFrom(at.document, 0)) {
        if (at.document.getPipeById(id).kind() == kind::transpose)
            old << id;
    }
    COMPARE_REPLY(sendRows(at, sent), 200, "{'wouldChange': true}");
    QString known;
    for (const auto &[cell, id] : pipesFrom(at.document, 0)) {
        if (cell.row > 0 && cell.column == 0)
            known += " |";
        // A pipe counts as known if it has kept its id.
        if (at.document.getPipeById(id).kind() == kind::transpose)
            known += ' ' + (old.contains(id) ? QString::number(old.indexOf(id)) : "-");
    }
    QTEST(known.trimmed(), "known");
}

// A row from Virtual A to Virtual B is there first. A new row from B to A would close a loop, and
// it is the new row's Output that gets marked as broken, while the older row stays as it was.
void PresetPatchTest::breaksLoopInNewRow()
{
    const auto row = [](const QByteArray &source, const QByteArray &destination) {
        return "{'op': 'add', 'path': '/rows/0', 'value': {'rowType': 'pipeline', 'pipes': ["
               "{'type': 'Input', 'parameters': {'source': '" +
               source + "'}}, {'type': 'Output', 'parameters': {'destination': '" + destination +
               "'}}]}}";
    };
    ApiBench at;
    at.patch(row("Virtual A", "Virtual B"));
    const auto before = contentOf(at.document, 0);
    at.patch(row("Virtual B", "Virtual A"));
    QVERIFY(contentOf(at.document, 1) == before);
    QVERIFY(at.document.table().getPipeAt({0, 1}).isBroken());
}

// The examples that zentrix-mcp gives its clients
void PresetPatchTest::appliesExamples()
{
    const QJsonArray examples =
        QJsonDocument::fromJson(fileBytes(QFINDTESTDATA("preset_patch_examples.json")))["examples"]
            .toArray();
    // A file that is missing or cannot be parsed would give an empty list, and the loop would then
    // pass without testing anything.
    QVERIFY(!examples.isEmpty());
    for (const QJsonValue &example : examples) {
        const QString title = example["title"].toString();
        QStringList rows{"Input > Transpose > Delay > Output", "# Bass", "Input", "Input > Output"};
        // This example tests for a comment in the top row, which the others do without.
        if (title == "Test then replace")
            rows.prepend("# Expected existing comment");
        ApiBench at(rows);
        // The mapping and the port name below are there for examples that work on existing ones.
        at.document.mapParameter(2, 74, {.parameter = 1});
        at.call(apiSetPortNames,
                "{'destination': 'preset', 'portNames': {'inputs': {'MIDI B': 'KEYS'}}}");
        // The bench supplies the rest of the body. The patch is set as a JSON value, so its text
        // does not go through the single-quote notation.
        QJsonObject body = at.body("{}");
        body["patch"] = example["patch"];
        const ApiReply reply = apiApplyPresetPatch(at.editor, body);
        QVERIFY2(reply.body["wouldChange"].toBool(),
                 qPrintable(title + ": " + reply.body["error"].toString()));
    }
}

void PresetPatchTest::renamesPorts()
{
    ApiBench at;
    const QByteArray names = "'portNames': {'inputs': {'USB B': 'Pads', 'MIDI A': null}}";
    // The second call sets the same names. The revision stays at 1, but the reply is the same and
    // the names are announced again, hence the count of 2.
    for (int twice = 0; twice < 2; ++twice)
        COMPARE_REPLY(at.call(apiSetPortNames, "{'destination': 'preset', " + names + '}'), 200,
                      "{'revision': 1, 'documentSnapshot': {'ok': true}, " + names + '}');
    QCOMPARE(at.announcements, 2);
    // null means that the preset has no name of its own for a port. The effective names fill such
    // gaps, so Virtual H shows its name 'TO H' although the preset does not give one.
    COMPARE_REPLY(apiPortNames(at.editor), 200, R"({
        'connected': false, 'presetPortNames': {'inputs': {'USB B': 'Pads', 'MIDI A': null}},
        'defaultPortNames': {'inputs': {'USB B': null}},
        'effectivePortNames': {'inputs': {'USB B': 'Pads'}, 'outputs': {'Virtual H': 'TO H'}},
        'portSummaryTable': [{'portType': 'physical_din5', 'direction': 'input'}, {}, {},
            {'direction': 'output', 'ports': ['USB A', 'USB B', 'USB C', 'USB D']}, {'count': 8}, {}]})");
    // The built-in name can hide a default one, though the preset's JSON leaves it out.
    COMPARE_REPLY(at.patch("{'op': 'add', 'path': '/portNames/inputs/MIDI A', 'value': 'MIDI A'}"),
                  200, "{'wouldChange': true}");
}

// Setting names must not depend on the snapshot that goes with the reply. If it cannot be made,
// the call still succeeds, with a warning in its place.
void PresetPatchTest::renamesPortsWithoutSnapshot()
{
    ApiBench at({"Input > Limiter"});
    // JSON has no word for it.
    at.document.setPipeParameter(2, at.document.getPipeById(2), limiter_param::source, 9);
    // Makes sure that the snapshot really fails for this document.
    COMPARE_REPLY(apiDocumentSnapshot(at.editor), 503, "{}");
    const ApiReply reply = at.call(
        apiSetPortNames, "{'destination': 'preset', 'portNames': {'inputs': {'USB B': 'Pads'}}}");
    COMPARE_REPLY(reply, 200, "{'warnings': [{}]}");
    QVERIFY(!reply.body.contains("documentSnapshot") && at.announcements == 1);
}

// Each 'names' text is placed behind a valid input name in the same request.
void PresetPatchTest::refusesPortNames_data()
{
    QTest::addColumn<QByteArray>("destination");
    QTest::addColumn<QByteArray>("names");
    QTest::addColumn<QString>("error");
    const auto row = [](const char *name, const QByteArray &destination, const QByteArray &names,
                        const QString &error) {
        QTest::newRow(name) << destination << names << error;
    };
    // clang-format off
    row("destination", "device", "'outputs': {}", "destination must be \"preset\" or \"default\".");
    // The unsupported key is wrong as well, but the missing device is reported first.
    row("no device", "default", "'x': 1", "Default port names can only be changed while a Zentrix device session is active.");
    row("key", "preset", "'x': 1", "portNames contains unsupported key \"x\".");
    row("direction", "preset", "'outputs': null", "portNames.outputs must be an object.");
    row("small letters", "preset", "'outputs': {'usb a': ''}", "portNames.outputs references unknown port \"usb a\".");
    row("number", "preset", "'outputs': {'USB A': 1}", "portNames.outputs.\"USB A\" must be a string or null.");
    // The limit is in bytes: 11 euro signs of three bytes each make 33, one more than the 32
    // allowed.
    row("bytes", "preset", "'outputs': {'USB A': '€€€€€€€€€€€'}", "Port name for \"USB A\" exceeds the UTF-8 byte limit of 32 bytes (33 used).");
    // clang-format on
}

void PresetPatchTest::refusesPortNames()
{
    QFETCH(QByteArray, destination);
    QFETCH(QByteArray, names);
    ApiBench at;
    const ApiReply reply = at.call(
        apiSetPortNames, "{'destination': '" + destination +
                             "', 'portNames': {'inputs': {'MIDI A': 'Keys'}, " + names + "}}");
    QTEST(reply.body["error"].toString(), "error");
    // Neither count can be negative, so a sum of 0 means that there was no undo step and no
    // announcement. The valid name 'Keys' has not been set on its own.
    QCOMPARE(at.undo.count() + at.announcements, 0);
}

// Runs with a QCoreApplication, so no display is needed. The moc file is included below because
// the Q_OBJECT class is declared in this source file and not in a header.
QTEST_GUILESS_MAIN(PresetPatchTest)
#include "preset_patch_test.moc"
