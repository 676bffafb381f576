/*
 * Runs the edit functions of the API against the document of an ApiBench and compares the reply,
 * the rows and the undo history. Accepted and refused edits come from two data tables that pair a
 * function pointer with a request body: edits() expects one undo step, refuses() expects status
 * 400 and none. The other tests chain several calls on one bench, because mapping numbers,
 * capacities and permissions depend on what the calls before have left.
 */
#include "automation/document_edits.h"

#include "automation/tests/api_bench.h"

using Edit = ApiReply (*)(ApiEditor &, const QJsonObject &);
// Lets QVariant hold the function pointer, which addColumn and QFETCH need. The macro has to stand
// at global scope, so the alias does too.
Q_DECLARE_METATYPE(Edit)

namespace {

const QString pipeline = "Input > Transpose > Output";

// Gives the members without the outer braces, so that a test can put a mappingId in front. The
// text in changed takes the place of member wherever it occurs: mapping("74", "75") asks for slot
// 75 and leaves the rest alone.
QByteArray mapping(const QByteArray &member = {}, const QByteArray &changed = {})
{
    // The range runs downwards, and the port has a name other than the one in replies:
    // editsMappings() expects the same order back, but 'MIDI B' for the port.
    QByteArray text = "'address': [[0, 1]], 'mapping': {'slot': 74, 'parameter': 'semitones', "
                      "'port': 'FROM B', 'channel': 16, 'range': [100, 20], 'mode': 'Clip', "
                      "'source': 'Note On & Off'}";
    return member.isEmpty() ? text : text.replace(member, changed);
}

} // namespace

class DocumentEditsTest : public QObject
{
    Q_OBJECT

private slots:
    void edits_data();
    void edits();
    void refuses_data();
    void refuses();
    void editsMappings();
    void duplicatesOnlyWhatFits();
    void tellsWhatDocumentForbids();
};

void DocumentEditsTest::edits_data()
{
    QTest::addColumn<Edit>("edit");
    QTest::addColumn<QByteArray>("body");
    QTest::addColumn<QByteArray>("expected");
    QTest::addColumn<QString>("rows"); // %1 is the pipeline as it was
    const auto row = [](const char *name, Edit edit, const QByteArray &body,
                        const QByteArray &expected, const QString &rows) {
        QTest::newRow(name) << edit << '{' + body + '}' << "{'ok': true, " + expected + '}'
                            << QString(rows).replace("%1", pipeline);
    };
    // clang-format off
    row("description", apiSetDescription, "'description': 'Split'", "'operation': 'set_description', 'description': 'Split'", "%1 | # a");
    row("move", apiMoveRow, "'sourceRow': '1', 'destinationRow': 0", "'operation': 'move', 'sourceRow': 1", "# a | %1");
    row("duplicate", apiDuplicatePipeline, "'row': 0, 'withMappings': true", "'duplicatedRow': 1", "%1 | %1 | # a");
    row("insert", apiInsertPipe, "'address': [[0, 2]], 'type': 'Transpose', 'parameters': {'semitones': 7}", "'pipe': {'address': [[0, 2]], 'parameters': {'semitones': 7}}", "Input > Transpose > Transpose > Output | # a");
    row("append source", apiInsertPipe, "'address': [[2, 0]], 'type': 'Input'", "'address': [[2, 0]]", "%1 | # a | Input");
    row("source as modifier", apiInsertPipe, "'address': [[0, 1]], 'type': 'Clock'", "'address': [[0, 1]]", "Input > Clock > Transpose > Output | # a");
    row("parameters", apiSetPipeParameters, "'address': [[0, 1]], 'parameters': {'semitones': -3}", "'pipe': {'parameters': {'semitones': -3}}", "%1 | # a");
    row("remove pipe", apiRemovePipe, "'address': [[0, 1]]", "'address': [[0, 1]]", "Input > Output | # a");
    row("remove pipeline", apiRemovePipe, "'address': [[0, 0]]", "'address': [[0, 0]]", "# a");
    // Only the row of the address counts here. Column 9 lies beyond the three pipes, yet it is
    // accepted and returned as sent.
    row("comment above", apiInsertComment, "'address': [[0, 9]], 'comment': 'b'", "'operation': 'insert', 'address': [[0, 9]]", "# b | %1 | # a");
    row("comment at the end", apiInsertComment, "'address': [[2, 0]], 'comment': 'b'", "'operation': 'insert'", "%1 | # a | # b");
    row("change comment", apiUpdateComment, "'address': [[1, 0]], 'comment': 'b'", "'operation': 'update'", "%1 | # b");
    row("remove comment", apiRemoveComment, "'address': [[1, 0]]", "'operation': 'remove'", "%1");
    // clang-format on
}

void DocumentEditsTest::edits()
{
    QFETCH(Edit, edit);
    QFETCH(QByteArray, body);
    QFETCH(QByteArray, expected);
    ApiBench at({pipeline, "# a"});
    // The stale request comes first, with body.mid(1) dropping the brace that the new member
    // brings along. The bench stands at revision 4, so 3 gives 409, and the same edit must still
    // have its full effect afterwards.
    COMPARE_REPLY(at.call(edit, "{'expectedRevision': 3, " + body.mid(1)), 409,
                  "{'error': 'Revision mismatch.', 'expectedRevision': 3, 'revision': 4}");
    const ApiReply reply = at.call(edit, body);
    // The expected text names only some of the members. The revision is not among them and is
    // compared separately.
    COMPARE_REPLY(reply, 200, expected);
    QCOMPARE(reply.body["revision"].toInt(), apiRevision(at.document));
    QTEST(at.rows(), "rows");
    // One step covers the whole edit, and the stale request has added none.
    QCOMPARE(at.undo.count(), 1);
}

void DocumentEditsTest::refuses_data()
{
    QTest::addColumn<Edit>("edit");
    QTest::addColumn<QByteArray>("body");
    QTest::addColumn<QByteArray>("error");
    const auto row = [](const char *name, Edit edit, const QByteArray &body,
                        const QByteArray &error) {
        QTest::newRow(name) << edit << '{' + body + '}' << error;
    };
    const QByteArray tooLong(1025, 'x');
    // clang-format off
    row("long description", apiSetDescription, "'description': '" + tooLong + '\'', "Description exceeds the UTF-8 byte limit of 1024 bytes (1025 used).");
    row("first bad member", apiDuplicatePipeline, "'row': -1", "row must be a non-negative integer.");
    row("duplicate comment", apiDuplicatePipeline, "'row': 1, 'withMappings': false", "row does not reference a pipeline.");
    row("move to itself", apiMoveRow, "'sourceRow': 1, 'destinationRow': 1", "sourceRow and destinationRow must differ.");
    row("move beyond", apiMoveRow, "'sourceRow': 1, 'destinationRow': 3", "destinationRow is out of range.");
    row("unknown type", apiInsertPipe, "'address': [[0, 1]], 'type': 'Reverb'", "Unknown pipe type `Reverb`.");
    row("null parameters", apiInsertPipe, "'address': [[0, 1]], 'type': 'Delay', 'parameters': null", "parameters must be an object when provided.");
    row("input inside", apiInsertPipe, "'address': [[0, 2]], 'type': 'Input'", "Event source pipes must be inserted at column 0.");
    // The same address as in "behind output", but a second Output gets its own message in place of
    // the one about the column.
    row("second output", apiInsertPipe, "'address': [[0, 3]], 'type': 'Output'", "Pipe address row already contains an output pipe.");
    row("early output", apiInsertPipe, "'address': [[2, 0]], 'type': 'Output'", "Output pipes must be inserted at the end of a pipeline.");
    row("behind output", apiInsertPipe, "'address': [[0, 3]], 'type': 'Delay'", "Pipe address column is out of range.");
    row("no address", apiRemovePipe, "'address': '0'", "address must be an array.");
    // Revision, address and comment are all wrong. The reply is about the comment and has status
    // 400, so the comment is checked before the revision could give 409.
    row("empty comment, and stale", apiInsertComment, "'expectedRevision': 0, 'address': [], 'comment': ''", "comment must be a non-empty string.");
    row("comment at comment", apiInsertComment, "'address': [[1, 0]], 'comment': 'b'", "Insert comment address row does not reference a pipeline or append position.");
    row("long new comment", apiInsertComment, "'address': [[0, 0]], 'comment': '" + tooLong + '\'', PipelineModel::commentsExceedCapacity);
    row("long comment", apiUpdateComment, "'address': [[1, 0]], 'comment': '" + tooLong + '\'', PipelineModel::commentsExceedCapacity);
    row("no comment", apiRemoveComment, "'address': [[0, 0]]", "Remove comment address row does not reference a comment.");
    row("mapping with number", apiAddMapping, mapping("'slot'", "'mappingId': 1, 'slot'"), "mapping contains unsupported key `mappingId`.");
    row("slot", apiAddMapping, mapping("74", "128"), "mapping.slot is out of range.");
    row("parameter", apiAddMapping, mapping("semitones", "amount"), "Unknown mapped parameter `amount`.");
    row("port", apiAddMapping, mapping("FROM B", "midi b"), "Unknown mapping port `midi b`.");
    row("channel", apiAddMapping, mapping("16", "17"), "mapping.channel must be an integer from 1 to 16.");
    row("range", apiAddMapping, mapping("100", "128"), "mapping.range values must be integers from 0 to 127.");
    row("source", apiAddMapping, mapping("Note On & Off", ""), "Unknown mapping source.");
    row("mapping 0", apiRemoveMapping, "'address': [[0, 1]], 'mappingId': 0", "mappingId must be a positive integer.");
    // clang-format on
}

void DocumentEditsTest::refuses()
{
    QFETCH(Edit, edit);
    QFETCH(QByteArray, body);
    QFETCH(QByteArray, error);
    ApiBench at({pipeline, "# a", "Input"});
    COMPARE_REPLY(at.call(edit, body), 400, "{'error': '" + error + "'}");
    QCOMPARE(at.undo.count(), 0);
}

void DocumentEditsTest::editsMappings()
{
    ApiBench at({pipeline});
    COMPARE_REPLY(
        at.call(apiAddMapping, '{' + mapping() + '}'), 200,
        "{'mappingId': 1, 'pipe': {'mappings': [{'slot': 74, 'port': 'MIDI B', 'channel': "
        "16, 'range': [100, 20], 'mode': 'Clip', 'source': 'Note On & Off'}]}}");
    // The same slot, port and channel on the same pipe collide with mapping 1. The revision in the
    // reply is still 4, as the refused call changes nothing.
    COMPARE_REPLY(at.call(apiAddMapping, '{' + mapping() + '}'), 400,
                  "{'conflictingMappingId': 1, 'slot': 74, 'address': [[0, 1]], 'revision': 4}");
    // A mapping does not collide with itself, and putting the same content in its place leaves the
    // revision at 4.
    COMPARE_REPLY(at.call(apiReplaceMapping, "{'mappingId': 1, " + mapping() + '}'), 200,
                  "{'mappingId': 1, 'revision': 4}");
    at.call(apiAddMapping, '{' + mapping("74", "75") + '}');
    // 65537 is 65536 + 1. Cut to 16 bits it would be 1, and the existing mapping would be removed.
    COMPARE_REPLY(at.call(apiRemoveMapping, "{'address': [[0, 1]], 'mappingId': 65537}"), 400,
                  "{'error': 'Mapping does not exist on the addressed pipe.', 'mappingId': 65537}");
    COMPARE_REPLY(at.call(apiRemoveMapping, "{'address': [[0, 1]], 'mappingId': 1}"), 200, "{}");
    // The new record takes the first free number.
    COMPARE_REPLY(at.call(apiReplaceMapping, "{'mappingId': 2, " + mapping("74", "76") + '}'), 200,
                  "{'mappingId': 1, 'pipe': {'mappings': [{'slot': 76}]}}");
}

void DocumentEditsTest::duplicatesOnlyWhatFits()
{
    ApiBench at({pipeline});
    // The 7 comes back as maxPipeCount. With 2 as the other number, maxMappingCount is 1, so the
    // one mapping added below fills it.
    at.document.setCapacities(7, 2);
    at.call(apiAddMapping, '{' + mapping() + '}');
    COMPARE_REPLY(at.call(apiDuplicatePipeline, "{'row': 0, 'withMappings': true}"), 400,
                  "{'requiredMappingCount': 1, 'usedMappingCount': 1, 'maxMappingCount': 1}");
    // Without its mapping the pipeline fits once. After that 7 of 7 count as used, and the three
    // pipes of another copy are refused.
    COMPARE_REPLY(at.call(apiDuplicatePipeline, "{'row': 0, 'withMappings': false}"), 200, "{}");
    COMPARE_REPLY(at.call(apiDuplicatePipeline, "{'row': 0, 'withMappings': false}"), 400,
                  "{'error': 'Requested duplication would exceed the pipe capacity limit.', "
                  "'requiredPipeCount': 3, 'usedPipeCount': 7, 'maxPipeCount': 7}");
}

void DocumentEditsTest::tellsWhatDocumentForbids()
{
    ApiBench at({pipeline, "# a"});
    at.call(apiAddMapping, '{' + mapping() + '}');
    // Comes after the mapping has been added, since that is an edit as well. The replacement and
    // the removal below refer to this mapping.
    at.document.setAllowedEdits(0);
    const std::pair<Edit, QByteArray> requests[] = {
        {apiMoveRow,           "{'sourceRow': 0, 'destinationRow': 1}" },
        {apiDuplicatePipeline, "{'row': 0, 'withMappings': false}"     },
        {apiInsertPipe,        "{'address': [[0, 1]], 'type': 'Delay'}"},
        {apiAddMapping,        '{' + mapping("74",                       "75") + '}'},
        {apiReplaceMapping,                    "{'mappingId': 1, " + mapping("74",                                            "75") + '}'},
        {apiRemoveMapping,         "{'mappingId': 1, 'address': [[0, 1]]}"     },
    };
    // Status 503 instead of 400 tells the client that the state of the document stands in the way,
    // not the request.
    for (const auto &[edit, body] : requests)
        COMPARE_REPLY(at.call(edit, body), 503, "{'ok': false}");
}

QTEST_GUILESS_MAIN(DocumentEditsTest)
#include "document_edits_test.moc"
