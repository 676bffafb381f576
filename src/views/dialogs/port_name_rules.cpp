/*
 * Prepares the names that a merge compares, finds ports that share a name and counts what an edit
 * did. PortNameMerge first reduces each preset to the sets in question, and the dialog then works
 * on those copies. The functions keep no state; their port index covers inputs and outputs, from
 * which direction, port and kind are derived.
 */
#include "views/dialogs/port_name_rules.h"

#include <algorithm>

namespace {

// An input and an output may share a name, as may ports of different kinds.
bool areAlike(int index, int other)
{
    return directionOf(index) == directionOf(other) &&
           portKind(portOf(index)) == portKind(portOf(other));
}

// What the ports are called; nothing where that is the built-in name.
PortNames shownNames(const PortNameSets &sets)
{
    PortNames names = sets[PresetNames];
    for (int port = 0; port < namedPortCount; ++port) {
        if (names[port].isEmpty())
            names[port] = sets[DeviceNames][port];
    }
    return names;
}

// A default name of a virtual port becomes the preset's own.
PortNameSets withoutVirtualDefaults(PortNameSets sets)
{
    for (int port = 0; port < namedPortCount; ++port) {
        QString &name = sets[PresetNames][port];
        // As the own name is empty, the swap also clears the default name, so the name isn't
        // listed twice. An own name that exists stays, and so does the default beneath it.
        if (isVirtual(port) && name.isEmpty())
            name.swap(sets[DeviceNames][port]);
    }
    return sets;
}

} // namespace

QString builtInPortName(int index)
{
    return BasePipeNameProvider().portName(nullptr, directionOf(index), portOf(index),
                                           IPipeNameProvider::AnyName);
}

// A set that isn't merged stays empty on both sides. The members are written with `this` because
// the parameters have the same names.
PortNameMerge::PortNameMerge(Sets sets, const PortNameSets &present, const PortNameSets &incoming)
    : sets(sets)
{
    switch (sets) {
    case OwnNames:
        this->present[PresetNames] = shownNames(present);
        this->incoming[PresetNames] = shownNames(incoming);
        break;
    case DefaultNames:
        this->present[DeviceNames] = present[DeviceNames];
        // An incoming port with the own name "Bass" and the default "Synth" offers "Bass" as the
        // new default name.
        this->incoming[DeviceNames] = shownNames(incoming);
        break;
    case AllNames:
        this->present = withoutVirtualDefaults(present);
        this->incoming = withoutVirtualDefaults(incoming);
        break;
    }
}

std::bitset<namedPortCount> conflictingPorts(const PortNames &names)
{
    std::bitset<namedPortCount> conflicts;
    for (int i = 0; i < namedPortCount; ++i) {
        // Looks at each pair once and marks both ports, so three equal names are all marked. Upper
        // and lower case count as different.
        for (int j = 0; j < i; ++j) {
            const QString &name = names[i];
            if (areAlike(i, j) && !name.isEmpty() && name == names[j])
                conflicts.set(i).set(j);
        }
    }
    return conflicts;
}

PortNameChangeStats portNameChangeStats(const PortNames &before, const PortNames &incoming,
                                        const PortNames &result)
{
    PortNameChangeStats stats;
    std::uint64_t letters = 0, count = 0;
    for (int i = 0; i < namedPortCount; ++i) {
        const QString &name = result[i];
        PortNameChangeStats::Ports &ports = isVirtual(i) ? stats.virtuals : stats.physical;
        // The first match counts: a name that was there before and is also the incoming one is
        // unchanged.
        if (name == before[i])
            ++ports.unchanged;
        else if (name == incoming[i])
            ++ports.incoming;
        else
            ++ports.changed;
        if (name.isEmpty())
            continue;
        const auto length = static_cast<std::uint64_t>(name.size());
        // The first name sets the minimum, which would otherwise stay at its initial 0.
        stats.shortest = count == 0 ? length : std::min(stats.shortest, length);
        stats.longest = std::max(stats.longest, length);
        letters += length;
        ++count;
    }
    // Without any name the average stays 0 and nothing is divided by zero. The division rounds
    // down: lengths 3 and 4 give 7 / 2 = 3.
    if (count > 0)
        stats.average = letters / count;
    return stats;
}
