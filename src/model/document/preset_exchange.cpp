#include "model/document/preset_exchange.h"

#include "engine/kind_params.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"
#include "model/document/undo_commands.h"

#include <algorithm>
#include <ranges>
#include <set>

namespace {

using Chain = std::vector<pipe_id_t>;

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

// The record with what its place gives it taken from another one, whose kind is the same or none.
pipe_t atPlaceOf(pipe_t pipe, const pipe_t &other)
{
    if (pipe_is_listed(pipe))
        pipe_set_list_next(pipe, pipe_get_list_next(other));
    if (pipe_is_generator(pipe))
        pipe[1] = other[1];
    pipe.setNext(other.next());
    pipe.setBroken(other.isBroken());
    return pipe;
}

pipe_t withoutPlace(const pipe_t &pipe) { return atPlaceOf(pipe, {}); }

constexpr int sameKind = 1, equalPipes = 3;

int likeness(const pipe_t &pipe, const pipe_t &other)
{
    if (pipe.kind() != other.kind())
        return 0;
    return withoutPlace(pipe) == withoutPlace(other) ? equalPipes : sameKind;
}

// What a pipeline of the new preset has in common with one of the present preset.
struct Match {
    pipe_id_t first, presentFirst;
    int score = 0;
    std::vector<std::pair<pipe_id_t, pipe_id_t>> pipes = {}; // in the order of both
    int distance = 0; // in rows, from the beginning or the end: it tells equal pipelines apart
};

Match matchOf(const MidiPipes &preset, const Chain &chain, const MidiPipes &present,
              const Chain &other)
{
    const auto likenessAt = [&](std::size_t i, std::size_t j) {
        return likeness(preset.pipe(chain[i]), present.pipe(other[j]));
    };
    // The most that the pipes from chain[i] and other[j] on have in common.
    std::vector<std::vector<int>> most(chain.size() + 1, std::vector<int>(other.size() + 1));
    for (std::size_t i = chain.size(); i-- > 0;) {
        for (std::size_t j = other.size(); j-- > 0;)
            most[i][j] =
                std::max({most[i + 1][j], most[i][j + 1], most[i + 1][j + 1] + likenessAt(i, j)});
    }
    const int unlike = static_cast<int>(chain.size() + other.size());
    Match match{chain.front(), other.front(), most[0][0] - unlike};
    for (std::size_t i = 0, j = 0; most[i][j] > 0;) {
        if (most[i][j] == most[i + 1][j])
            ++i;
        else if (most[i][j] == most[i][j + 1])
            ++j;
        else
            match.pipes.emplace_back(chain[i++], other[j++]);
    }
    return match;
}

// Whether pipes have other values and none has moved, even where a row now has those of another.
bool onlyValuesDiffer(const MidiPipes &preset, const std::vector<Chain> &chains,
                      const MidiPipes &present, const std::vector<Chain> &presentChains)
{
    const auto areAlike = [&](const Chain &chain, const Chain &other, int least) {
        return std::ranges::equal(chain, other, [&](pipe_id_t id, pipe_id_t otherId) {
            return likeness(preset.pipe(id), present.pipe(otherId)) >= least;
        });
    };
    const auto haveSameKinds = [&](const Chain &chain, const Chain &other) {
        return areAlike(chain, other, sameKind);
    };
    const auto isKnown = [&](const Chain &chain) {
        return std::ranges::any_of(
            presentChains, [&](const Chain &other) { return areAlike(chain, other, equalPipes); });
    };
    return std::ranges::equal(chains, presentChains, haveSameKinds) &&
           !std::ranges::all_of(chains, isKnown);
}

// The best matches come first.
std::vector<Match> matchPipelines(const MidiPipes &preset, const MidiPipes &present)
{
    std::vector<Match> matches;
    const std::vector<Chain> chains = chainsOf(preset), presentChains = chainsOf(present);
    if (onlyValuesDiffer(preset, chains, present, presentChains)) {
        for (std::size_t row = 0; row < chains.size(); ++row) {
            Match &match = matches.emplace_back(chains[row].front(), presentChains[row].front());
            for (std::size_t i = 0; i < chains[row].size(); ++i)
                match.pipes.emplace_back(chains[row][i], presentChains[row][i]);
        }
        return matches;
    }
    const int rows = static_cast<int>(chains.size());
    const int presentRows = static_cast<int>(presentChains.size());
    for (int row = 0; row < rows; ++row) {
        for (int other = 0; other < presentRows; ++other) {
            Match &match =
                matches.emplace_back(matchOf(preset, chains[row], present, presentChains[other]));
            const int below = row - other;
            match.distance = std::min(std::abs(below), std::abs(below - (rows - presentRows)));
        }
    }
    std::ranges::stable_sort(
        matches, {}, [](const Match &match) { return std::pair(-match.score, match.distance); });
    return matches;
}

// Where an old number is not kept, one that is free now comes first: a pipe or mapping must not
// pass for another that had its number.
template <typename Number> class Numbers
{
public:
    template <typename IsFree> Numbers(int capacity, const IsFree &isFree)
    {
        for (const bool free : {true, false}) {
            for (int number = 1; number < capacity; ++number) {
                if (isFree(number) == free)
                    m_left.push_back(static_cast<Number>(number));
            }
        }
    }
    bool take(Number number) { return std::erase(m_left, number) > 0; }
    Number takeNext(Number above = 0) // or another, when there is none above
    {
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

using PipeNumbers = std::array<pipe_id_t, MidiPipes::maxSlots>; // the new one of each pipe

PipeNumbers numberPipes(const MidiPipes &preset, const MidiPipes &present)
{
    PipeNumbers numbers{};
    Numbers<pipe_id_t> left(preset.capacity(), [&](int id) {
        return !present.isValidId(id) || present.pipe(static_cast<pipe_id_t>(id)).kind() == 0;
    });
    std::set<pipe_id_t> matched, presentMatched;
    for (const Match &match : matchPipelines(preset, present)) {
        if (matched.contains(match.first) || presentMatched.contains(match.presentFirst))
            continue;
        matched.insert(match.first);
        presentMatched.insert(match.presentFirst);
        for (const auto &[id, number] : match.pipes) {
            if (left.take(number))
                numbers[id] = number;
        }
    }
    for (int id = 1; id < preset.capacity(); ++id) {
        if (preset.pipe(static_cast<pipe_id_t>(id)).kind() != 0 && numbers[id] == 0)
            numbers[id] = left.takeNext();
    }
    return numbers;
}

void renumberPipes(MidiPipes &pipes, const PipeNumbers &numbers)
{
    const MidiPipes before(pipes);
    pipes.clear();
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
            mapping.mapping.pipe = pipes[pipe];
            const auto same = std::ranges::find_if(known, [&](const auto &other) {
                return other.slot == mapping.slot && other.mapping.isSameMapping(mapping.mapping);
            });
            if (same != known.end() && left.take(same->id))
                own.push_back(same->id);
        }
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

} // namespace

void keepNumbers(HeapPipes &preset, const HeapPipes &present)
{
    const PipeNumbers numbers = numberPipes(preset, present);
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
        // An input that was turned is in the list of another port.
        if (before.kind() != after.kind() || pipe.kind() != after.kind() || pipe_has_port(after) ||
            withoutPlace(pipe) == withoutPlace(before))
            continue;
        for (const auto &[param, value] : changesBack(after, before, pipe, {}))
            pipe_set_param(pipe, param, value);
        preset.setPipe(slot, atPlaceOf(pipe, after));
    }
}

void exchangePreset(HeapPipes &store, const HeapPipes &preset)
{
    MidiPipes &pipes = store;
    PipeGraph graph(pipes);
    // While the pipelines are still whole. The first pipe of one that goes ends all its notes.
    for (const Chain &chain : chainsOf(pipes)) {
        const Chain after = chainOf(preset, chain.front());
        const auto joins = [&](pipe_id_t id) {
            return std::ranges::count(chain, id) == 0 ||
                   preset.pipe(id).kind() != pipes.pipe(id).kind();
        };
        const auto changesNotes = [&](pipe_id_t id) { return pipe_changes_notes(preset.pipe(id)); };
        if (std::ranges::any_of(after | std::views::filter(joins), changesNotes))
            graph.endNotes(chain.front());
        for (const pipe_id_t id : chain) {
            const pipe_t wanted = preset.pipe(id), present = pipes.pipe(id);
            if (wanted.kind() != present.kind() || std::ranges::count(after, id) == 0 ||
                (wanted.isBroken() && !present.isBroken()))
                graph.setParams(id, ParamUpdate(bypassParam, true).changes);
            else if (withoutPlace(wanted) != withoutPlace(present))
                graph.setParams(id, changesBack(wanted, present, present, {}));
        }
    }
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        if (pipes.getPortHead(list) != preset.getPortHead(list))
            pipes.setPortHead(list, preset.getPortHead(list));
    }
    for (int id = 1; id < pipes.capacity(); ++id) {
        const auto slot = static_cast<pipe_id_t>(id);
        const pipe_t wanted =
            preset.isValidId(id) && preset.pipe(slot).kind() != 0 ? preset.pipe(slot) : pipe_t();
        if (pipes.pipe(slot) != wanted)
            pipes.setPipe(slot, wanted);
    }
    store.fillFrom(preset);
}
