#pragma once

#include "engine/pipe.h"

#include <QString>

#include <array>

enum class PortDir { Input, Output };

// A name per port, first of the inputs, then of the outputs.
struct PortNames {
    std::array<std::array<QString, portCount>, 2> names;

    QString &of(PortDir direction, int port) { return names[static_cast<int>(direction)][port]; }
    const QString &of(PortDir direction, int port) const
    {
        return names[static_cast<int>(direction)][port];
    }
    friend bool operator==(const PortNames &, const PortNames &) = default;
};

// A preset carries two sets: its own names, and the default names of the device it was made with.
enum PortNameSet { PresetNames, DeviceNames };
