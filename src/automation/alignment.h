#pragma once

#include <QtGlobal>

#include <utility>
#include <vector>

// Which item of a list is which of an older list, told by how much they are alike.

using Likeness = qint64;                               // 0: cannot be the same
using Likenesses = std::vector<std::vector<Likeness>>; // of each item to each old one
using Pairs = std::vector<std::pair<int, int>>;        // of an item and an old one, in order

template <typename Item>
Likenesses compareAll(const std::vector<Item> &items, const std::vector<Item> &old,
                      Likeness (*compare)(const Item &, const Item &))
{
    Likenesses all(items.size());
    for (std::size_t i = 0; i < items.size(); ++i) {
        for (const Item &other : old)
            all[i].push_back(compare(items[i], other));
    }
    return all;
}

Likeness sumOf(const Likenesses &all, const Pairs &pairs);

// The pairs with the highest sum among those that kept their order.
Pairs align(const Likenesses &all);

// Also pairs that have moved past others. Those with at least this likeness come first.
Pairs alignMoved(Likenesses all, Likeness first);
