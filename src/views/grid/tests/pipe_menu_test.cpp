/*
 * Tests the context menu of the grid: which entries a cell gets, and what happens when one is
 * triggered. Device stands in for the hardware and Provider for the window, so the tests can
 * decide what arrives and what happens while a file is chosen. Each test builds a document, runs
 * an entry by its number and checks the rows, the undo steps or the messages. Several of them
 * change the document while the entry is still waiting for an answer, as the menu must cope with
 * that.
 */
#include "views/grid/pipe_menu.h"

#include "engine/pipe_graph.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "testing/attentive_user.h"
#include "testing/modal_dialog.h"
#include "testing/preset_rows.h"

#include <QTemporaryFile>
#include <QTest>

namespace {

// These numbers are not places in the menu: for the head of a pipeline, the duplicate with
// mappings is listed fourth but has number 2.
enum { duplicateWithMappings = 2, insertFile = 4, changePort = 5, insertSlot3 = 9 };

// In step, with a preset in slot 3.
struct Device final : DummySync {
    bool isSynced() const override { return true; }
    bool hasCapability(quint32) const override { return true; }
    int currentPreset() const override { return 2; }
    // Sets bit 2 alone. Slots count from 0, so this is the one that the menu calls Preset 3.
    quint32 storedPresetMask() const override { return 1u << 2; }
    Download download(int) override { return stored; }
    QString presetName(int) override
    {
        // Counts the requests for texts, by which a test sees whether the device was asked on
        // after a failed download.
        ++textRequests;
        return "Stage";
    }
    bool downloadPresetPortNames(PortNames &, int) override { return !isLostAtTexts; }
    Annotations downloadAnnotations(int) override
    {
        ++textRequests;
        return {
            {0, "above"}
        };
    }

    Download stored = failed(0);
    int textRequests = 0;
    bool isLostAtTexts = false;
};

// Inserts presets as they are.
struct Provider final : IModelDataProvider {
    QString askFileName() override
    {
        // A test that lets a file be chosen must set this function, as calling an empty
        // std::function throws.
        duringChoice();
        return file;
    }
    std::shared_ptr<PipelineModel> loadForInsertion(const Insertion &insertion,
                                                    const PresetContent &preset) override
    {
        title = insertion.title;
        return std::make_shared<PipelineModel>(preset, undo, sync);
    }

    DummySync sync;
    QUndoStack undo;
    QString file, title;
    std::function<void()> duringChoice;
};

// Disabled entries stand in brackets, sub-menus end with what they hold.
QString text(const std::vector<PipeMenuEntry> &entries)
{
    QStringList texts;
    for (const PipeMenuEntry &entry : entries) {
        QString line = entry.kind == PipeMenuEntry::Separator ? "-" : entry.text;
        if (entry.kind == PipeMenuEntry::CheckableOn)
            line += " (on)";
        // The entries of a sub-menu are written in the same way, so one string shows the whole
        // tree: "Append: A, [B]" has two children, of which B is disabled.
        if (!entry.children.empty())
            line += ": " + text(entry.children);
        texts += entry.enabled ? line : '[' + line + ']';
    }
    return texts.join(", ");
}

} // namespace

class PipeMenuTest : public QObject
{
    Q_OBJECT

private slots:
    void offersWhatTheCellTakes_data();
    void offersWhatTheCellTakes();
    void showsAmpersandOfPortName();
    void insertsStoredPreset_data();
    void insertsStoredPreset();
    void insertsAFileWhereItsRowHasGone();
    void duplicatesWhatFits();
    void refusesWhenThePresetHasChanged();
    void samePortIsNoEdit();
};

void PipeMenuTest::offersWhatTheCellTakes_data()
{
    QTest::addColumn<int>("row");
    QTest::addColumn<int>("column");
    QTest::addColumn<QString>("entries");

    const QString duplicate =
        "&Duplicate Whole Pipeline, Duplicate Whole Pipeline (with &Mappings), ";
    // Of the numbered slots, just the third is stored in Device, so the others stand in brackets.
    const QString presets =
        " from &Preset...: &Current Preset (3), -, [Preset &1], [Preset &2], Preset &3 (stored), "
        "[Preset &4], [Preset &5], [Preset &6], [Preset &7], [Preset &8]";
    const QString insert = "Insert from &File..., Insert" + presets;
    QTest::newRow("head") << 0 << 0
                          << "Add Comment..., &Remove Whole Pipeline, " + duplicate +
                                 "&Bypass, &Change Source of all MIDI A pipes, " + insert;
    QTest::newRow("bypassed pipe")
        << 0 << 1 << "Add Comment..., &Remove, " + duplicate + "&Bypass (on), " + insert;
    QTest::newRow("comment") << 1 << 0 << "&Remove";
    QTest::newRow("below all") << 2 << 0
                               << "Add Comment..., Append from &File..., Append" + presets;
}

void PipeMenuTest::offersWhatTheCellTakes()
{
    QFETCH(const int, row);
    QFETCH(const int, column);
    Device device;
    QUndoStack undo;
    PipelineModel document(undo, device);
    document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
    document.addNewPipe({*pipeFromTypeName("Transpose"), {}, {}}, document.index(0, 1), false);
    // Leads to the "(on)" that is expected for cell (0, 1). The comment added below becomes row 1,
    // which leaves row 2 as the free place below all.
    document.toggleBypass(document.index(0, 1));
    document.addComment({}, "note", false);
    Provider provider;
    QTEST(text(PipeMenu(document, provider, nullptr).getPipeMenuEntries({row, column})), "entries");
}

void PipeMenuTest::showsAmpersandOfPortName()
{
    Device device;
    QUndoStack undo;
    PipelineModel document(undo, device);
    document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
    PortNames names;
    // In the text of a menu, a single ampersand marks the next letter as a shortcut. It has to be
    // doubled to be seen as a character.
    names.of(PortDir::Input, 0) = "D&B";
    document.setPortNames(PresetNames, names, true);
    Provider provider;
    const QString menu = text(PipeMenu(document, provider, nullptr).getPipeMenuEntries({0, 0}));
    QVERIFY2(menu.contains("of all MIDI D&&B pipes"), qPrintable(menu));
}

void PipeMenuTest::insertsStoredPreset_data()
{
    QTest::addColumn<int>("error");
    QTest::addColumn<bool>("arrives");
    QTest::addColumn<int>("rows");
    QTest::newRow("whole") << 0 << true << 2;
    QTest::newRow("broken") << 7 << false << 0;
    QTest::newRow("lost on the way") << 0 << false << 0;
    // Here the pipes arrive but the port names do not. Nothing may be inserted then, although the
    // name and the comments have already been read.
    QTest::newRow("lost before its texts") << 0 << true << 0;
}

void PipeMenuTest::insertsStoredPreset()
{
    QFETCH(const int, error);
    QFETCH(const bool, arrives);
    QFETCH(const int, rows);
    Device device;
    device.stored = failed(error);
    // This also holds for the two cases whose pipes do not arrive, where it makes no difference:
    // the insertion ends before it asks for port names.
    device.isLostAtTexts = rows == 0;
    if (arrives) {
        device.stored = std::make_shared<HeapPipes>(256, 512);
        PipeGraph(**device.stored).insertPipe(0, *pipeFromTypeName("Input"));
    }
    QUndoStack undo;
    PipelineModel document(undo, device);
    Provider provider;
    PipeMenu(document, provider, nullptr).triggerPipeMenuEntry({0, 0}, insertSlot3);
    QCOMPARE(document.table().getRowCount(), rows);
    // The title is formed from slot 2 as "Preset 3". It stays empty when the insertion ends before
    // the provider is shown anything.
    QCOMPARE(provider.title, QString(rows > 0 ? "Preset 3" : ""));
    QCOMPARE(device.textRequests > 0, arrives); // a lost device is not asked on
}

// AI clients edit the preset while somebody looks for the file, and while he reads a warning.
void PipeMenuTest::insertsAFileWhereItsRowHasGone()
{
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync);
    addRows(document, {"Input > Output", "Input > Output", "Input > Transpose > Delay > Output"});
    // Used twice: while the file is chosen, and again while the warning is open. Of three rows one
    // is left, and the inserted one makes two.
    const auto removeFirstRow = [&] { document.removePipe(document.index(0, 0)); };
    QTemporaryFile file;
    QVERIFY(file.open());
    // The product is one that is not known. This brings up the warning during which the second row
    // is removed.
    file.write(R"({"version": 1, "rows": [{"rowType": "pipeline", "pipes": [{"type": "Input"},
        {"type": "CC", "product": {"manufacturer": "Nobody", "name": "None"}}]}]})");
    // Writes out what is still buffered, as the file is read through another object. It stays on
    // the disk until `file` is destroyed.
    file.close();
    Provider provider;
    provider.file = file.fileName();
    provider.duringChoice = [&] {
        document.removePipe(document.index(2, 1)); // whose menu was opened
        removeFirstRow();
        answerAndClose([&](QWidget &) { removeFirstRow(); });
    };
    PipeMenu(document, provider, nullptr).triggerPipeMenuEntry({2, 1}, insertFile);
    QCOMPARE(document.table().getRowCount(), 2);
    // The inserted row has the two pipes Input and CC. It must stand above the row whose menu was
    // opened, which still has three after losing its Transpose.
    QCOMPARE(document.table().getColumnCount(0), 2); // The longer row is still below.
}

void PipeMenuTest::duplicatesWhatFits()
{
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync, nullptr, 6, 2); // 5 pipes, 1 mapping
    addRows(document, {"Input > Transpose > Output"});
    // Takes the single mapping there is room for, so the copy can have none.
    document.mapParameter(document.table().getPipeIdAt({0, 1}), 7, {});
    Provider provider;
    // Agrees to the question, and gives the messages.
    const QStringList messages = chooseFile({}, [&] {
        PipeMenu(document, provider, nullptr).triggerPipeMenuEntry({0, 0}, duplicateWithMappings);
    });
    // Three of the 5 places are taken. The copy gets the other two, for Input and Transpose, and
    // goes without its Output.
    QCOMPARE(document.table().getColumnCount(1), 2);
    QCOMPARE(messages, {"Out of mappings memory! 1 mapping couldn't be set."});
}

void PipeMenuTest::refusesWhenThePresetHasChanged()
{
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync, nullptr, 6); // 5 pipes
    addRows(document, {"Input > Transpose > Output"});
    Provider provider;
    for (const int action : {duplicateWithMappings, changePort}) {
        const int steps = undo.count();
        // Comes while the entry asks.
        QTimer::singleShot(0, &document, [&] { document.setDescription(QString::number(action)); });
        AttentiveUser user;
        user.buttons = QStringList{"Yes", "OK"};
        PipeMenu(document, provider, nullptr).triggerPipeMenuEntry({0, 0}, action);
        // The one new step is the description. The entry itself must add none.
        QCOMPARE(undo.count(), steps + 1);
        // Message 0 is the question or dialog of the entry, message 1 the refusal.
        QCOMPARE(user.takeSeen().value(1),
                 QString("The preset changed meanwhile. Please open the menu again."));
    }
}

void PipeMenuTest::samePortIsNoEdit()
{
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync);
    addRows(document, {"Input > Output"});
    const int steps = undo.count();
    Provider provider;
    AttentiveUser user;
    // Accepts the dialog with the port that it shows at first.
    user.buttons = QStringList{"OK"};
    PipeMenu(document, provider, nullptr).triggerPipeMenuEntry({0, 0}, changePort);
    // Just the dialog was seen, so there was no message after it either.
    QCOMPARE(user.takeSeen().size(), 1);
    QCOMPARE(undo.count(), steps);
}

QTEST_MAIN(PipeMenuTest)
#include "pipe_menu_test.moc"
