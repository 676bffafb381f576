#pragma once

#include "model/i_sync.h"

// Keeps the device from changing the preset by itself while an edit is made. What a control has
// turned before that is in the document by then.
class MidiControlBlock
{
public:
    explicit MidiControlBlock(ISync &sync) : m_sync(sync), m_result(sync.blockMidiControl()) {}
    ~MidiControlBlock() { m_sync.unblockMidiControl(); }
    MidiControlBlock(const MidiControlBlock &) = delete;
    MidiControlBlock &operator=(const MidiControlBlock &) = delete;

    bool presetChanged() const { return m_result & ISync::PresetChanged; }

private:
    ISync &m_sync;
    const quint32 m_result;
};
