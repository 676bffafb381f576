/*
 * Answers each call at once with a fixed neutral value: false, 0, an empty name or empty
 * annotations, and a failure for a download. It keeps no state, so a name or annotation passed to
 * it is refused and later answers stay the same.
 */
#pragma once

#include "model/i_sync.h"

// No device: scratch documents and documents that are only looked at have this one.
class DummySync : public ISync
{
public:
    virtual ~DummySync() = default;

    bool hasCapability(quint32) const override { return false; }
    // Nothing is counted here: isMidiControlBlocked() answers false even between this call and
    // unblockMidiControl().
    quint32 blockMidiControl() override { return 0; }
    void unblockMidiControl() override {}
    bool isMidiControlBlocked() const override { return false; }
    bool isSynced() const override { return false; }
    int currentPreset() const override { return 0; }
    quint32 storedPresetMask() const override { return 0; }
    quint32 fetchPipeParam(pipe_id_t, ParamIndex) override { return 0; }
    // A failed result keeps a caller from taking the answer for an empty preset that was really
    // read.
    Download download(int) override { return failed(0); }
    QString presetName(int) override { return {}; }
    bool downloadPresetPortNames(PortNames &, int) override { return false; }
    Annotations downloadAnnotations(int) override { return {}; }
    bool saveDevicePortNames(const PortNames &) override { return false; }
    bool setPortName(PortDir, port_t, const QString &) override { return false; }
    QString portName(PortDir, port_t) const override { return {}; }
    QString devicePortName(PortDir, port_t) const override { return {}; }
    PortNames getDevicePortNames() const override { return {}; }
    bool setAnnotations(const Annotations &) override { return false; }
    Annotations annotations() const override { return {}; }
};
