/*
 * Puts one preset in the place of another in a pipe store that is in use, with as few writes as it
 * can. A table of pipe numbers, such as samePlaces makes, goes to keepNumbers, which renumbers the
 * new preset to match the present one. keepTurnedValues can then carry over values turned
 * meanwhile, and exchangePreset writes the differences. Both of these look up pipes of the two
 * presets by the same number, so the renumbering has to come first. Number 0 stands for no pipe
 * throughout.
 */
#include "model/document/preset_exchange.h"

#include "engine/kind_params.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"
#include "model/document/undo_commands.h"

#include <algorithm>
#include <bitset>
#include <ranges>

namespace {

using Chain = std::vector<pipe_id_t>;

// Copies the numbers out, so that a caller can still walk them after the links in the records have
// changed.
Chain chainOf(const MidiPipes &pipes, pipe_id_t first)
{
    Chain chain;
    std::ranges::copy(pipes.chain(first), std::back_inserter(chain));
    return chain;
}

// In the order of the rows.
std::vector<Chain> chainsOf(const MidiPipes &pipes)
{
    std::vector<Chain> chains;
    for (int id = 1; id < pipes.capacity(); ++id) {
        if (pipe_is_generator(pipes.pipe(static_cast<pipe_id_t>(id))))
            chains.push_back(chainOf(pipes, static_cast<pipe_id_t>(id)));
    }
    // Pipelines of equal order stay in the order of their pipe numbers, because the sort is
    // stable.
    std::ranges::stable_sort(chains, {}, [&pipes](const Chain &chain) {
        return generator_get_order(pipes.pipe(chain.front()));
    });
    return chains;
}

// Row by row.
Chain placedPipes(const MidiPipes &pipes)
{
    Chain placed;
    for (const Chain &chain : chainsOf(pipes))
        placed.insert(placed.end(), chain.begin(), chain.end());
    return placed;
}

// The record without what its place gives it.
pipe_t withoutPlace(pipe_t pipe)
{
    // Two records that differ only in their links, their broken flag or a generator's pipe[1] are
    // equal after this. The parameter is a copy, so the caller's record keeps all of them.
    if (pipe_is_listed(pipe))
        pipe_set_list_next(pipe, 0);
    if (pipe_is_generator(pipe))
        pipe[1] = 0;
    pipe.setNext(0);
    pipe.setBroken(false);
    return pipe;
}

// Where an old number is not kept, one that is free now comes first: a pipe or mapping must not
// pass for another that had its number.
template <typename Number> class Numbers
{
public:
    template <typename IsFree> Numbers(int capacity, const IsFree &isFree)
    {
        // Two passes, each upwards from 1, so 0 is never given out. With capacity 6 and numbers 2
        // and 4 in use, the order is 1, 3, 5, 2, 4.
        for (const bool free : {true, false}) {
            for (int number = 1; number < capacity; ++number) {
                if (isFree(number) == free)
                    m_left.push_back(static_cast<Number>(number));
            }
        }
    }
    // False for 0 and for a number that has been given out already, which is how a second claim is
    // noticed.
    bool take(Number number) { return std::erase(m_left, number) > 0; }
    Number takeNext(Number above = 0) // or another, when there is none above
    {
        // Searches in the order of m_left, not by size. With 1, 3, 5, 2, 4 left and `above` 3 it
        // gives 5, then 4, and then, with none above 3, the first one left, which is 1. At least
        // one number must be left.
        auto next = std::ranges::find_if(m_left, [=](Number number) { return number > above; });
        if (next == m_left.end())
            next = m_left.begin();
        const Number number = *next;
        m_left.erase(next);
        return number;
    }

private:
    std::vector<Number> m_left;
};

void renumberPipes(MidiPipes &pipes, const PipeNumbers &numbers)
{
    // Old and new numbers overlap, so the records are read from a copy. If 2 becomes 5 and 3
    // becomes 2, a pipe 2 that leads to 3 is written as 5 and leads to 2.
    const MidiPipes before(pipes);
    pipes.clear();
    // numbers[0] must be 0: empty lists and the ends of chains go through the table like any other
    // number.
    for (int list = 0; list < MidiPipes::listCount; ++list)
        pipes.setPortHead(list, numbers[before.getPortHead(list)]);
    for (int id = 1; id < before.capacity(); ++id) {
        pipe_t record = before.pipe(static_cast<pipe_id_t>(id));
        if (record.kind() == 0)
            continue;
        if (pipe_is_listed(record))
            pipe_set_list_next(record, numbers[pipe_get_list_next(record)]);
        record.setNext(numbers[record.next()]);
        pipes.setPipe(numbers[id], record);
    }
}

// `pipes` are the new numbers of the mapped pipes. The order of a pipe's mappings is that of their
// numbers, and stays.
std::vector<std::uint16_t> numberMappings(const MidiMappings &preset, const MidiMappings &present,
                                          const PipeNumbers &pipes)
{
    // Indexed by the old number of a mapping. One that belongs to no pipe keeps 0 here.
    std::vector<std::uint16_t> numbers(preset.capacity());
    Numbers<std::uint16_t> left(preset.capacity(), [&](int id) {
        ParamMapping mapping;
        return !present.getEntry(id, mapping) || mapping.pipe == 0;
    });
    for (int pipe = 1; pipe < MidiPipes::maxSlots; ++pipe) {
        auto mappings = preset.mappingsOfPipe(static_cast<pipe_id_t>(pipe));
        std::ranges::sort(mappings, {}, &MidiMappings::param_info_t::id);
        // Damaged lists can run together, and then have the same records.
        const auto again = std::ranges::unique(mappings, {}, &MidiMappings::param_info_t::id);
        mappings.erase(again.begin(), again.end());
        const auto known = present.mappingsOfPipe(pipes[pipe]);
        std::vector<std::uint16_t> own;
        for (MidiMappings::param_info_t &mapping : mappings) {
            // The new pipe number goes in before the comparison, since the mappings in `known`
            // carry that one.
            mapping.mapping.pipe = pipes[pipe];
            const auto same = std::ranges::find_if(known, [&](const auto &other) {
                return other.slot == mapping.slot && other.mapping.isSameMapping(mapping.mapping);
            });
            // Of two equal mappings only the first can take the number; the other gets a new one
            // below.
            if (same != known.end() && left.take(same->id))
                own.push_back(same->id);
        }
        // Sorted, so that back() is the greatest and new numbers are sought above it. Say the
        // mappings 3, 5 and 8 have found 7 and 2, and 9 is the next free one: the sorted list 2,
        // 7, 9 is dealt out as 3 to 2, 5 to 7 and 8 to 9. So the order of the old numbers stays,
        // even where a mapping then gets a number that another one matched.
        std::ranges::sort(own);
        while (own.size() < mappings.size())
            own.push_back(left.takeNext(own.empty() ? 0 : own.back()));
        std::ranges::sort(own);
        for (std::size_t i = 0; i < own.size(); ++i)
            numbers[mappings[i].id] = own[i];
    }
    return numbers;
}

void renumberMappings(MidiMappings &mappings, const MidiMappings &present, const PipeNumbers &pipes)
{
    const MidiMappings before(mappings);
    const std::vector<std::uint16_t> numbers = numberMappings(before, present, pipes);
    mappings.clear();
    for (int slot = 0; slot < MidiMappings::slotCount; ++slot) {
        std::uint16_t next = 0;
        std::vector<std::uint16_t> chain;
        std::ranges::copy(before.chain(slot), std::back_inserter(chain));
        // From the tail, so that the new number of the following mapping is known when a record is
        // written. A chain 4, 7 with new numbers 2 and 5 writes 5 with no next, then 2 leading to
        // 5, and the head becomes 2. An empty chain gets head 0.
        for (const std::uint16_t id : chain | std::views::reverse) {
            ParamMapping mapping;
            before.getEntry(id, mapping);
            mapping.pipe = pipes[mapping.pipe];
            mapping.setNext(next);
            next = numbers[id];
            mappings.setEntry(next, mapping);
        }
        mappings.setListHead(slot, next);
    }
}

using PipeSet = std::bitset<MidiPipes::maxSlots>;

// Of a chain, the pipes that stay in it and in their order: as many as possible.
PipeSet stayingPipes(const MidiPipes &pipes, const Chain &chain, const MidiPipes &preset,
                     const Chain &after)
{
    // This finds the longest run of `after` whose places in the old chain rise. If 1 2 3 4 becomes
    // 1 3 2 4, the lengths for 1, 3, 2, 4 are 1, 2, 2, 3. The run ends with 4 and leads back over
    // 3 to 1, so these three stay and pipe 2 has to leave.
    std::array<int, MidiPipes::maxSlots> places{}; // in the chain, from 1
    int place = 0;
    for (const pipe_id_t id : chain)
        places[id] = ++place;

    std::array<int, MidiPipes::maxSlots> lengths{}; // of the longest run that ends with each pipe
    PipeNumbers previous{};                         // in that run
    pipe_id_t last = 0;
    for (std::size_t i = 0; i < after.size(); ++i) {
        const pipe_id_t id = after[i];
        // A pipe that is new to the chain, or has another kind under the same number, keeps length
        // 0 and so can never be part of a run.
        if (places[id] == 0 || preset.pipe(id).kind() != pipes.pipe(id).kind())
            continue;
        for (std::size_t j = 0; j < i; ++j) {
            if (places[after[j]] < places[id] && lengths[after[j]] > lengths[previous[id]])
                previous[id] = after[j];
        }
        // Entry 0 is the empty run. Its length stays 0, so a pipe with nothing before it gets
        // length 1.
        lengths[id] = lengths[previous[id]] + 1;
        if (lengths[id] > lengths[last])
            last = id;
    }
    PipeSet staying;
    for (; last != 0; last = previous[last])
        staying.set(last);
    return staying;
}

} // namespace

PipeNumbers samePlaces(const MidiPipes &preset, const MidiPipes &present)
{
    PipeNumbers numbers{};
    const std::vector<Chain> chains = chainsOf(preset), others = chainsOf(present);
    // Compared strictly by position: if the present row is Input, Transpose, Output and the new
    // one Input, Output, only the Input finds its partner. Places that one preset lacks are left
    // at 0.
    for (std::size_t row = 0; row < std::min(chains.size(), others.size()); ++row) {
        for (std::size_t i = 0; i < std::min(chains[row].size(), others[row].size()); ++i) {
            const pipe_id_t id = chains[row][i], other = others[row][i];
            if (preset.pipe(id).kind() == present.pipe(other).kind())
                numbers[id] = other;
        }
    }
    return numbers;
}

void keepNumbers(HeapPipes &preset, const HeapPipes &present, PipeNumbers numbers)
{
    MidiPipes &pipes = preset;
    const MidiPipes &presentPipes = present;
    Numbers<pipe_id_t> left(pipes.capacity(), [&](int id) {
        return !presentPipes.isValidId(id) ||
               presentPipes.pipe(static_cast<pipe_id_t>(id)).kind() == 0;
    });
    // All claims are settled before any new number is drawn, or a new pipe could take one that a
    // later pipe keeps. If pipes 2 and 5 both claim 4, pipe 2 gets it and pipe 5 draws another.
    for (pipe_id_t &number : numbers) {
        if (!left.take(number))
            number = 0;
    }
    for (int id = 1; id < pipes.capacity(); ++id) {
        if (pipes.pipe(static_cast<pipe_id_t>(id)).kind() != 0 && numbers[id] == 0)
            numbers[id] = left.takeNext();
    }
    renumberPipes(preset, numbers);
    renumberMappings(preset, present, numbers);
}

void keepTurnedValues(MidiPipes &preset, const MidiPipes &present, const MidiPipes &turned)
{
    // By their places: a pipe that undo has brought back can have another number.
    const Chain places = placedPipes(present), turnedPlaces = placedPipes(turned);
    for (std::size_t i = 0; i < std::min(places.size(), turnedPlaces.size()); ++i) {
        const pipe_id_t slot = places[i];
        const pipe_t before = present.pipe(slot), after = preset.pipe(slot);
        pipe_t pipe = turned.pipe(turnedPlaces[i]);
        // Nothing to carry over if the place now has another kind of pipe, or if the turned record
        // differs from the present one in its place only.
        if (before.kind() != after.kind() || pipe.kind() != after.kind() ||
            withoutPlace(pipe) == withoutPlace(before))
            continue;
        // Starts from the turned record and lays the differences between the presets over it. A
        // value of 50 in both presets that was turned to 70 stays 70; if the new preset has 60, it
        // becomes 60.
        for (const auto &[param, value] : changesBack(after, before, pipe, {}))
            pipe_set_param(pipe, param, value);
        PipeGraph(preset).updateRouting(slot, pipe);
    }
}

void exchangePreset(HeapPipes &store, const HeapPipes &preset)
{
    MidiPipes &pipes = store;
    PipeGraph graph(pipes);
    Chain leaving; // their chain, or their place in it
    // While the pipelines are still whole. The first pipe of one that goes ends all its notes.
    for (const Chain &chain : chainsOf(pipes)) {
        // A pipeline counts as the same one when its first pipe has the same number in both
        // presets.
        const Chain after = chainOf(preset, chain.front());
        const PipeSet staying = stayingPipes(pipes, chain, preset, after);
        // A held note would meet the new pipe only at its end: if 60 was started before and a
        // transposition by 5 comes in, its note-off leaves as 65 and 60 hangs. So the notes end
        // first.
        if (std::ranges::any_of(after, [&](pipe_id_t id) {
                return !staying[id] && pipe_changes_notes(preset.pipe(id));
            }))
            graph.endNotes(chain.front());
        for (const pipe_id_t id : chain) {
            const pipe_t wanted = preset.pipe(id), present = pipes.pipe(id);
            // A pipe that leaves, or that the new preset marks as broken, is bypassed through the
            // graph while its links still stand. Its final record follows further down.
            if (!staying[id] || (wanted.isBroken() && !present.isBroken()))
                graph.setParams(id, ParamUpdate(bypassParam, true).changes);
            else if (withoutPlace(wanted) != withoutPlace(present))
                graph.setParams(id, changesBack(wanted, present, present, {}));
            if (!staying[id])
                leaving.push_back(id);
        }
    }
    // A pipe must not go on with the keys of its former place.
    for (const pipe_id_t id : leaving)
        pipes.setPipe(id, {});
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        if (pipes.getPortHead(list) != preset.getPortHead(list))
            pipes.setPortHead(list, preset.getPortHead(list));
    }
    // Compares whole records, links included, so this is where new pipes appear and new links are
    // made. A number that the preset does not use gets a blank record, and isValidId is asked
    // before the preset is read there.
    for (int id = 1; id < pipes.capacity(); ++id) {
        const auto slot = static_cast<pipe_id_t>(id);
        const pipe_t wanted =
            preset.isValidId(id) && preset.pipe(slot).kind() != 0 ? preset.pipe(slot) : pipe_t();
        if (pipes.pipe(slot) != wanted)
            pipes.setPipe(slot, wanted);
    }
    // The steps above write only pipes and port heads; the mappings have not been touched until
    // here.
    store.fillFrom(preset);
}
