#pragma once

#include <cstddef>
#include <iterator>

// The records of a store behind a link, by number. Stored links may be wrong: a walk ends at one
// that leaves the store, and after as many steps as the store has records.
template <typename Store, typename Id> class LinkWalk
{
public:
    using Next = Id (Store::*)(Id) const; // what follows a record; 0: nothing

    class Iterator
    {
    public:
        using difference_type = std::ptrdiff_t;
        using value_type = Id;

        Iterator() = default;

        Id operator*() const { return m_id; }
        Iterator &operator++()
        {
            arriveAt((m_store->*m_next)(m_id));
            return *this;
        }
        void operator++(int) { ++*this; }
        bool operator==(std::default_sentinel_t) const { return m_id == 0; }

    private:
        friend class LinkWalk;
        Iterator(const Store &store, Id first, Next next)
            : m_store(&store), m_next(next), m_stepsLeft(store.capacity())
        {
            arriveAt(first);
        }
        void arriveAt(Id id) { m_id = m_stepsLeft-- > 0 && id < m_store->capacity() ? id : 0; }

        const Store *m_store = nullptr;
        Next m_next = nullptr;
        int m_stepsLeft = 0;
        Id m_id = 0;
    };

    LinkWalk(const Store &store, Id first, Next next) : m_store(store), m_first(first), m_next(next)
    {}

    Iterator begin() const { return {m_store, m_first, m_next}; }
    std::default_sentinel_t end() const { return {}; }

private:
    const Store &m_store;
    const Id m_first;
    const Next m_next;
};
