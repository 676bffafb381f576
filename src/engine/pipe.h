#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

using pipe_id_t = std::uint8_t;  // a slot of the pipe store; 0 is no pipe
using port_t = std::uint8_t;     // 0-3 MIDI A-D, 4-7 USB A-D, 8-15 Virtual A-H
using ParamIndex = std::int32_t; // a parameter within one pipe; 0 is bypass, -1 none

inline constexpr int portCount = 16;          // of inputs, and of outputs
inline constexpr port_t firstVirtualPort = 8; // events sent to a virtual port come in there again

// One pipe as the device holds it:
//   bytes 0-9  the kind's parameters, laid out by the Fields in kinds/. Two may be taken:
//     byte 1   in a generator: the place of its pipeline among the rows of the preset
//     byte 2   in a listed pipe: the next pipe of its port list (see MidiPipes)
//   byte 10    bits 0-5 the kind, bit 6 broken (its port would close a loop), bit 7 bypassed
//   byte 11    the next pipe of its chain
struct pipe_t {
    std::array<std::uint8_t, 12> bytes{};

    constexpr std::uint8_t &operator[](std::size_t i) { return bytes[i]; }
    constexpr std::uint8_t operator[](std::size_t i) const { return bytes[i]; }

    constexpr int kind() const { return bytes[10] & 0x3F; } // 0: an empty slot
    constexpr bool isBroken() const { return bytes[10] & 0x40; }
    constexpr bool isActive() const { return bytes[10] < 0x40; } // neither bypassed nor broken
    constexpr void setBroken(bool broken) { bytes[10] = (bytes[10] & ~0x40) | (broken ? 0x40 : 0); }
    constexpr pipe_id_t next() const { return bytes[11]; } // of the same chain; 0 ends it
    constexpr void setNext(pipe_id_t id) { bytes[11] = id; }

    friend constexpr bool operator==(const pipe_t &, const pipe_t &) = default;
};
static_assert(sizeof(pipe_t) == 12);

// The kinds by their numbers in the record. 11 and 38 in mode 0 behave alike.
namespace kind {
enum : int {
    input = 1,
    output = 2,
    noteRemap = 3,
    filterType = 4,
    transpose = 5,
    velocityAmp = 6,
    channelRemap = 7,
    tempoDivider = 8,
    tempoDelay = 9,
    harmonizer = 10,
    scaleRemap = 11,
    microScale = 12,
    clock = 13,
    lfoSource = 14,
    lfoModifier = 15,
    sustain = 16,
    filterChannel = 17,
    ccRemap = 18,
    limiter = 19,
    transform = 20,
    dispatcher = 21,
    chance = 22,
    randomizer = 23,
    equalizer = 24,
    rescale = 25,
    filterRangeNotes = 26,
    filterRangeCC = 27,
    filterRangeChannels = 28,
    noteRepeater = 29,
    arpeggiator = 30,
    delay = 31,
    noteLength = 32,
    syncShift = 33,
    ccBank = 34,
    cc = 35,
    ccRpn = 36,
    ccNrpn = 37,
    noteTable = 38,
    count = 39
};
}

// Starts a chain: it makes events, or takes them from a port.
bool pipe_is_generator(const pipe_t &pipe);
bool pipe_accepts_input(const pipe_t &pipe);
bool pipe_has_timing(const pipe_t &pipe);
// In one of the 17 port lists of the store.
bool pipe_is_listed(const pipe_t &pipe);
// Can start a chain (generator form) or stand inside one (modifier form).
bool pipe_has_modifier_mode(const pipe_t &pipe);
bool pipe_is_clock(const pipe_t &pipe);
// Turns a pipe that has both forms into the generator or the modifier; leaves other pipes alone.
void pipe_set_modifier_form(pipe_t &pipe, bool modifier);

bool pipe_has_port(const pipe_t &pipe); // an Input or Output pipe
// A Note Off may come out as another one, or not at all.
bool pipe_changes_notes(const pipe_t &pipe);
port_t pipe_get_port(const pipe_t &pipe);

std::uint8_t generator_get_order(const pipe_t &pipe);
pipe_id_t pipe_get_list_next(const pipe_t &pipe); // 0 for a pipe that is not listed
void pipe_set_list_next(pipe_t &pipe, pipe_id_t next);

bool pipe_is_bypassed(const pipe_t &pipe);
void pipe_set_bypassed(pipe_t &pipe, bool bypassed);
