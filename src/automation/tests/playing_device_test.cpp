/*
 * Plays keys, controls and clocks on a simulated device while the preset changes, and checks which
 * notes come out and that the device ends up with the same pipes as the document. Stage links an
 * ApiBench to the device: rows and parameters are set up first, connect() uploads them, then
 * play() sends events and change() applies an edit, each returning the notes sent meanwhile. Edits
 * reach the document directly, as a JSON patch or as a whole PresetContent, and many are undone
 * again, because sounding notes and turned values have to come out right each way.
 */
#include "automation/tests/api_bench.h"
#include "engine/kind_params.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_kind.h"
#include "testing/event_text.h"
#include "testing/linked_device.h"
#include "testing/preset_difference.h"
#include "testing/random_edits.h"

namespace {

using Edit = std::function<void(ApiBench &)>;

// A device that plays the open preset.
struct Stage : ApiBench {
    explicit Stage(const QStringList &rows = {}) : ApiBench(rows)
    {
        zentrix.device.with([](SimulatedMemory &memory) { memory.ticks = 0; });
    }

    // The upload is tried only when the link stands. What was set up before this call is on the
    // device before the first event.
    bool connect() { return zentrix.connect() && bench.uploadDocument(); }
    // Events like "on 60, clock*24", and the notes that come out for them
    QString play(const QString &events)
    {
        return zentrix.device.with([&](SimulatedMemory &memory) {
            const std::size_t before = memory.sentEvents().size();
            for (const QString &event : events.split(", ", Qt::SkipEmptyParts)) {
                // "clock*24" has 24 behind the star and is received 24 times. "on 60" has nothing
                // there, which toInt() reads as 0 and max() lifts to 1.
                for (int i = std::max(event.section('*', 1).toInt(), 1); i > 0; --i)
                    memory.receive(event_text::parse(event.section('*', 0, 0)));
            }
            return printed(memory, before);
        });
    }
    // The notes that come out while the preset is changed
    QString change(const Edit &edit)
    {
        // The device is asked before and after, but not held while the edit runs, because the edit
        // itself has to reach it.
        const auto sentCount = [this] {
            return zentrix.device.with([](auto &memory) { return memory.sentEvents().size(); });
        };
        const std::size_t before = sentCount();
        edit(*this);
        return zentrix.device.with([&](auto &memory) { return printed(memory, before); });
    }
    HeapPipes onDevice()
    {
        return zentrix.device.with([](SimulatedMemory &memory) { return memory.live().store; });
    }
    QString difference() { return ::difference(document.content().store, onDevice()); }

    WatchedLink zentrix{bench.ports(), bench.sync()};

private:
    static QString printed(const SimulatedMemory &memory, std::size_t first)
    {
        QStringList texts;
        for (std::size_t i = first; i < memory.sentEvents().size(); ++i) {
            // Clocks and controls do not show in the result, so an empty text means that no note
            // began or ended.
            if (memory.sentEvents()[i].isOfNote())
                texts << event_text::print(memory.sentEvents()[i]);
        }
        return texts.join(", ");
    }
};

Edit patch(const QByteArray &operations)
{
    // Copies the operations, since the edit is stored in a test table and runs after the argument
    // is gone. The patch also has to change something, or the comparison fails.
    return [=](ApiBench &at) { COMPARE_REPLY(at.patch(operations), 200, "{'wouldChange': true}"); };
}

using Changes = std::vector<ParamUpdate::Change>;

} // namespace

Q_DECLARE_METATYPE(Edit)
Q_DECLARE_METATYPE(Changes)

// Keys are down and controls turned while the preset changes.
class PlayingDeviceTest : public QObject
{
    Q_OBJECT

private slots:
    void endsNotes_data();
    void endsNotes();
    void endsNotesBeforeNewPipe();
    void endsNotesWithoutNoteOff_data();
    void endsNotesWithoutNoteOff();
    void endsNotesOfBrokenPipe();
    void goesOnWithKeysAfterBypass();
    void goesOnWithArpeggio_data();
    void goesOnWithArpeggio();
    void forgetsKeysOfFormerRow();
    void keepsTurnedValues();
    void keepsTurnedPorts_data();
    void keepsTurnedPorts();
    void keepsTurnedValuesApart();
    void keepsOrderOfRows_data();
    void keepsOrderOfRows();
    void followsAnyPatch();
};

void PlayingDeviceTest::endsNotes_data()
{
    QTest::addColumn<Edit>("edit");
    QTest::addColumn<QString>("played"); // while the key is down
    // index(0, 1) is the Transpose of endsNotes(). With it gone, a released key 60 would send off
    // 60 and leave 72 sounding, so the change itself has to send off 72.
    const Edit removed = [](ApiBench &at) { at.document.removePipe(at.document.index(0, 1)); };
    const auto moved = [](Cell to) {
        return [to](ApiBench &at) {
            at.document.movePipe(at.document.index(0, 1), at.document.index(to));
        };
    };
    const Edit pipeline = [](ApiBench &at) { at.document.removePipe(at.document.index(0, 0)); };
    const QByteArray semitones = "'path': '/rows/0/pipes/1/parameters/semitones'";
    QTest::newRow("pipe removed") << removed << "off 72";
    QTest::newRow("pipe moved") << Edit(moved({1, 1})) << "off 72";
    QTest::newRow("pipe moved in its row") << Edit(moved({0, 3})) << "off 72";
    QTest::newRow("pipeline removed") << pipeline << "off 72";
    QTest::newRow("octave lower by a patch")
        << patch("{'op': 'replace', " + semitones + ", 'value': 0}") << "off 72";
    QTest::newRow("pipe removed by a patch")
        << patch("{'op': 'remove', 'path': '/rows/0/pipes/1'}") << "off 72";
    QTest::newRow("pipeline removed by a patch")
        << patch("{'op': 'remove', 'path': '/rows/0'}") << "off 72";
    QTest::newRow("other pipeline removed by a patch")
        << patch("{'op': 'remove', 'path': '/rows/1'}") << "";
    // The copy takes row 0 and pushes the playing pipeline to row 1. Its note can go on only if
    // the pipeline is recognised there, and not by its position.
    QTest::newRow("longer copy put above by a patch")
        << patch("{'op': 'copy', 'from': '/rows/0', 'path': '/rows/0'}, "
                 "{'op': 'copy', 'from': '/rows/0/pipes/1', 'path': '/rows/0/pipes/1'}")
        << "";
    // The copy ends up as Input, Transpose, CC Remap, CC Remap: as long as the original, but with
    // the Output gone and another pipe doubled. Length alone cannot tell the two apart.
    QTest::newRow("copy put above by a patch, with one pipe twice in place of another")
        << patch("{'op': 'copy', 'from': '/rows/0', 'path': '/rows/0'}, "
                 "{'op': 'remove', 'path': '/rows/0/pipes/3'}, "
                 "{'op': 'copy', 'from': '/rows/0/pipes/2', 'path': '/rows/0/pipes/2'}")
        << "";
    QTest::newRow("copy put above by a patch, in another order")
        << patch("{'op': 'copy', 'from': '/rows/0', 'path': '/rows/0'}, "
                 "{'op': 'move', 'from': '/rows/0/pipes/1', 'path': '/rows/0/pipes/2'}")
        << "";
}

void PlayingDeviceTest::endsNotes()
{
    QFETCH(Edit, edit);
    Stage at({"Input > Transpose > CC Remap > Output", "Input"});
    // Pipe 2 is the Transpose, and its parameter 1 the semitones: key 60 sounds as 72.
    at.document.setPipeParameter(2, at.document.getPipeById(2), 1, 12);
    QVERIFY(at.connect());
    QCOMPARE(at.play("on 60"), "on 72");
    QTEST(at.change(edit), "played");
    QCOMPARE(at.difference(), "");
}

// The key goes up when the pipe is there, and no other Note Off comes for it.
void PlayingDeviceTest::endsNotesBeforeNewPipe()
{
    Stage at({"Input > Output"});
    QVERIFY(at.connect());
    RandomEdits random(at.document, 1);
    for (const auto &kind : pipeKinds()) {
        // The first round takes the default pipe, the second sets parameters 1 to 24 to random
        // numbers.
        for (int i = 0; i < 2; ++i) {
            pipe_t pipe = kind.makeDefault();
            for (ParamIndex param = 1; i > 0 && param < 25; ++param)
                pipe_set_param(pipe, param, static_cast<std::uint32_t>(random.below(128)));
            const Edit added = [&pipe](ApiBench &stage) {
                stage.document.addNewPipe({pipe, {}, {}}, stage.document.index(0, 1), false);
            };
            // Reaches the same content in another way: the result of adding is kept, undone and
            // then given to changePreset() as a whole.
            const Edit patched = [&added](ApiBench &stage) {
                added(stage);
                const PresetContent after = stage.document.content();
                stage.undo.undo();
                stage.document.changePreset(after);
            };
            for (const Edit &edit : {added, patched}) {
                QCOMPARE(at.play("on 60"), "on 60");
                QString played = at.change(edit);
                // Either the change ends the note or the new pipe lets the Note Off through. What
                // comes first must be off 60, even if the pipe sends more notes after it.
                played += at.play("off 60");
                QVERIFY2(played.startsWith("off 60"), qPrintable(at.rows() + ": " + played));
                QCOMPARE(at.difference(), "");
                at.undo.undo(); // does nothing where the pipe found no place
            }
        }
    }
}

// These pipes take the Note Off of a key away once they have changed, and end no notes themselves.
void PlayingDeviceTest::endsNotesWithoutNoteOff_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<Changes>("before");
    QTest::addColumn<Changes>("changes"); // none: the pipe is removed
    QTest::addColumn<QString>("played");
    using namespace transform_param;
    constexpr std::uint32_t replace = 0, notes = 2, ownData = 0;
    // Turns a note into note 9, so key 60 sounds as 9.
    const Changes otherNote = {
        {mode,        replace},
        {inputType,   notes  },
        {outputType,  notes  },
        {data1Source, ownData},
        {arg1,        9      }
    };
    // Key 60 passes through the one range, which begins there. Once ranges is 0, its Note Off
    // would no longer pass.
    const Changes onlyKey60 = {
        {range_filter_param::dropInRange, 0 },
        {range_filter_param::ranges,      1 },
        {range_filter_param::firstByte,   60}
    };
    // With this change the filter drops Note Off events, so the one for 60 has to come with the
    // change.
    QTest::newRow("filter") << "Filter" << Changes() << Changes{{filter_param::first + filter_type::noteOff, 1}}
                            << "off 60";
    QTest::newRow("filter without a range left")
        << "Note Range Filter" << onlyKey60 << Changes{{range_filter_param::ranges, 0}} << "off 60";
    // The release would now become off 8, which leaves 9 sounding.
    QTest::newRow("to another note") << "Transform" << otherNote << Changes{{arg1, 8}} << "off 9";
    QTest::newRow("from another note") << "Transform" << otherNote << Changes() << "off 9";
    QTest::newRow("other controller") << "Transform" << Changes() << Changes{{arg1, 8}} << "";
    // Bypassed, it lets key 60 through. Once active it takes the key in itself, so the plain note
    // has to end.
    QTest::newRow("arpeggiator") << "Arpeggiator" << Changes{{bypassParam, 1}}
                                 << Changes{{bypassParam, 0}} << "off 60";
}

void PlayingDeviceTest::endsNotesWithoutNoteOff()
{
    QFETCH(const QString, kind);
    QFETCH(const Changes, before);
    QFETCH(const Changes, changes);
    constexpr pipe_id_t pipe = 2;
    Stage at({"Input > " + kind + " > Output"});
    QVERIFY(at.document.modifyPipe(pipe, at.document.getPipeById(pipe), before));
    QVERIFY(at.connect());
    const Edit edit = [&changes](ApiBench &stage) {
        if (changes.empty())
            stage.document.removePipe(stage.document.index(0, 1));
        else
            stage.document.modifyPipe(pipe, stage.document.getPipeById(pipe), changes);
    };
    // Tried once before a key is down, only to learn the resulting content, which changePreset()
    // then applies as a whole in the second round.
    edit(at);
    const PresetContent after = at.document.content();
    at.undo.undo();
    const Edit patched = [&after](ApiBench &stage) { stage.document.changePreset(after); };
    for (const Edit &change : {edit, patched}) {
        QVERIFY(at.play("on 60").startsWith("on"));
        QTEST(at.change(change), "played");
        QCOMPARE(at.difference(), "");
        // The key goes up while the changed pipe is still there, and the undo then restores the
        // pipe for the next round.
        at.play("off 60");
        at.undo.undo();
    }
}

// The last Output pipe closes a loop with the pipeline above. It plays while that one is gone.
void PlayingDeviceTest::endsNotesOfBrokenPipe()
{
    constexpr int virtualA = 8, virtualB = 9;
    constexpr pipe_id_t closing = 8;
    Stage at({"Input > Output", "Input > Output", "Input > Output", "Input > Output"});
    // Pipes are numbered row by row, so odd numbers are Inputs and even ones Outputs. Row 2 leads
    // from A to B and row 3 from B back to A, which makes a loop. Without row 2, key 60 goes
    // through 1 and 2 to B, through 7 and 8 to A, and through 3 and 4 out. Once row 2 is back,
    // pipe 8 is broken again and the note has to end.
    const std::pair<int, int> ports[] = {
        {2,       virtualB},
        {3,       virtualA},
        {5,       virtualA},
        {6,       virtualB},
        {7,       virtualB},
        {closing, virtualA}
    };
    for (const auto &[pipe, port] : ports)
        at.document.setPipeParameter(pipe, at.document.getPipeById(pipe), io_param::port, port);
    QVERIFY(at.connect());
    QVERIFY(at.document.getPipeById(closing).isBroken());
    patch("{'op': 'remove', 'path': '/rows/2'}")(at);
    QCOMPARE(at.play("on 60"), "on 60");
    QCOMPARE(at.change([](ApiBench &stage) { stage.undo.undo(); }), "off 60");
    QVERIFY(at.document.getPipeById(closing).isBroken());
}

void PlayingDeviceTest::goesOnWithKeysAfterBypass()
{
    Stage at({"Input > Arpeggiator > Output"});
    QVERIFY(at.connect());
    QCOMPARE(at.play("on 60, clock"), "on 60");
    const Edit bypass = [](ApiBench &stage) {
        stage.document.toggleBypass(stage.document.index(0, 1));
    };
    QCOMPARE(at.change(bypass), "off 60");
    QCOMPARE(at.change(bypass), "");
    // The key is still down and no new Note On comes, so the arpeggiator must have kept it to play
    // again.
    QCOMPARE(at.play("clock*12"), "on 60");
}

void PlayingDeviceTest::goesOnWithArpeggio_data()
{
    QTest::addColumn<Edit>("edit");
    // The patches refer to the rows of goesOnWithArpeggio(): row 0 is Input, Transpose, and row 1
    // is Input, Arpeggiator, CC Remap, CC Remap, Output.
    const QByteArray row = "{'rowType': 'pipeline', 'pipes': [{'type': 'Input'}, "
                           "{'type': 'Arpeggiator'}, {'type': 'Output'}]}";
    const auto newRow = [](const char *name, const QByteArray &operation) {
        QTest::newRow(name) << patch(operation);
    };
    newRow("description", "{'op': 'replace', 'path': '/description', 'value': 'Encore'}");
    newRow("other pipe",
           "{'op': 'add', 'path': '/rows/0/pipes/1/parameters/bypass', 'value': true}");
    newRow("row above", "{'op': 'add', 'path': '/rows/0', 'value': " + row + '}');
    newRow("row above gone", "{'op': 'remove', 'path': '/rows/0'}");
    newRow("row moved", "{'op': 'move', 'from': '/rows/1', 'path': '/rows/0'}");
    newRow("pipe behind it",
           "{'op': 'add', 'path': '/rows/1/pipes/2', 'value': {'type': 'CC Remap'}}");
    newRow("copy in the row above, and pipe behind it",
           "{'op': 'copy', 'from': '/rows/1/pipes/1', 'path': '/rows/0/pipes/1'}, "
           "{'op': 'add', 'path': '/rows/1/pipes/2', 'value': {'type': 'CC Remap'}}");
    // Here and in the next two cases, both the original and its copy differ from the row that was
    // playing, so neither is an exact match. Still one arpeggio has to go on, and only one, or the
    // notes would stop or come twice.
    newRow("copy of its row, and a change in each",
           "{'op': 'copy', 'from': '/rows/1', 'path': '/rows/2'}, "
           "{'op': 'add', 'path': '/rows/1/pipes/1/parameters/noteLength', 'value': '1/16'}, "
           "{'op': 'add', 'path': '/rows/2/pipes/4/parameters/destination', 'value': 'MIDI B'}");
    newRow("copy of its row, and another kind of pipe behind it",
           "{'op': 'copy', 'from': '/rows/1', 'path': '/rows/2'}, "
           "{'op': 'replace', 'path': '/rows/1/pipes/3', 'value': {'type': 'CC LFO'}}, "
           "{'op': 'add', 'path': '/rows/2/pipes/4/parameters/destination', 'value': 'MIDI B'}");
    newRow("copy of its row, and one more pipe",
           "{'op': 'copy', 'from': '/rows/1', 'path': '/rows/2'}, "
           "{'op': 'add', 'path': '/rows/1/pipes/2', 'value': {'type': 'CC Remap'}}, "
           "{'op': 'add', 'path': '/rows/2/pipes/4/parameters/destination', 'value': 'MIDI B'}");
    newRow("pipe moved before it",
           "{'op': 'move', 'from': '/rows/1/pipes/3', 'path': '/rows/1/pipes/1'}");
    // The copy keeps the old order of pipes but has a bypassed Input, while the original has a new
    // order. The arpeggio must not be handed to the muted copy.
    newRow("pipe moved before it, and a muted copy of its row",
           "{'op': 'copy', 'from': '/rows/1', 'path': '/rows/2'}, "
           "{'op': 'move', 'from': '/rows/1/pipes/3', 'path': '/rows/1/pipes/1'}, "
           "{'op': 'add', 'path': '/rows/2/pipes/0/parameters/bypass', 'value': true}");
}

void PlayingDeviceTest::goesOnWithArpeggio()
{
    QFETCH(Edit, edit);
    // Numbers that a reader of the preset would not give
    Stage at({"Input > Transpose", "Input > CC Remap > CC Remap > Output"});
    // Added last, it becomes pipe 7 between pipes 3 and 4, so the numbers do not follow the
    // columns.
    at.document.addNewPipe({*pipeFromTypeName("Arpeggiator"), {}, {}}, at.document.index(1, 1),
                           false);
    QVERIFY(at.connect());
    QCOMPARE(at.play("on 60, clock*4"), "on 60");
    for (const Edit &change : {edit, Edit([](ApiBench &stage) { stage.undo.undo(); }),
                               Edit([](ApiBench &stage) { stage.undo.redo(); })}) {
        // Nothing is cut off at the change, its undo or its redo, and within the next 12 clocks
        // the running note ends and another begins.
        QCOMPARE(at.change(change), "");
        QCOMPARE(at.play("clock*12"), "off 60, on 60");
    }
}

void PlayingDeviceTest::forgetsKeysOfFormerRow()
{
    Stage at({"Input", "Input", "Input > Output"});
    // A low number, so that nothing is written between the removal and the new record
    at.document.removePipe(at.document.index(0, 0));
    at.document.addNewPipe({*pipeFromTypeName("Arpeggiator"), {}, {}}, at.document.index(0, 1),
                           false);
    QVERIFY(at.connect());
    // This is the note of row 1. The Arpeggiator in row 0 gets the key as well, but its row has no
    // Output.
    QCOMPARE(at.play("on 60"), "on 60");
    const Edit move = patch("{'op': 'move', 'from': '/rows/0/pipes/1', 'path': '/rows/1/pipes/1'}");
    // The Arpeggiator now stands between Input and Output and would take the Note Off of 60, so
    // the plain note ends here.
    QCOMPARE(at.change(move), "off 60");
    // The clocks bring no note: a key held in the former row does not count in the new one.
    QCOMPARE(at.play("clock*24"), "");
}

// The device has not told yet that the modulation wheel has turned the transposition.
void PlayingDeviceTest::keepsTurnedValues()
{
    constexpr pipe_id_t transpose = 2;
    Stage at({"Input > Transpose > Output"});
    at.document.mapParameter(transpose, 1, {.parameter = 1});
    QVERIFY(at.connect());
    const auto turned = [&] { return int(pipe_get_param(at.onDevice().pipe(transpose), 1)); };
    // The control turns parameter 1, the semitones. A value of 64 stands for no transposition, so
    // 71 gives 7.
    at.play("cc 1 71");
    // The patch is made from a document that still has the old value. Writing that back would undo
    // the turn of the wheel.
    patch("{'op': 'add', 'path': '/rows/0/pipes/1/parameters/bypass', 'value': true}")(at);
    QCOMPARE(turned(), 7);
    at.undo.undo();
    QCOMPARE(turned(), 7);
    QTRY_COMPARE(at.difference(), "");

    const QByteArray pipe = "'path': '/rows/0/pipes/2', 'value': {'type': 'CC Remap'}";
    const QByteArray bypass = "'path': '/rows/0/pipes/1/parameters/bypass', 'value': true";
    // There are two turns in each round. In the first, 72 before the patch gives 8, and 73 after
    // it gives 9. The document learns of the second turn before the undo, which must not bring
    // back an older value.
    int semitones = 7;
    for (const QByteArray &change :
         {QByteArray("'path': '/description', 'value': 'Encore'"), pipe, bypass}) {
        at.play("cc 1 " + QString::number(64 + --semitones));
        patch("{'op': 'add', " + change + '}')(at);
        QCOMPARE(turned(), semitones);
        at.play("cc 1 " + QString::number(64 + --semitones));
        QTRY_COMPARE(at.difference(), "");
        at.undo.undo();
        QCOMPARE(turned(), semitones);
    }
}

// Such as a pipeline that somebody has muted since the patch
void PlayingDeviceTest::keepsTurnedPorts_data()
{
    QTest::addColumn<int>("pipe");
    QTest::addColumn<int>("param");
    QTest::newRow("input bypassed") << 1 << int(bypassParam);
    QTest::newRow("input from another port") << 1 << int(io_param::port);
    QTest::newRow("output bypassed") << 2 << int(bypassParam);
    QTest::newRow("output to another port") << 2 << int(io_param::port);
}

void PlayingDeviceTest::keepsTurnedPorts()
{
    QFETCH(const int, pipe);
    QFETCH(const int, param);
    Stage at({"Input > Output", "Input > Output"});
    at.document.mapParameter(pipe, 20, {.parameter = static_cast<std::uint8_t>(param)});
    QVERIFY(at.connect());
    // This patch comes before the turn, so undoing it must not take the turn back.
    patch("{'op': 'replace', 'path': '/description', 'value': 'Encore'}")(at);
    at.play("cc 20 127");
    const pipe_t turned = at.onDevice().pipe(pipe);
    // Makes sure that the control has had an effect, as the comparison after the undo would prove
    // little otherwise.
    QVERIFY(pipe_get_param(turned, param) != 0);
    QTRY_COMPARE(at.difference(), "");
    at.undo.undo();
    QCOMPARE(pipe_get_param(at.onDevice().pipe(pipe), param), pipe_get_param(turned, param));
    QCOMPARE(at.difference(), "");
}

// Two layers that differ only in the control that transposes them
void PlayingDeviceTest::keepsTurnedValuesApart()
{
    Stage at({"Input > Transpose", "Input > Transpose"});
    at.document.mapParameter(2, 20, {.parameter = 1});
    at.document.mapParameter(4, 21, {.parameter = 1});
    QVERIFY(at.connect());
    // Leaves only the row of pipe 4, which control 21 then turns to 7. When row 0 returns, it has
    // to come back with 0 and leave the 7 to row 1. Matching by kind and parameters alone could
    // mix them up.
    patch("{'op': 'remove', 'path': '/rows/0'}")(at);
    at.play("cc 21 71");
    QTRY_COMPARE(at.difference(), "");
    at.undo.undo();
    QCOMPARE(int(pipe_get_param(at.document.table().getPipeAt({0, 1}), 1)), 0);
    QCOMPARE(int(pipe_get_param(at.document.table().getPipeAt({1, 1}), 1)), 7);
}

// A Program Change needs the bank that another row has chosen before.
void PlayingDeviceTest::keepsOrderOfRows_data()
{
    QTest::addColumn<Edit>("edit");
    const auto undone = [](const Edit &edit) {
        return Edit([edit](ApiBench &at) {
            edit(at);
            at.undo.undo();
        });
    };
    QTest::newRow("row removed, and back")
        << undone([](ApiBench &at) { at.document.removePipe(at.document.index(1, 0)); });
    QTest::newRow("row to another port, and back") << undone([](ApiBench &at) {
        const pipe_id_t input = at.document.getPipeIdAt(at.document.index(1, 0));
        at.document.setPipeParameter(input, at.document.getPipeById(input), io_param::port, 3);
    });
    QTest::newRow("other row patched")
        << patch("{'op': 'add', 'path': '/rows/0/pipes/1', 'value': {'type': 'CC Remap'}}");
    // The copy loses its Transpose and its Output. It is left as a lone Input above the others and
    // must add nothing to what is played.
    QTest::newRow("copy of a row patched") // and left without an Output
        << patch("{'op': 'copy', 'from': '/rows/1', 'path': '/rows/0'}, "
                 "{'op': 'remove', 'path': '/rows/0/pipes/1'}, "
                 "{'op': 'remove', 'path': '/rows/0/pipes/1'}");
}

void PlayingDeviceTest::keepsOrderOfRows()
{
    QFETCH(const Edit, edit);
    Stage at({"Input > Transpose > Output", "Input > Output"});
    at.document.setPipeParameter(2, at.document.getPipeById(2), 1, 12);
    // Now the row of pipes 4 and 5 stands above that of pipes 1 to 3. Played by number instead of
    // by row, 72 would come before 60.
    at.document.movePipe(at.document.index(0, 0), at.document.index(1, 0));
    QVERIFY(at.connect());
    const QString key = "on 60, off 60", played = "on 60, on 72, off 60, off 72";
    QCOMPARE(at.play(key), played);
    edit(at);
    QCOMPARE(at.play(key), played);
    QCOMPARE(at.difference(), "");
}

void PlayingDeviceTest::followsAnyPatch()
{
    Stage at;
    QVERIFY(at.connect());
    for (int seed = 0; seed < 30; ++seed) {
        // Somebody else's edits of the same preset, as a patch
        ApiBench other;
        // Each seed goes on from what the one before has left, so both benches begin with equal
        // content.
        other.bench.installDocument(at.document.content(), {});
        RandomEdits edits(other.document, seed);
        for (int i = edits.below(20); i >= 0; --i)
            edits.makeOne();
        unmapUnknownParameters(other);
        const QJsonObject preset = apiCurrentPreset(other.editor).body["preset"].toObject();
        const PresetContent before = at.document.content();
        const ApiReply reply =
            at.patch("{'op': 'replace', 'path': '/rows', 'value': " +
                     QJsonDocument(preset["rows"].toArray()).toJson(QJsonDocument::Compact) + '}');
        QCOMPARE(static_cast<int>(reply.status), 200);
        const PresetContent after = at.document.content();
        QCOMPARE(apiCurrentPreset(at.editor).body["preset"].toObject()["rows"], preset["rows"]);
        QCOMPARE(at.difference(), "");
        QCOMPARE(pipeline_status_text(MidiPipeline::check(after.store)), "ok");
        // A patch without effect leaves no step of its own to undo, so undo() would take back that
        // of an earlier seed.
        if (!reply.body["wouldChange"].toBool())
            continue;

        at.undo.undo();
        QCOMPARE(::difference(at.document.content().store, before.store), "");
        QCOMPARE(at.difference(), "");
        at.undo.redo();
        QCOMPARE(::difference(at.document.content().store, after.store), "");
        QCOMPARE(at.difference(), "");
    }
}

QTEST_MAIN(PlayingDeviceTest)
#include "playing_device_test.moc"
