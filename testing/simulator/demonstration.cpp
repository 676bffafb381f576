#include "testing/simulator/demonstration.h"

#include "model/files/preset_json_import.h"
#include "model/pipes/port_names.h"

#include <QFile>

#include <cmath>

namespace {

constexpr const char *presetFiles[] = {
    "split_keyboard",  "arpeggio_in_a_minor", "chords_by_chance", "breathing_filter",
    "climbing_echoes", "meantone_organ",      "four_soloists",
};

ZentrixDump::Preset readPresetFile(const char *name)
{
    QFile file(QStringLiteral(":/simulator/presets/%1.json").arg(name));
    const BasePipeNameProvider names;
    file.open(QFile::ReadOnly);
    const auto loaded = readPresetJson(file.readAll(), DetachedPipeContext(names));
    if (!loaded)
        qFatal("%s: %s", name, qPrintable(loaded.error().text));
    const PresetContent &preset = loaded->preset;
    return {std::make_shared<HeapPipes>(preset.store), preset.description,
            preset.portNames[PresetNames], preset.comments};
}

// Each fifth is as narrow as it takes for four of them to end on a pure third.
Microtuning meantone()
{
    const double octave = 1200, fifth = octave * std::log2(5) / 4;
    constexpr int fifthsToFlat = 3; // of C: E flat, to G sharp on the other side
    QVector<double> cents;
    for (int i = -fifthsToFlat; i < 12 - fifthsToFlat; ++i) {
        const double pitch = i * fifth;
        cents << pitch - octave * std::floor(pitch / octave);
    }
    std::ranges::sort(cents);
    cents.removeFirst(); // C itself
    return {"Quarter-comma meantone", cents << octave};
}

} // namespace

ZentrixDump demonstrationMemory()
{
    ZentrixDump memory;
    for (const char *const name : presetFiles)
        memory.presets.push_back(readPresetFile(name));
    memory.microtunings = {meantone()};
    memory.deviceName = "Simulated Zentrix";
    memory.devicePortNames.of(PortDir::Input, 0) = "KEYS";
    memory.devicePortNames.of(PortDir::Output, 0) = "SYNTH";
    memory.valid = true;
    return memory;
}

std::vector<PlayedEvent> demonstrationPhrase()
{
    // A chord in each row: the bass, then what the right hand plays above it.
    constexpr int chords[][5] = {
        {45, 64, 69, 72, 71},
        {41, 60, 69, 72, 76},
        {48, 64, 67, 72, 74},
        {43, 62, 67, 71, 74}
    };
    constexpr int step = 300, modulation = 1;
    std::vector<PlayedEvent> phrase;
    for (const auto &[bass, first, second, third, fourth] : chords) {
        phrase.push_back({step, midi_event_t::noteOn(0, bass, 70)});
        for (const int note : {first, second, third, fourth}) {
            phrase.push_back({0, midi_event_t::noteOn(0, note, 90)});
            phrase.push_back({step, midi_event_t::noteOff(0, note)});
        }
        phrase.push_back({step, midi_event_t::noteOff(0, bass)});
    }
    // All the way up, and down again
    constexpr int positions = 16;
    for (int i = -positions; i <= positions; ++i) {
        const int value = 127 - std::abs(i) * 127 / positions;
        phrase.push_back({100, midi_event_t::controlChange(0, modulation, value)});
    }
    phrase.back().pause = 3000;
    return phrase;
}
