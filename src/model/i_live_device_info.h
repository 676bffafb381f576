#pragma once

#include "engine/pipe.h"

#include <QString>
#include <QVector>

// One tuning slot of the device.
struct Microtuning {
    QString description;
    QVector<double> cents;

    bool isEmpty() const { return description.isEmpty() && cents.isEmpty(); }
};

// What only a connected device knows; without one, eight empty tunings and zeros.
class ILiveDeviceInfo
{
public:
    virtual ~ILiveDeviceInfo() = default;
    virtual int microtuningCount() const = 0;
    virtual const Microtuning *microtuning(int slot) const = 0; // null at or above the count
    virtual std::uint32_t liveValue(pipe_id_t pipe, ParamIndex param) const = 0;
};
