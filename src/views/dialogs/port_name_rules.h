#pragma once

#include "model/preset/preset_content.h"

#include <bitset>

// The device has default names for all but these.
inline bool isVirtual(int index) { return portKind(portOf(index)) == PortKind::Virtual; }

QString builtInPortName(int index); // "FROM A", "TO H"

using PortNameSets = std::array<PortNames, 2>; // by PortNameSet

// The names that a merge of two presets compares.
struct PortNameMerge {
    enum Sets { OwnNames = 1, DefaultNames = 2, AllNames = 3 }; // a bit for each PortNameSet

    // One set alone is merged with whatever names the ports of the incoming preset show.
    PortNameMerge(Sets sets, const PortNameSets &present, const PortNameSets &incoming);
    bool isAbout(PortNameSet set) const { return sets & (1 << set); }

    Sets sets;
    PortNameSets present, incoming;
};

// Ports of one direction and kind that have the same name. No name is no conflict.
std::bitset<namedPortCount> conflictingPorts(const PortNames &names);

// What the names of the ports became in an edit, for the usage statistics.
struct PortNameChangeStats {
    struct Ports {
        std::uint64_t unchanged = 0, incoming = 0, changed = 0;
    };
    Ports physical, virtuals;
    std::uint64_t shortest = 0, longest = 0, average = 0; // in letters, of the names there are
};
PortNameChangeStats portNameChangeStats(const PortNames &before, const PortNames &incoming,
                                        const PortNames &result);
