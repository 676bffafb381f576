/*
 * Plays random stories of edits, files, stores, loads, knob turns and restarts against a simulated
 * device, and asks after each event whether the window still agrees with the device and whether
 * unkept work could be replaced without a question. Story performs the events and keeps its own
 * record beside the bench: which origin each slot and the playing preset have, and which bytes a
 * file holds. Its flags carry a failure from an event to problem(), which compares that record
 * with what the bench claims. Events and slots are drawn from the story's seeded generator, so a
 * failing seed can be told again.
 */
#include "engine/kinds/io_pipes.h"
#include "model/files/preset_stream.h"
#include "testing/open_preset.h"
#include "testing/random_edits.h"

#include <QtTest>

#include <ranges>
#include <set>

namespace {

// Stories use slots 0 to 3. The initial values of origins and latest rely on this number, so they
// have to change with it.
constexpr int slotCount = 4;

// Of the preset, however its pipes are numbered
QByteArray bytesOf(const SimulatedPreset &preset)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    writePresetStore(stream, preset.store);
    // Only the decoded comments are encoded again, so padding behind them makes no difference
    // between two presets.
    return bytes + encodeAnnotations(decodeAnnotations(preset.comments).comments);
}

// Somebody works with presets, in the window and at the device.
struct Story : OpenPreset {
    Story(int seed, quint8 minor, int commentSize) : edits(document, seed)
    {
        const Annotations comments{
            {0, QString(commentSize, 'x')}
        };
        zentrix.device.with([&](SimulatedMemory &memory) {
            memory.firmware = {1, minor, 9};
            for (int slot = 0; slot < slotCount; ++slot) {
                SimulatedPreset &preset = memory.stored(slot);
                // Each slot gets an input of its own port, 0 to 3, so the four presets differ in
                // their bytes and one can't pass for a kept copy of another.
                preset.store.setPipe(1, make_input_pipe(static_cast<port_t>(slot)));
                preset.store.setPortHead(slot, 1);
                preset.comments = encodeAnnotations(comments).leftJustified(1024, '\0');
            }
            // Slot 0 plays first, which matches the initial value 0 of played.
            memory.load(0);
        });
    }

    void edit(int)
    {
        for (int i = 0; i < 10; ++i)
            edits.makeOne();
    }
    void undo(int) { bench.undo(); }
    void undoAll(int)
    {
        while (bench.undoStack().canUndo())
            bench.undo();
    }
    void redo(int) { bench.redo(); }
    void save(int)
    {
        // The device's bytes stand for the file's, since problem() has found window and device
        // equal after the event before.
        bench.markSaved("song.zxp");
        kept.insert(playedBytes());
    }
    void store(int slot)
    {
        hasFailed |= !bench.deviceStore(slot);
        // The slot now holds a state of the playing preset. With origins {0, 1, 2, 3} and played
        // 0, a store in slot 2 gives {0, 1, 0, 3}.
        origins[slot] = played;
    }
    void load(int slot)
    {
        hasFailed |= !bench.deviceLoad(slot);
        played = origins[slot];
    }
    void open(const QString &file)
    {
        bench.installDocument(PresetContent(), file);
        hasFailed |= !bench.uploadDocument();
        // An opened preset gets a number that no slot has yet: latest starts at 4, so the first
        // one is 5.
        played = ++latest;
    }
    void openFile(int) { open("empty.zxp"); }
    void beginAnew(int) { open({}); }

    void storeAtDevice(int slot)
    {
        zentrix.device.with(
            [slot](SimulatedMemory &memory) { memory.answer(request::storePreset(slot)); });
        // This has to precede follow(), because the correction below may read the origin of this
        // very slot.
        origins[slot] = played;
        const QByteArray before = playedBytes();
        follow();
        if (playedBytes() != before) // Without a mark, the store has passed for a load.
            played = origins[bench.sync().currentPreset()];
    }
    void loadAtDevice(int slot)
    {
        zentrix.device.with([slot](SimulatedMemory &memory) { memory.load(slot); });
        played = origins[slot];
        follow();
    }
    void turnKnob(int value)
    {
        const auto pipe = static_cast<pipe_id_t>(1 + edits.below(3));
        // Asked before the turn, which changes the played bytes and would make a kept preset look
        // unkept.
        const bool wasKept = isKept();
        zentrix.device.with([=](SimulatedMemory &memory) { memory.turnKnob(pipe, 1, value); });
        if (wasKept) // Nobody is asked for the sake of a knob.
            kept.insert(playedBytes());
        follow();
    }
    void follow() // as the window does
    {
        bench.sync().monitor();
        if (bench.sync().isConnected() && !bench.isInStep())
            bench.takeDevicePreset();
    }

    void connectAgain(int)
    {
        bench.leaveDevice();
        returnToDevice();
    }
    void restart(int slot)
    {
        // What happens at the device from here on is met by an emptied window in returnToDevice(),
        // as after a new start of the program. follow() takes a preset only while connected.
        bench.leaveDevice();
        if (edits.below(2))
            storeAtDevice(slot);
        if (edits.below(2))
            loadAtDevice(edits.below(slotCount));
        if (edits.below(2))
            turnKnob(slot);
        bench.installDocument(PresetContent(), {});
        returnToDevice();
    }
    void returnToDevice()
    {
        const QByteArray before = playedBytes();
        hasFailed |= !takeOver();
        // Connecting may change the window but not what the device plays, so differing bytes mean
        // that work was lost there.
        isTakenBack = playedBytes() != before;
    }

    QByteArray playedBytes()
    {
        return zentrix.device.with([](SimulatedMemory &memory) { return bytesOf(memory.live()); });
    }
    bool isKept() // what the device plays, by a slot or a file
    {
        const QByteArray bytes = playedBytes();
        return kept.contains(bytes) || zentrix.device.with([&bytes](SimulatedMemory &memory) {
            return std::ranges::any_of(std::views::iota(0, slotCount), [&](int slot) {
                return bytesOf(memory.stored(slot)) == bytes;
            });
        });
    }
    QString problem()
    {
        bench.noticeStoreAtDevice(); // as the window does before it asks
        if (hasFailed)
            return "a command failed";
        if (isTakenBack)
            return "the connect took something back";
        if (!bench.isInStep() || !difference().isEmpty())
            return "the window shows another preset than the device plays";
        for (int slot = 0; slot < slotCount; ++slot) {
            // A slot that the bench says the preset belongs in is replaced without a question,
            // which is right only for the same origin. After opening a file as 5, slot 2 of origin
            // 2 must not count as its place.
            if (bench.belongsInSlot(slot) && origins[slot] != played)
                return QString("a store would replace preset %1 unasked").arg(slot);
        }
        const UnsavedWork work = bench.connectConfirmations(EditorAction::NewPreset);
        const bool isAsked = work.onDevice || work.inWindow;
        // One of three things must hold: somebody is asked, the document is empty, or a slot or
        // file has the played bytes.
        return isAsked || document.isEmpty() || isKept()
                   ? ""
                   : "a new preset would replace this one unasked";
    }

    RandomEdits edits;
    // Presets of one origin are states of the same preset, and may replace each other.
    int origins[slotCount] = {0, 1, 2, 3}, played = 0, latest = slotCount;
    std::set<QByteArray> kept; // by a file
    bool hasFailed = false, isTakenBack = false;
};

// An edit is listed twice and so comes up in 2 of 15 draws, since undo, redo and stores need edits
// to work on.
constexpr struct {
    const char *name;
    void (Story::*happen)(int slot); // or the value of a knob
} events[] = {
    {"edit",            &Story::edit         },
    {"edit",            &Story::edit         },
    {"undo",            &Story::undo         },
    {"undo all",        &Story::undoAll      },
    {"redo",            &Story::redo         },
    {"save",            &Story::save         },
    {"store",           &Story::store        },
    {"load",            &Story::load         },
    {"open a file",     &Story::openFile     },
    {"begin anew",      &Story::beginAnew    },
    {"store at device", &Story::storeAtDevice},
    {"load at device",  &Story::loadAtDevice },
    {"turn a knob",     &Story::turnKnob     },
    {"connect again",   &Story::connectAgain },
    {"restart",         &Story::restart      },
};

} // namespace

// Whatever happens to a preset, nothing replaces the only copy of one unasked.
class PresetStoriesTest : public QObject
{
    Q_OBJECT

private slots:
    void endWell_data();
    void endWell();
};

void PresetStoriesTest::endWell_data()
{
    QTest::addColumn<int>("minor"); // of the firmware
    QTest::addColumn<int>("commentSize");
    QTest::newRow("marked presets") << 16 << 0;
    QTest::newRow("firmware without marks") << 15 << 0;
    QTest::newRow("comments without room for a mark") << 16 << 1015;
}

// ZX_STORIES=300 tells as many instead of a few.
void PresetStoriesTest::endWell()
{
    QFETCH(int, minor);
    QFETCH(int, commentSize);
    constexpr int usualStories = 10, length = 15;
    // An unset or unreadable variable counts as 0, so the larger value keeps at least 10 stories.
    // ZX_STORIES=5 still tells 10.
    const int stories = std::max(usualStories, qEnvironmentVariableIntValue("ZX_STORIES"));
    for (int seed = 0; seed < stories; ++seed) {
        Story at(seed, static_cast<quint8>(minor), commentSize);
        QVERIFY(at.takeOver());
        QStringList told;
        for (int i = 0; i < length; ++i) {
            const auto &event = events[at.edits.below(std::size(events))];
            const int slot = at.edits.below(slotCount);
            told << QString("%1 %2").arg(event.name).arg(slot);
            (at.*event.happen)(slot);
            // Checked after each event instead of at the end, so the list told stops at the event
            // that caused the problem.
            if (const QString problem = at.problem(); !problem.isEmpty())
                QFAIL(qPrintable(QString("%1 after %2").arg(problem, told.join(", "))));
        }
    }
}

QTEST_MAIN(PresetStoriesTest)
#include "preset_stories_test.moc"
