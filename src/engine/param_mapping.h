#pragma once

#include "engine/pipe.h"

// Ties a controller or note of one port and channel to a parameter of a pipe, as the device and the
// preset files hold it. The controller or note number is the list that the record is in.
struct ParamMapping {
    enum Source : std::uint8_t { ControlChange, NoteOn, NoteOnAndOff, NoSource };
    enum Mode : std::uint8_t { Scale, Toggle, Clip, Slice };

    std::uint8_t portAndChannel = 0; // port << 4 | channel (0-15)
    pipe_id_t pipe = 0;              // 0: a free record
    std::uint8_t low = 0, high = 127;
    std::uint8_t flags = 0;     // bits 0-1 source, 5-6 mode, 7 the event skips the pipes
    std::uint8_t parameter = 0; // 0-68
    // The next record of the list (15 bits); top bit: being applied.
    std::array<std::uint8_t, 2> link{};

    constexpr port_t port() const { return portAndChannel >> 4; }
    constexpr int channel() const { return portAndChannel & 0x0F; }
    constexpr Source source() const { return static_cast<Source>(flags & 3); }
    constexpr Mode mode() const { return static_cast<Mode>(flags >> 5 & 3); }
    constexpr bool skipsPipelines() const { return flags & 0x80; }
    constexpr std::uint16_t next() const { return link[0] | (link[1] & 0x7F) << 8; }
    constexpr bool isBusy() const { return link[1] & 0x80; }
    constexpr void setBusy(bool busy) { link[1] = (link[1] & 0x7F) | (busy ? 0x80 : 0); }
    constexpr void setNext(std::uint16_t id)
    {
        link = {static_cast<std::uint8_t>(id),
                static_cast<std::uint8_t>((id >> 8 & 0x7F) | (link[1] & 0x80))};
    }

    // The same but for the place in a list.
    constexpr bool isSameMapping(ParamMapping other) const
    {
        other.link = link;
        return *this == other;
    }

    static constexpr ParamIndex maxParameter = 68;
    static constexpr std::uint8_t packFlags(Source source, Mode mode, bool skipsPipelines)
    {
        return static_cast<std::uint8_t>(source | mode << 5 | (skipsPipelines ? 0x80 : 0));
    }

    friend constexpr bool operator==(const ParamMapping &, const ParamMapping &) = default;
};
static_assert(sizeof(ParamMapping) == 8);
