/*
 * Checks a store of fixed size whose mapping records are linked by id into one list per slot, with
 * 0 as the end of a list. The tests add, find and remove mappings and compare the order of ids
 * with the expected one. Some attach a second store that repeats each change it is told of, so a
 * change without its notice shows up as a difference. The last two use seeded random input, first
 * through insertion and removal, then as arbitrary links.
 */
#include "engine/midi_mappings.h"

#include <QtTest>

#include <algorithm>
#include <random>

namespace {

using Ids = std::vector<int>;

// Lists the record ids in the order of the walk. It returns only if the walk ends, which
// survivesAnyContent relies on when links are damaged.
Ids ids(const MidiMappings::Walk &walk)
{
    Ids found;
    std::ranges::copy(walk.begin(), walk.end(), std::back_inserter(found));
    return found;
}

// Follows a store by its notices alone, as the device does.
class Mirror final : public MidiMappings, public MidiMappings::IParamListener
{
public:
    using MidiMappings::MidiMappings;

    // Only the new value is used, so the copy stays equal as long as notices come in the order of
    // the changes.
    void onListHeadChanged(int slot, std::uint16_t, std::uint16_t after) override
    {
        setListHead(slot, after);
    }
    void onMappingChanged(std::uint16_t id, const ParamMapping &,
                          const ParamMapping &after) override
    {
        setEntry(id, after);
    }
    void onCleared() override { clear(); }
    // Notices are applied one at a time, so the borders of an update need no work.
    void onBeginUpdate() override {}
    void onEndUpdate() override {}
};

} // namespace

class MidiMappingsTest : public QObject
{
    Q_OBJECT

private slots:
    void packsRecords();
    void findsMappingsOfAPipe();
    void insertsBeforeTheNextMapping();
    void refusesWhatDoesNotFit();
    void takesNoRecordAsBusy();
    void keepsListsThroughRandomEdits();
    void survivesAnyContent();
};

void MidiMappingsTest::packsRecords()
{
    MidiMappings mappings(512);
    // Id 0 stands for no mapping, so 511 of the 512 records can be used.
    QCOMPARE(mappings.freeCount(), 511);
    const std::uint16_t id =
        mappings.addMapping(7, 20, 4, 15, 68, ParamMapping::Clip, ParamMapping::NoteOnAndOff, true);
    ParamMapping record;
    QVERIFY(mappings.getEntry(id, record));
    // Port 4 and channel 15 share the first byte as 0x4F. Pipe 7, the full range 0 to 127, the
    // flags and parameter 68 follow, then a link of 0, the end of the list. Slot 20 is not in the
    // record; only the list that holds the record tells it.
    const ParamMapping expected{
        0x4F, 7, 0, 127, 0xC2, 68, {0, 0}
    };
    QVERIFY(record == expected);
    QCOMPARE(mappings.freeCount(), 510);
}

void MidiMappingsTest::findsMappingsOfAPipe()
{
    MidiMappings mappings(10);
    // Writes a record without putting it into a list; the heads set below do that. They make 5, 9
    // the list of slot 3 and 2 the list of slot 7.
    const auto store = [&mappings](int id, int parameter, std::uint16_t next) {
        ParamMapping record{.pipe = 7, .parameter = static_cast<std::uint8_t>(parameter)};
        record.setNext(next);
        mappings.setEntry(id, record);
    };
    store(5, 1, 9);
    store(9, 2, 0);
    store(2, 3, 0);
    mappings.setListHead(3, 5);
    mappings.setListHead(7, 2);

    Ids found;
    for (const MidiMappings::param_info_t &mapping : mappings.mappingsOfPipe(7))
        found.push_back(mapping.id);
    // The result runs backwards: the later slot comes first, and within slot 3 record 9 comes
    // before 5.
    QCOMPARE(found, (Ids{2, 9, 5}));
    QVERIFY(mappings.hasMappingsForPipe(7));
    // Free records have pipe 0, and they must not pass for mappings of it.
    QVERIFY(!mappings.hasMappingsForPipe(0));
}

// Another pipe has mapping 2.
void MidiMappingsTest::insertsBeforeTheNextMapping()
{
    MidiMappings mappings(10);
    Mirror mirror(10);
    mappings.setListener(&mirror);
    constexpr int slot = 20, elsewhere = 9;
    // The parameters become 0, 1 and 1. Records 1 and 3 both belong to pipe 7 and need different
    // ones, or the third call would return record 1. Record 2 can share its parameter with record
    // 3 because its pipe is 8.
    for (const pipe_id_t pipe : {7, 8, 7})
        mappings.insertMapping(pipe, slot, {.parameter = mappings.countMappings() > 0});
    // The last argument is the id to insert in front of. The list 1 2 3 becomes 1 2 4 3 and then 5
    // 1 2 4 3. Id 9 is not in it, so record 6 goes to the end.
    QCOMPARE(mappings.insertMapping(7, slot, {.parameter = 2}, 3), 4);
    QCOMPARE(mappings.insertMapping(7, slot, {.parameter = 3}, 1), 5);
    QCOMPARE(mappings.insertMapping(7, slot, {.parameter = 4}, elsewhere), 6);
    QCOMPARE(mappings.insertMapping(7, slot, {.parameter = 4}, 1), 6); // There, behind the next.
    QCOMPARE(ids(mappings.chain(slot)), (Ids{5, 1, 2, 4, 3, 6}));
    QCOMPARE(ids(mirror.chain(slot)), ids(mappings.chain(slot)));
}

void MidiMappingsTest::refusesWhatDoesNotFit()
{
    // Three records leave room for two mappings, which the second half of the test fills.
    MidiMappings mappings(3);
    const auto add = [&mappings](int slot, int port, int channel, int parameter) {
        return mappings.addMapping(1, slot, port, channel, parameter, ParamMapping::Scale,
                                   ParamMapping::ControlChange, false);
    };
    // Each of these five calls breaks one limit. Parameter 69 is refused here, while packsRecords
    // stores 68.
    QCOMPARE(add(128, 0, 0, 0), 0);
    QCOMPARE(add(0, 16, 0, 0), 0);
    QCOMPARE(add(0, 0, 16, 0), 0);
    QCOMPARE(add(0, 0, 0, 69), 0);
    QCOMPARE(add(0, 0, 0, -1), 0);
    QCOMPARE(mappings.insertMapping(0, 0, {}), 0);

    QCOMPARE(add(0, 0, 0, 1), 1);
    QCOMPARE(add(0, 0, 0, 1), 1); // the same again
    QCOMPARE(add(0, 0, 0, 2), 2);
    QCOMPARE(add(0, 0, 0, 2), 0); // a full store refuses even that
    QVERIFY(mappings.isFull());
}

// A device that is just applying a mapping tells it with the top bit set.
void MidiMappingsTest::takesNoRecordAsBusy()
{
    MidiMappings mappings(10);
    ParamMapping record{
        .pipe = 7, .link = {4, 0x80}
    };
    mappings.setEntry(2, record);
    // This has to come before getEntry overwrites the record, so that the insertion too is given
    // the top bit. Both ways into the store must drop it; the bytes 4 and 0x80 read back as a link
    // to 4.
    const std::uint16_t added = mappings.insertMapping(7, 20, record);
    mappings.getEntry(2, record);
    QCOMPARE(record.next(), 4);
    QVERIFY(!record.isBusy());
    mappings.getEntry(added, record);
    QVERIFY(!record.isBusy());
}

// Keeps plain vectors as a model of four lists and compares both the store and its mirror with
// them after each edit. Fixed seeds make a failure repeatable with the same standard library.
void MidiMappingsTest::keepsListsThroughRandomEdits()
{
    for (int seed = 0; seed < 100; ++seed) {
        std::mt19937 engine(seed);
        const auto upTo = [&engine](int highest) {
            return std::uniform_int_distribution(0, highest)(engine);
        };
        MidiMappings mappings(40);
        Mirror mirror(40);
        mappings.setListener(&mirror);
        std::vector<Ids> lists(4);
        int count = 0;
        for (int i = 0; i < 500; ++i) {
            const int slot = upTo(3);
            Ids &list = lists[slot];
            if (upTo(1)) {
                const int id = mappings.insertMapping(
                    1, slot, {.parameter = static_cast<std::uint8_t>(upTo(20))});
                // Compared before count changes: insertion fails exactly when the store is already
                // full.
                QCOMPARE(id == 0, count == mappings.maxMappings());
                // A repeated mapping returns the id it already has, which must not be counted
                // twice.
                if (id != 0 && std::ranges::count(list, id) == 0) {
                    list.push_back(id);
                    ++count;
                }
            } else {
                const int id = upTo(45); // in this slot, in another, in none
                mappings.removeMapping(slot, static_cast<std::uint16_t>(id));
                // std::erase returns how many ids it removed, so an id that is not in this list
                // leaves the count alone.
                count -= static_cast<int>(std::erase(list, id));
            }
            QCOMPARE(ids(mappings.chain(slot)), list);
            QCOMPARE(ids(mirror.chain(slot)), list);
            QCOMPARE(mappings.countMappings(), count);
        }
        mappings.clear();
        QVERIFY(mirror.isEmpty());
        QCOMPARE(mirror.countMappings(), 0);
    }
}

void MidiMappingsTest::survivesAnyContent()
{
    // Links and heads go up to 79 while the store has at most 63 records. Lists may therefore
    // leave the store, share records or run in circles.
    for (int seed = 0; seed < 1000; ++seed) {
        std::mt19937 random(seed);
        // The capacity can be 0. Then no record is written, and each walk has to be empty.
        MidiMappings mappings(static_cast<int>(random() % 64));
        for (int id = 0; id < mappings.capacity(); ++id) {
            ParamMapping record{.pipe = static_cast<pipe_id_t>(random() % 8)};
            record.setNext(static_cast<std::uint16_t>(random() % 80));
            mappings.setEntry(id, record);
        }
        for (int slot = 0; slot < MidiMappings::slotCount; ++slot)
            mappings.setListHead(slot, static_cast<std::uint16_t>(random() % 80));

        for (int i = 0; i < 20; ++i) {
            const int slot = static_cast<int>(random() % MidiMappings::slotCount);
            mappings.insertMapping(1, slot, {.parameter = static_cast<std::uint8_t>(i)});
            mappings.removeMapping(slot, static_cast<std::uint16_t>(random() % 80));
            // The result does not matter here; the call only has to return.
            mappings.mappingsOfPipe(1);
            // A walk that went round a circle would pass this bound or not end at all.
            QVERIFY(static_cast<int>(ids(mappings.chain(slot)).size()) <= mappings.capacity());
        }
        const MidiMappings copy(mappings);
        QCOMPARE(copy.countMappings(), mappings.countMappings());
    }
}

QTEST_GUILESS_MAIN(MidiMappingsTest)
#include "midi_mappings_test.moc"
