#pragma once

#include "device/box_com_message.h"

#include <array>

class ZentrixSync;

// Tells whether the device has loaded a preset since the editor knew what it plays. A loaded preset
// brings its own comments, and behind these, in the last bytes of their block, the editor keeps two
// numbers. Each edit replaces the older one first, so that no stored copy has both. One number may
// name the slot that the preset is meant for, in place of being random.
//
// Firmware before 1.16 has no comments, they may fill the block, and some firmware may not keep
// what is behind them. Then the slot's number and the value Modified tell: a load clears that
// value. So does a store at the device, which then passes for a load.
class PresetMark
{
public:
    static constexpr int noSlot = 254; // An incomplete preset is meant for none.

    explicit PresetMark(ZentrixSync &sync) : m_sync(sync) {}
    Q_DISABLE_COPY_MOVE(PresetMark)

    // Two new numbers. The requests that empty the preset may also take the mark away.
    bool write(int slot, const std::vector<BoxComMessage> &clearing = {});
    void nameSlot(int slot);            // in place of the older number
    bool renew();                       // before an edit; false: the mark has gone
    bool hasGone();                     // also when the device does not answer
    void followComments(int blockSize); // that the editor has just written, or read
    void checkCopy(int slot);           // that the device has just stored
    bool namesOtherSlot();              // than the active one
    void forget() { m_isHeld = false; }
    void setKept(bool isKept) { m_isHeld &= m_isKept = isKept; } // by the firmware

private:
    QByteArray bytes() const { return m_numbers[0] + m_numbers[1]; }
    QByteArray read();
    bool send(int offset, const QByteArray &bytes);
    void replaceOlder(const QByteArray &number);

    ZentrixSync &m_sync;
    std::array<QByteArray, 2> m_numbers;
    int m_newer = 0;
    bool m_isHeld = false;
    bool m_isKept = true;
};
