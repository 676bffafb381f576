#pragma once

// One number, or all from the first to the last. In tables it says which kinds or parameters a row
// is about.
struct Numbers {
    constexpr Numbers(int only) : first(only), last(only) {}
    constexpr Numbers(int first, int last) : first(first), last(last) {}
    constexpr bool contains(int number) const { return first <= number && number <= last; }

    int first, last;
};
