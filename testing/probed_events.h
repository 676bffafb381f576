#pragma once

#include "device/probe_decoder.h"
#include "testing/event_text.h"

#include <QtEndian>

// Events as the device's monitor reports them, in words: time in ticks, then what happened, then
// the MIDI event: "0 in on 60", "0 out on 64", "5 tick clock". Others carry two numbers instead:
// "5 param 3 127", "5 behind", "9 caughtup 3 4".
inline ProbeDecoder::event_t probedEvent(const QString &text)
{
    using event_t = ProbeDecoder::event_t;
    struct Word {
        const char *word;
        event_t::Type type;
        event_t::Direction direction;
        bool isMidi;
    };
    constexpr Word words[] = {
        {"in",       event_t::MidiEvent,          event_t::Input,  true },
        {"out",      event_t::MidiEvent,          event_t::Output, true },
        {"tick",     event_t::Tick,               event_t::Output, true },
        {"mapping",  event_t::MappedEvent,        event_t::Input,  true },
        {"dropped",  event_t::MappedEventDropped, event_t::Input,  true },
        {"param",    event_t::ParamSet,           event_t::Input,  false},
        {"behind",   event_t::Overflow,           event_t::None,   false},
        {"caughtup", event_t::OverflowSummary,    event_t::None,   false},
    };
    const auto *const word = std::ranges::find(words, text.section(' ', 1, 1), &Word::word);
    const quint64 first = text.section(' ', 2, 2).toUInt(),
                  second = text.section(' ', 3, 3).toUInt();
    const midi_event_t midi = event_text::parse(text.section(' ', 2));
    return {text.section(' ', 0, 0).toUInt(), word->type, word->direction,
            word->isMidi ? qFromLittleEndian<quint32>(midi.bytes.data()) : second << 32 | first};
}

// "0 in on 60, 0 out on 64"
inline std::vector<ProbeDecoder::event_t> probedEvents(const QString &text)
{
    std::vector<ProbeDecoder::event_t> events;
    for (const QString &event : text.split(", "))
        events.push_back(probedEvent(event));
    return events;
}
