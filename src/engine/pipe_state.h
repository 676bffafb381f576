#pragma once

#include <array>
#include <cstddef>
#include <new>
#include <type_traits>

// What a pipe remembers while events run. Each kind sees a structure of its own in it, which starts
// as zeros, as it does again when another kind takes the pipe's slot.
class PipeState
{
public:
    template <typename State> State &as()
    {
        static_assert(sizeof(State) <= size && alignof(State) <= alignment);
        static_assert(std::is_trivially_copyable_v<State>);
        return *std::launder(reinterpret_cast<State *>(m_bytes.data()));
    }

private:
    static constexpr std::size_t size = 280, alignment = 8;

    alignas(alignment) std::array<std::byte, size> m_bytes{};
};
