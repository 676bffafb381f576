/*
 * Keeps its entries in an array inside the object, packed at the front, with the size marking
 * where they end. Entries behind the end keep their old contents until an append overwrites them.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

// A short list in a pipe's state, the oldest entry first. Zeros are an empty one.
template <typename T, int capacity> class BoundedList
{
public:
    int size() const { return m_size; }
    bool isEmpty() const { return m_size == 0; }
    bool isFull() const { return m_size == capacity; }

    T *begin() { return m_entries.data(); }
    T *end() { return begin() + m_size; }
    const T *begin() const { return m_entries.data(); }
    const T *end() const { return begin() + m_size; }
    T &operator[](int i) { return m_entries[i]; }
    const T &operator[](int i) const { return m_entries[i]; }

    bool append(const T &entry) // false: the list is full
    {
        if (isFull())
            return false;
        m_entries[m_size++] = entry;
        return true;
    }
    // `entry` must point into the list. Removing b from a b c copies c into its place, so a
    // pointer to b then shows c.
    void remove(T *entry)
    {
        std::copy(entry + 1, end(), entry);
        --m_size;
    }
    // Needs a list that is not empty.
    T takeFirst()
    {
        const T first = m_entries[0];
        remove(begin());
        return first;
    }
    template <typename Condition> int removeIf(Condition condition) // how many
    {
        const int before = m_size;
        // remove_if keeps the order of the remaining entries and returns their new end.
        m_size = static_cast<std::uint16_t>(std::remove_if(begin(), end(), condition) - begin());
        return before - m_size;
    }
    void clear() { m_size = 0; }

private:
    std::uint16_t m_size = 0;
    std::array<T, capacity> m_entries{};
};
