#pragma once

#include "engine/midi_event.h"

#include <bit>
#include <iterator>

// The notes that sound at one place, each on any of 16 channels.
class HeldNotes
{
public:
    struct Note {
        int number, channel;
    };
    class Iterator; // the lowest note comes first, and of its channels the lowest

    void track(const midi_event_t &event); // keeps up with whatever passes there
    void set(int note, int channel, bool isHeld);
    void clear() { m_channels = {}; }
    void clearChannels(ChannelSet channels);

    bool isHeld(int note, int channel) const { return m_channels[note & 0x7F] >> channel & 1; }
    ChannelSet channels() const; // on which a note sounds
    int count() const;

    inline Iterator begin() const;
    std::default_sentinel_t end() const { return {}; }

private:
    static constexpr int noteCount = 128;

    std::array<ChannelSet, noteCount> m_channels{}; // of each note
};

class HeldNotes::Iterator
{
public:
    explicit Iterator(const HeldNotes &notes) : m_notes(&notes), m_channels(notes.m_channels[0])
    {
        skipSilence();
    }

    Note operator*() const { return {m_number, std::countr_zero(m_channels)}; }
    Iterator &operator++()
    {
        m_channels &= m_channels - 1;
        skipSilence();
        return *this;
    }
    bool operator==(std::default_sentinel_t) const { return m_number == noteCount; }

private:
    void skipSilence()
    {
        while (m_channels == 0 && ++m_number < noteCount)
            m_channels = m_notes->m_channels[m_number];
    }

    const HeldNotes *m_notes;
    int m_number = 0;
    ChannelSet m_channels; // still to come of this note
};

HeldNotes::Iterator HeldNotes::begin() const { return Iterator(*this); }
