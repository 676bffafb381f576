/*
 * Looks up a port's name by direction and number; the caller picks the allowed sources and can
 * learn through a pointer which one answered.
 */
#pragma once

#include "engine/pipe.h"

#include <QString>

enum class PortDir { Input, Output };

// Names the ports as the user sees them.
class IPipeNameProvider
{
public:
    // AnyName is DeviceName and PresetName combined: 1 | 2 = 3.
    enum Mode { DeviceName = 1, PresetName = 2, AnyName = 3, DeviceOrBuiltInName = 4 };
    enum Origin { NoOrigin = -1, BuiltIn = 0, Device = 1, Preset = 2 };

    virtual ~IPipeNameProvider() = default;
    virtual QString portName(int *origin, PortDir direction, port_t port, int mode) const = 0;
};
