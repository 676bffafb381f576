#pragma once

#include "model/i_sync.h"

// Keeps the device from changing the preset by itself while an edit is made. What a control has
// turned before that is in the document by then. Inside another block, it has nothing to do.
class MidiControlBlock
{
public:
    explicit MidiControlBlock(ISync &sync)
        : m_sync(sync.isMidiControlBlocked() ? nullptr : &sync),
          m_result(m_sync ? sync.blockMidiControl() : 0)
    {}
    ~MidiControlBlock()
    {
        if (m_sync)
            m_sync->unblockMidiControl();
    }
    MidiControlBlock(const MidiControlBlock &) = delete;
    MidiControlBlock &operator=(const MidiControlBlock &) = delete;

    bool presetChanged() const { return m_result & ISync::PresetChanged; }

private:
    ISync *const m_sync;
    const quint32 m_result;
};
