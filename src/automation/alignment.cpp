/*
 * Pairs the items of two lists from a table of how alike they are. align finds the best pairs that
 * keep their order, with sums built from the end of both lists; alignMoved repeats it on what is
 * left, and so finds pairs that cross.
 */
#include "automation/alignment.h"

#include <algorithm>

Likeness sumOf(const Likenesses &all, const Pairs &pairs)
{
    Likeness sum = 0;
    for (const auto &[i, j] : pairs)
        sum += all[i][j];
    return sum;
}

Pairs align(const Likenesses &all)
{
    const int count = all.size(), oldCount = all.empty() ? 0 : all[0].size();
    Likenesses best(count + 1, std::vector<Likeness>(oldCount + 1)); // sums from these two on
    for (int i = count - 1; i >= 0; --i) {
        for (int j = oldCount - 1; j >= 0; --j)
            best[i][j] = std::max({all[i][j] + best[i + 1][j + 1], best[i + 1][j], best[i][j + 1]});
    }
    Pairs pairs;
    // For {{5, 0}, {6, 4}} best[0][0] is 9, so (0,0) and (1,1) win over the single 6. Zeros are
    // never paired.
    for (int i = 0, j = 0; i < count && j < oldCount;) {
        if (all[i][j] > 0 && best[i][j] == all[i][j] + best[i + 1][j + 1])
            pairs.emplace_back(i++, j++);
        else if (best[i][j] == best[i + 1][j])
            ++i;
        else
            ++j;
    }
    return pairs;
}

Pairs alignMoved(Likenesses all, Likeness first)
{
    Pairs pairs;
    for (const Likeness least : {first, Likeness(1)}) {
        // What has moved is found when that which kept its order is out of the way.
        std::size_t known = 0;
        do {
            known = pairs.size();
            for (const auto &[i, j] : align(all)) {
                if (all[i][j] < least)
                    continue;
                pairs.emplace_back(i, j);
                // Emptying the row and the column keeps both items from being paired again.
                std::ranges::fill(all[i], 0);
                for (std::vector<Likeness> &others : all)
                    others[j] = 0;
            }
        } while (pairs.size() > known);
    }
    // The rounds add pairs out of order: {{0, 7}, {6, 0}} gives (0,1) first, then (1,0).
    std::ranges::sort(pairs);
    return pairs;
}
