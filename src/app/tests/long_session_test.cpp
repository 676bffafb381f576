/*
 * Lets a random but repeatable user work on a window that is connected to a simulated device, and
 * demands before each new step that nothing has been lost. Session holds the window, the device,
 * the Musician that edits and the AttentiveUser that answers dialogs. In a round losesNothing()
 * first waits until the device holds what the window shows, then looks for unexpected messages,
 * then has a changed preset saved, read back and compared by its listing, and only then does
 * something new. The seed fixes the device's first contents and the choice of steps.
 */
#include "app/main_window.h"
#include "app/tests/musician.h"
#include "engine/pipe_kind.h"
#include "engine/virtual_routing.h"
#include "model/document/document_context.h"
#include "model/dummy_sync.h"
#include "model/files/preset_file.h"
#include "model/pipes/pipe_json.h"
#include "model/preset/broken_pipes.h"
#include "testing/attentive_user.h"
#include "testing/failure.h"
#include "testing/preset_difference.h"
#include "testing/simulator/simulated_device.h"
#include "views/grid/pipeline_view.h"
#include "views/properties/properties_pane.h"

#include <QTemporaryDir>
#include <QTest>

namespace {

constexpr int filledSlots = 3;

// As somebody left it after an evening: pipes and mappings have their numbers out of order, with
// gaps between them.
void fillAtRandom(SimulatedPreset &slot, int seed)
{
    DummySync noDevice;
    QUndoStack undo;
    PipelineModel document(undo, noDevice);
    const DocumentContext context(document);
    PipeModel properties(context.names());
    const auto select = [&](const QModelIndex &cell) {
        properties.setPipe(document.getPipeIdAt(cell), &document);
    };
    Musician musician(document, properties, select, seed);
    // Goes on past 200 edits if need be, so that each slot has at least one pipeline row and not
    // comments alone.
    for (int edit = 0; edit < 200 || !document.table().hasPipelineRow(); ++edit)
        musician.edit();

    // Copied number by number, so that the gaps stay. The numbers begin at 1, since 0 means no
    // pipe.
    for (int id = 1; id < MidiPipes::maxSlots; ++id)
        slot.store.setPipe(id, document.getPipes().pipe(id));
    for (int list = 0; list < MidiPipes::listCount; ++list)
        slot.store.setPortHead(list, document.getPipes().getPortHead(list));
    slot.store.fillFrom(document.getMappings());
    slot.comments = encodeAnnotations(document.getAnnotations()).leftJustified(1024, '\0');
}

using PipeText = std::function<QString(const pipe_t &)>;

// Zeros are left out: parameters 0, 5, 0 give " 1=5". A value lost on the way still shows, as its
// entry is missing from one of the two texts.
QString everyNumber(const pipe_t &pipe)
{
    QString text;
    for (ParamIndex param = 0; param <= ParamMapping::maxParameter; ++param) {
        if (const std::uint32_t value = pipe_get_param(pipe, param))
            text += QString(" %1=%2").arg(param).arg(value);
    }
    return text;
}

QString numbersAndBreak(const pipe_t &pipe)
{
    return everyNumber(pipe) + (pipe.isBroken() ? " broken" : "");
}

// A pipe stays broken when its loop is opened elsewhere, but comes back whole from a file.
bool isEveryBreakNeeded(const MidiPipes &pipes)
{
    // Each broken pipe is made whole in a copy of its own while the others stay broken; its break
    // is needed if that closes a loop. Without broken pipes the answer is true.
    return std::ranges::all_of(brokenPipes(pipes), [&pipes](pipe_id_t id) {
        MidiPipes trial(pipes);
        pipe_t whole = pipes.pipe(id);
        whole.setBroken(false);
        trial.setPipe(id, whole);
        return VirtualRouting(trial).hasLoop();
    });
}

// JSON leaves out what has no meaning at present, rounds times and percentages to what the window
// shows, and has one word for all table entries that are off.
QString numbersInJson(const pipe_t &pipe)
{
    const BasePipeNameProvider names;
    const DetachedPipeContext context(names);
    const QJsonObject json = exportPipeParametersJson(pipe, context).value_or(QJsonObject());
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    // The text begins with the whole JSON, so rounded values are compared in the form that the
    // file gives them. The raw numbers are added just for keys that should come back exactly.
    QString text = QJsonDocument(json).toJson(QJsonDocument::Compact);
    for (const IParam &param : descriptor->getParams()) {
        const QString key = param.getKey(pipe);
        const QVariant value = param.getEditValue(pipe);
        const bool mayBeRounded = editedAs<IntegerValue>(value) || editedAs<RealValue>(value);
        if (json.contains(key) && !mayBeRounded && json[key] != -1)
            text += QString(" %1=%2").arg(key).arg(pipe_get_param(pipe, param.getParamIndex()));
    }
    return text;
}

// A line for each text, pipe and mapping, without the numbers that files deal out anew.
QStringList listing(PresetContent preset, const PipeText &numbers)
{
    MidiPipelineTableModel table;
    // The table works on the store of preset, which is this function's own copy.
    table.attach(preset.store, preset.store);
    table.setAnnotations(preset.comments);
    QStringList lines{preset.description};
    const PortNames &names = preset.portNames[PresetNames];
    lines << QStringList(names.begin(), names.end()).join(',');
    for (int row = 0; row < table.getRowCount(); ++row) {
        lines << table.getComment(row);
        // Past the last pipe of a row the id is 0, which ends the loop; a comment row ends it at
        // once.
        for (int column = 0; const pipe_id_t id = table.getPipeIdAt({row, column}); ++column) {
            const pipe_t pipe = preset.store.pipe(id);
            lines << getPipeDisplayName(pipe) + ' ' + numbers(pipe);
            QStringList mappings;
            for (const auto &[mapping, number, slot] : preset.store.mappingsOfPipe(id))
                mappings << QString::asprintf("%d: %d %d-%d %d > %d", slot, mapping.portAndChannel,
                                              mapping.low, mapping.high, mapping.flags,
                                              mapping.parameter);
            // A file may bring the mappings of a pipe back in another order, which does not count
            // as a difference.
            mappings.sort();
            lines << mappings;
        }
    }
    return lines;
}

// The window, a device that was filled before it came, and somebody who tries everything on both.
class Session
{
public:
    explicit Session(int seed)
        : m_musician(
              m_document, m_window.findChild<PropertiesPane *>()->model(),
              std::bind_front(&PipelineView::setCurrentIndex, m_window.findChild<PipelineView *>()),
              seed)
    {
        m_user.buttons = QStringList{"Discard", "Close without Saving", "Yes"};
        m_device.with([seed](SimulatedMemory &memory) {
            memory.ticks = 0;
            // Seed 1 gives the slots -3, -4 and -5, seed 2 gives -6, -7 and -8. No two slots share
            // a seed in this way, and the minus keeps them apart from the positive seed of
            // m_musician.
            for (int slot = 0; slot < filledSlots; ++slot)
                fillAtRandom(memory.stored(slot), -(seed * filledSlots + slot));
            memory.load(0);
        });
        m_window.deviceConnect();
    }

    void doSomething()
    {
        // Out of 100 numbers 70 are edits, 8 undo, 4 redo, 6 removals, 7 controller events, and
        // one each is left for the five rare actions. With an empty document 95 does nothing, and
        // neither does 98 before preset.json exists.
        const int choice = m_musician.below(100), slot = m_musician.below(filledSlots);
        if (choice < 70)
            m_musician.edit();
        else if (choice < 78)
            trigger("actionUndo");
        else if (choice < 82)
            trigger("actionRedo");
        else if (choice < 88)
            trigger("actionRemove");
        else if (choice < 95)
            turnController();
        else if (choice == 95 && !m_document.isEmpty())
            m_window.deviceStore(slot);
        else if (choice == 96)
            m_window.deviceLoad(slot);
        else if (choice == 97)
            switchOnDevice(slot);
        else if (choice == 98 && QFile::exists(m_folder.filePath("preset.json")))
            m_window.openPreset(m_folder.filePath(slot ? "preset.zxp" : "preset.json"));
        else if (choice == 99)
            reconnect();
    }

    // Empty while the device holds what the window shows. What the device did takes a poll to show.
    QString differenceToDevice()
    {
        if (!m_window.workbench().isInStep())
            return "not in step";
        const SimulatedPreset played =
            m_device.with([](SimulatedMemory &memory) { return memory.live(); });
        if (decodeAnnotations(played.comments).comments != m_document.getAnnotations())
            return "comments";
        if (played.portNames[0] != m_document.getPortName(PresetNames, PortDir::Input, 0).toUtf8())
            return "port name";
        // An upload leaves those mapping records on the device that none of its lists reaches.
        HeapPipes reached = played.store;
        // Clears the mappings alone and keeps the pipes; fillFrom() then brings back those that
        // the lists reach.
        reached.MidiMappings::clear();
        reached.fillFrom(played.store);
        return difference(m_document.content().store, reached);
    }

    void checkFiles()
    {
        const QStringList present = listing(m_document.content(), numbersAndBreak);
        if (std::exchange(m_checked, present) == present)
            return;
        // A pipe whose break is no longer needed comes back whole, so in that case the breaks are
        // left out of the comparison.
        saveAndOpen("preset.zxp",
                    isEveryBreakNeeded(m_document.getPipes()) ? numbersAndBreak : everyNumber);
        // Written second, so where preset.json exists preset.zxp does too; doSomething() relies on
        // that when it opens either.
        if (m_document.table().hasPipelineRow()) // JSON cannot hold comments alone
            saveAndOpen("preset.json", numbersInJson);
    }

    QStringList messages()
    {
        QStringList seen = m_user.takeSeen();
        seen.removeAll("Unsaved Changes");
        for (const QString &question : seen.filter("on the Zentrix will be replaced"))
            seen.removeAll(question);
        return seen;
    }

private:
    void saveAndOpen(const QString &name, const PipeText &numbers)
    {
        const DocumentContext context(m_document);
        const PresetFile file(context);
        const QString path = m_folder.filePath(name);
        const PresetContent preset = m_document.content();
        // A failed QCOMPARE returns from this function only; the loop in losesNothing() stops by
        // asking currentTestFailed().
        QCOMPARE(failure(file.write(path, preset)), QString());
        const Result<LoadedPreset> opened = file.read(path);
        QCOMPARE(failure(opened), QString());
        QCOMPARE(listing(opened->preset, numbers), listing(preset, numbers));
    }

    void trigger(const char *action) { m_window.findChild<QAction *>(action)->trigger(); }

    void turnController()
    {
        const auto event = midi_event_t::controlChange(m_musician.below(2), m_musician.below(8),
                                                       m_musician.below(128));
        m_device.with([event](SimulatedMemory &memory) { memory.receive(event); });
    }

    void switchOnDevice(int slot)
    {
        // A slot that is already current is not loaded again; either way the window must come to
        // show it as current.
        if (slot != m_window.workbench().sync().currentPreset())
            m_device.with([slot](SimulatedMemory &memory) { memory.load(slot); });
        QTRY_COMPARE(m_window.workbench().sync().currentPreset(), slot);
    }

    void reconnect()
    {
        m_window.deviceDisconnect();
        m_window.deviceConnect();
    }

    const QTemporaryDir m_folder;
    // Declared before the window, so that it outlives the window that is connected to it.
    SimulatedDevice m_device;
    MainWindow m_window;
    PipelineModel &m_document = m_window.document();
    Musician m_musician;
    AttentiveUser m_user;
    QStringList m_checked; // the preset that was saved last
};

} // namespace

class LongSessionTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void losesNothing_data();
    void losesNothing();
};

// For a longer search: SESSIONS=500 long_session_test
void LongSessionTest::losesNothing_data()
{
    QTest::addColumn<int>("seed");
    // Without SESSIONS the value is 0 and the seeds 1 and 2 run; 500 gives the seeds 1 to 500.
    for (int seed = 1; seed <= std::max(qEnvironmentVariableIntValue("SESSIONS"), 2); ++seed)
        QTest::addRow("%d", seed) << seed;
}

void LongSessionTest::losesNothing()
{
    QFETCH(int, seed);
    Session session(seed);
    for (int step = 0; step < 300 && !QTest::currentTestFailed(); ++step) {
        // Asks again and again, because a change takes a while to pass between window and device.
        QTRY_COMPARE(session.differenceToDevice(), QString());
        QCOMPARE(session.messages(), QStringList());
        session.checkFiles();
        session.doSomething();
    }
}

QTEST_MAIN(LongSessionTest)
#include "long_session_test.moc"
