#pragma once

#include "core/result.h"
#include "engine/heap_pipes.h"
#include "model/pipes/port_names.h"
#include "model/preset/annotations.h"

#include <memory>

// The device as a preset document sees it.
class ISync
{
public:
    // What blockMidiControl reports.
    enum PollResult : quint32 { PresetChanged = 1, PipesChanged = 2 };
    // What the connected device can do, as bits.
    enum Capability : quint32 {
        DevicePortNames = 0x01,
        DeviceName = 0x02,
        UsbOverride = 0x04,
        Comments = 0x08,
        WideParamArgument = 0x10, // in requests for live parameters
        ExtendedProbe = 0x20
    };

    virtual bool hasCapability(quint32 anyOf) const = 0;
    virtual quint32 blockMidiControl() = 0; // and polls once
    virtual void unblockMidiControl() = 0;
    virtual bool isMidiControlBlocked() const = 0;
    virtual bool isSynced() const = 0;
    virtual int currentPreset() const = 0;
    virtual quint32 storedPresetMask() const = 0; // bit n: slot n holds a preset
    virtual quint32 fetchPipeParam(pipe_id_t pipe, ParamIndex param) = 0;
    // The pipes and mappings of a slot, never null; or the error code, which is 0 when the download
    // was cancelled or the link ended.
    using Download = Result<std::shared_ptr<HeapPipes>, int>;
    virtual Download download(int preset) = 0;
    virtual QString presetName(int preset) = 0;
    virtual bool downloadPresetPortNames(PortNames &names, int preset) = 0;
    virtual Annotations downloadAnnotations(int preset) = 0;
    virtual bool saveDevicePortNames(const PortNames &names) = 0;
    virtual bool setPortName(PortDir direction, port_t port, const QString &name) = 0;
    virtual QString portName(PortDir direction, port_t port) const = 0;
    virtual QString devicePortName(PortDir direction, port_t port) const = 0;
    virtual PortNames getDevicePortNames() const = 0;
    virtual bool setAnnotations(const Annotations &comments) = 0;
    virtual Annotations annotations() const = 0;

protected:
    ~ISync() = default;
};
