#pragma once

#include "engine/midi_event.h"

#include <QStringList>

#include <algorithm>

// Events as words: "on 60", "cc 7 100 ch3", "clock". They are on channel 1 and port 0 unless they
// say "ch16 port15". A note starts with velocity 100 and ends with 0, or else has it as its second
// number. What has no word is a packet of eight hexadecimal digits.
namespace event_text {

enum Numbers { None, One, Two, Wide }; // Wide: one of 14 bits

struct Word {
    const char *word;
    int codeIndex, status;
    Numbers numbers;
    int usual = -1; // second number, left out
};
// clang-format off
constexpr Word words[] = {
    {"off",        8,  0x80, Two, 0},
    {"on",         9,  0x90, Two, 100},
    {"aftertouch", 10, 0xA0, Two},
    {"cc",         11, 0xB0, Two},
    {"program",    12, 0xC0, One},
    {"pressure",   13, 0xD0, One},
    {"bend",       14, 0xE0, Wide},
    {"position",   3,  0xF2, Wide},
    {"clock",      15, 0xF8, None},
    {"start",      15, 0xFA, None},
    {"continue",   15, 0xFB, None},
    {"stop",       15, 0xFC, None},
    {"sensing",    15, 0xFE, None},
    {"release",    0,  0x80, None}, // the engine's own: the notes of the channel end
};
// clang-format on

inline midi_event_t parse(const QString &text)
{
    int channel = 0, port = 0;
    QList<int> numbers;
    const QStringList parts = text.simplified().split(' ');
    for (const QString &part : parts.mid(1)) {
        if (part.startsWith("ch"))
            channel = part.midRef(2).toInt() - 1;
        else if (part.startsWith("port"))
            port = part.midRef(4).toInt();
        else
            numbers << part.toInt();
    }
    const auto *const word = std::ranges::find(words, parts.first(), &Word::word);
    if (word == std::end(words)) {
        midi_event_t event;
        std::ranges::copy(QByteArray::fromHex(text.toLatin1()).left(4), event.bytes.begin());
        return event;
    }
    const int first = numbers.value(0), second = numbers.value(1, std::max(word->usual, 0));
    const bool isWide = word->numbers == Wide;
    const int bytes[] = {port << 4 | word->codeIndex, word->status | channel,
                         isWide ? first & 0x7F : first, isWide ? first >> 7 : second};
    midi_event_t event;
    std::ranges::transform(bytes, event.bytes.begin(),
                           [](int byte) { return static_cast<std::uint8_t>(byte); });
    return event;
}

inline QString print(const midi_event_t &event)
{
    const int channel = event.status() < 0xF0 ? event.channel() : 0;
    for (const Word &word : words) {
        QString text = word.word;
        if (word.numbers == Wide)
            text += QString(" %1").arg(event.data14());
        if (word.numbers == One || word.numbers == Two)
            text += QString(" %1").arg(event.data1());
        if (word.numbers == Two && event.data2() != word.usual)
            text += QString(" %1").arg(event.data2());
        if (channel != 0)
            text += QString(" ch%1").arg(channel + 1);
        if (event.cable() != 0)
            text += QString(" port%1").arg(event.cable());
        if (parse(text) == event)
            return text;
    }
    return QByteArray(reinterpret_cast<const char *>(event.bytes.data()), 4).toHex();
}

} // namespace event_text
