#include "engine/kinds/arpeggio.h"

#include "engine/bounded_list.h"

#include <algorithm>
#include <span>

namespace {

using Key = Arpeggio::Key;
using Keys = std::span<const Key>;

enum Shape { OneWay, ToAndFro, ToAndFroIncl, Entirely };
enum Anchor { NoAnchor, Lowest, Highest }; // the key that sounds in turn with the others

struct Pattern {
    bool isUpward;
    Shape shape;
    Anchor anchor = NoAnchor;
};

// The row is the pattern's number.
// clang-format off
constexpr Pattern patterns[] = {
    {true,  OneWay},
    {false, OneWay},
    {true,  ToAndFro},
    {false, ToAndFro},
    {true,  ToAndFroIncl},
    {false, ToAndFroIncl},
    {true,  OneWay,   Lowest},
    {true,  ToAndFro, Lowest},
    {true,  OneWay,   Highest},
    {true,  ToAndFro, Highest},
    {}, {}, // a chord and a random key have no way
    {true,  Entirely},
    {false, Entirely},
};
// clang-format on

const Key *lastOf(Keys keys, bool isUpward) { return isUpward ? &keys.back() : &keys.front(); }

const Key *nextOf(Keys keys, Key key, bool isUpward) // null: there is none
{
    if (isUpward) {
        const auto above = std::ranges::upper_bound(keys, key);
        return above == keys.end() ? nullptr : &*above;
    }
    const auto notBelow = std::ranges::lower_bound(keys, key);
    return notBelow == keys.begin() ? nullptr : &*std::prev(notBelow);
}

struct Step {
    Key key;
    bool beginsCycle;
};

Step walk(Arpeggio &way, Keys keys, const Pattern &pattern, bool hasAnchor)
{
    way.isReturning &= pattern.shape != OneWay; // it may have begun as another pattern
    const bool isUpward = pattern.isUpward != way.isReturning;
    const Key *next = way.hasBegun ? nextOf(keys, way.lastKey, isUpward) : lastOf(keys, !isUpward);
    way.hasBegun = true;

    if (pattern.shape == ToAndFro || pattern.shape == ToAndFroIncl) {
        // The way back ends before the first key, but two keys without an anchor sound as 1 2 1.
        const bool skipsFirst = pattern.shape == ToAndFro && (way.isReturning || hasAnchor);
        if (!next && !way.isReturning) {
            way.isReturning = true;
            next = pattern.shape == ToAndFro ? nextOf(keys, way.lastKey, !isUpward)
                                             : lastOf(keys, isUpward);
        }
        if (way.isReturning && skipsFirst && next == lastOf(keys, !pattern.isUpward))
            next = nullptr;
        if (!next)
            way.isReturning = false;
    }
    way.lastKey = next ? *next : *lastOf(keys, pattern.isUpward == way.isReturning);
    return {way.lastKey, !next};
}

// The anchor is not a part of the way.
Step walkInPairs(Arpeggio &way, Keys keys, const Pattern &pattern)
{
    const bool isLow = pattern.anchor == Lowest;
    const Keys others = isLow ? keys.subspan(1) : keys.first(keys.size() - 1);
    const bool isAnchor = isLow != way.isSecond;
    way.isSecond = !way.isSecond;
    if (!isAnchor)
        return walk(way, others, pattern, true);
    if (!isLow)
        return {keys.back(), false};
    // It sounds before the other key, and begins the cycle in its place.
    Arpeggio ahead = way;
    const bool beginsCycle = walk(ahead, others, pattern, true).beginsCycle;
    if (beginsCycle)
        way.hasBegun = way.isReturning = false;
    return {keys.front(), beginsCycle};
}

// Turns at the last key of the last octave, and at the first one of the first.
void moveEntirely(Arpeggio &way, const Step &step, bool isLastKey, int lastOctave)
{
    const auto [lowest, highest] = std::minmax({lastOctave, 0});
    const int outward = lastOctave < 0 ? -1 : 1;
    if (step.beginsCycle)
        way.octave = static_cast<std::int8_t>(
            std::clamp(way.octave + (way.isReturning ? -outward : outward), lowest, highest));
    if (isLastKey && way.octave == (way.isReturning ? 0 : lastOctave))
        way.isReturning = !way.isReturning;
}

} // namespace

Arpeggio::Key Arpeggio::next(const HeldNotes &notes, int number, int lastOctave)
{
    BoundedList<Key, 128 * 16> held;
    for (const auto &[note, channel] : notes)
        held.append({static_cast<std::uint8_t>(note), static_cast<std::uint8_t>(channel)});
    const Keys keys(held.begin(), held.end());
    const Pattern &pattern = patterns[number < static_cast<int>(std::size(patterns)) ? number : 0];

    const Step step = pattern.anchor != NoAnchor && keys.size() > 1
                          ? walkInPairs(*this, keys, pattern)
                          : walk(*this, keys, pattern, false);
    if (pattern.shape == Entirely)
        moveEntirely(*this, step, step.key == *lastOf(keys, pattern.isUpward != isReturning),
                     lastOctave);
    else if (step.beginsCycle)
        moveOctave(lastOctave);
    return step.key;
}

void Arpeggio::moveOctave(int lastOctave)
{
    const auto [lowest, highest] = std::minmax({lastOctave, 0});
    const int next = octave + (lastOctave < 0 ? -1 : 1);
    octave = static_cast<std::int8_t>(next >= lowest && next <= highest ? next : 0);
}
