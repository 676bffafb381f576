#pragma once

#include "device/box_com.h"
#include "model/preset/annotations.h"

class ZentrixSync;

// Tells whether the device has loaded a preset since the editor knew what it plays, and whether a
// lost link has left only a part of an edit there.
//
// A loaded preset brings its own comments. Behind these, in the last bytes of their block, the
// editor keeps the slot that the preset is meant for, its Content, whether an edit is under way,
// and two random numbers. Each edit renews the older one when it begins. By the other one, which
// it leaves as it is, a preset still shows that was loaded right before.
//
//  state   | what tells of a load | until
//  Held    | the mark             | comments fill its place
//  Missing | the value Modified   | comments leave its place
//  Lost    | the value Modified   | the link ends
//
// It is lost when the firmware has no comments (before 1.16), or keeps nothing behind them. A load
// clears the value Modified. So does a store at the device, which then passes for a load.
class PresetMark
{
public:
    // Of what the device plays: what its active slot holds, that with edits, or another preset.
    // `Kept`: a file or another slot has it, until the next edit.
    enum class Content : char { OfSlot = 'A', Edited, EditedKept, Foreign, ForeignKept };

    static constexpr int place = annotationBlockCapacity - 12; // in the block of the comments

    explicit PresetMark(ZentrixSync &sync) : m_sync(sync) {}
    Q_DISABLE_COPY_MOVE(PresetMark)

    void reset()
    {
        m_state = State::Missing;
        m_mayBeStored = false;
    }
    // What the editor has asked for
    void followLoad() { m_mayBeStored = false; }
    void followStore(int slot);
    // A new mark. Requests that empty the preset go with it, for they may take it away. Then the
    // preset counts as a part until endEdit().
    bool write(int slot, const std::vector<BoxComMessage> &clearing = {});
    void nameActiveSlot(Content content);
    void keep();      // in a file or another slot
    void recognise(); // the content that an earlier session has left on the device
    // What the device plays still has the mark, or what recognise() has found in its place.
    bool isThere();
    Content content() const { return m_content; }
    bool beginEdit(); // or the next part of it; false: the mark has gone
    void endEdit();   // The preset is whole again.
    bool isHeld() const { return m_state == State::Held; }
    bool hasGone();                     // also when the device does not answer
    void makeRoom(int blockSize);       // for comments, right before they reach its place
    void followComments(int blockSize); // that the editor has just written, or read
    bool isOfPart();                    // or of a preset for another slot than the active one
    bool isAsStored();                  // in the active slot, as after a load
    void forget();
    // Gives the mark up until the link ends. The next session may find it, and must not take the
    // preset for kept in a file or another slot.
    void distrust();
    // At the device, since the editor took the preset over or stored it
    bool wasStored() { return latestStore() != m_latestStore; }
    bool wasStoredElsewhere(); // than in the active slot

private:
    enum class State { Held, Missing, Lost };
    struct Store {
        int slot = 0;
        QByteArray mark;
        bool operator==(const Store &) const = default;
    };

    std::optional<BoxCom::Reply> ask(const BoxComMessage &request);
    QByteArray read(); // nothing but a whole one
    QByteArray readCopy(int slot);
    Store latestStore();
    QByteArray head(const char *sign, int slot) const;
    bool send(int offset, const QByteArray &bytes);
    void replace(int offset, const QByteArray &bytes);

    ZentrixSync &m_sync;
    State m_state = State::Missing;
    Content m_content = Content::OfSlot; // of what the device plays, also without a mark
    QByteArray m_bytes;
    int m_newer = 0;            // where the last edit has put its number
    bool m_mayBeStored = false; // at the device, rather than loaded
    Store m_latestStore;        // when the editor took the preset over or stored it
};
