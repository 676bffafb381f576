#pragma once

#include "engine/heap_pipes.h"
#include "model/pipes/port_names.h"
#include "model/version_info.h"
#include "testing/simulator/box_com_responder.h"
#include "testing/simulator/simulated_player.h"

#include <QMap>

#include <bitset>
#include <functional>
#include <memory>

using SimulatedPortNames = std::array<QByteArray, namedPortCount>;

// A preset as the device holds it. Nothing in it needs to make sense.
struct SimulatedPreset {
    HeapPipes store{MidiPipes::maxSlots, MidiMappings::usualCapacity};
    SimulatedPortNames portNames;
    QByteArray comments = QByteArray(1024, '\0');
    QByteArray name;
};

struct SimulatedMicrotuning {
    QMap<int, std::pair<quint64, quint64>> pieces; // as they were written
    QByteArray description;

    std::vector<float> cents() const;
};

// What a real device may do otherwise than the simulated one
struct SimulatedHabits {
    bool refusesEmptySlots = false;  // to load them, and to read any but the one stored last
    bool countsTextsAsEdits = false; // in the value Modified
    bool clearsPlace0Alone = false;  // when that is written, rather than all places for pipes
    bool batchesOnlyRecords = false; // Nothing else is read or written until all are there.
    // What is behind the comments in their block gets lost
    bool storesCommentsAlone = false; // in the slot that the preset is stored in
    bool keepsCommentsAlone = false;  // there, and in what the device plays
    bool emptiesBehindPieces = false; // whenever a piece before it is written
};

// What a simulated Zentrix remembers, and how it answers requests from that. Tests may read and
// change all of it. What it answers: simulated_memory_reads.cpp, simulated_memory_writes.cpp
class SimulatedMemory final : public BoxComResponder::IDevice
{
public:
    SimulatedMemory();

    std::optional<BoxComMessage> answer(const BoxComMessage &request) override;

    SimulatedPreset &live()
    {
        m_isChecked = false; // whoever asks may change it
        return *m_live;
    }
    SimulatedPreset &stored(int slot) { return *m_stored[slot]; }
    // What people do at the device. Events come in at the port of their cable.
    void load(int slot);
    void turnKnob(pipe_id_t pipe, ParamIndex param, quint32 value);
    void receive(const midi_event_t &event);
    void advance(); // plays up to now; the device does it all the time
    const std::deque<midi_event_t> &sentEvents() const { return m_player.sent(); }

    void restartNow();

    QByteArray serial = "ZX-0000001";
    version_info_t firmware{1, 16, 9};
    SimulatedHabits habits;
    BoxComMode mode = BoxComMode::Application;
    // What it just keeps, by its id.
    QMap<BoxComValue, quint32> values;
    QMap<BoxComValue, QByteArray> bytes;
    SimulatedPortNames portNames;
    std::array<SimulatedMicrotuning, 8> microtunings;
    int settingsStored = 0; // as many times

    std::bitset<MidiPipes::maxSlots> changedPipes;
    QByteArray probeStream;
    std::optional<quint32> ticks; // nothing: the clock runs

    QByteArray flashLead;
    QMap<int, QByteArray> flashPages;
    version_info_t flashedFirmware{1, 16, 9}; // what the flashed image holds
    std::optional<quint8> restart;            // the mode that was asked for

private:
    // Arrives in pieces, and is taken over as a whole.
    struct Names {
        int presetNameLength = 0;
        QByteArray presetName;
        std::optional<QByteArray> device;
        SimulatedPortNames ports;
        QByteArray portLengths;
        std::optional<quint32> usbId;
    };

    bool knows(const BoxComMessage &request) const;
    std::optional<BoxComMessage> read(const BoxComMessage &request);
    std::optional<BoxComMessage> readRecord(const BoxComMessage &request);
    bool write(const BoxComMessage &request);
    bool writePreset(const BoxComMessage &request);
    void writeParam(pipe_id_t pipe, ParamIndex param, quint32 value);
    bool flash(const BoxComMessage &request);
    void forgetWhatWasStored();

    std::optional<quint32> value(BoxComValue id);
    std::optional<quint32> value(BoxComValue id, quint32 argument);
    std::optional<QByteArray> byteString(BoxComValue id);
    std::optional<QByteArray> block(BoxComValue id, int index);
    bool setValue(BoxComValue id, quint32 value);
    bool setBytes(BoxComValue id, const QByteArray &data);
    bool setBlock(BoxComValue id, int index, const QByteArray &data);
    bool runCommand(quint16 command, quint32 argument);
    void setPendingMicrotuning(quint32 slot);
    void startProbes();
    void perform(const std::function<void(MidiPipeline &)> &action);
    void putBack(const MidiPipes &before);
    void markChanges(const MidiPipes &before); // of the live preset, for the editor to read
    quint32 now() const;
    void setNamesBatch(bool isOpen);

    SimulatedPreset &readPreset(); // the one that is read now
    QByteArray &presetName();
    bool isStored(int slot) const { return m_stored[slot]->store.usedCount() > 1; }

    std::unique_ptr<SimulatedPreset> m_live = std::make_unique<SimulatedPreset>();
    bool m_isChecked = false;
    std::array<std::unique_ptr<SimulatedPreset>, 8> m_stored;
    SimulatedPlayer m_player{m_live->store, probeStream};
    std::optional<Names> m_names;
    SimulatedMicrotuning m_microtuning; // on its way
    QByteArray m_flashBuffer;
};
