#include "device/zentrix_sync_scopes.h"
#include "engine/midi_pipeline.h"

#include <QScopedValueRollback>

namespace {

// Messages show these codes. A code above 0 is the MidiPipeline::Status of an unsound preset.
constexpr int interrupted = 0; // by the user, or by the end of the link
constexpr int notConnected = -1;
enum UploadError { EndNotWritten = -7, VerdictNotRead = -8, TextsNotWritten = -9 };
enum DownloadError {
    PortHeadNotRead = -2,
    PortListNotRead = -3,
    ChainNotRead = -4,
    MappingHeadNotRead = -5,
    MappingsNotRead = -6,
    EmptySlot = -7
};

using ChangedPipes = std::vector<std::tuple<pipe_id_t, pipe_t>>;

// A control changes neither the kind of a pipe nor its chain.
bool isDoneByControls(const MidiPipes &open, const ChangedPipes &pipes)
{
    return std::ranges::all_of(pipes, [&open](const auto &changed) {
        const auto &[id, pipe] = changed;
        return pipe.kind() == open.pipe(id).kind() && pipe.next() == open.pipe(id).next();
    });
}

} // namespace

// The requests of one upload or download. Nothing is asked after it was cancelled.
class ZentrixSync::PresetTransfer
{
protected:
    PresetTransfer(ZentrixSync &sync, int expectedCount) : m_sync(sync)
    {
        emit m_sync.maximumChanged(expectedCount + MidiMappings::slotCount);
    }

    std::optional<BoxCom::Reply> ask(const BoxComMessage &request)
    {
        return m_sync.m_isCancelled ? std::nullopt : m_sync.transact(request);
    }
    bool askAndCount(const BoxComMessage &request)
    {
        if (!ask(request))
            return false;
        count();
        return true;
    }
    void count() { emit m_sync.progressChanged(++m_progress); }

private:
    ZentrixSync &m_sync;
    int m_progress = 0;
};

// Writes a preset over the live one of the device.
class ZentrixSync::PresetWriter : PresetTransfer
{
public:
    PresetWriter(ZentrixSync &sync, const HeapPipes &preset)
        : PresetTransfer(sync, preset.usedCount() + preset.countMappings()), m_preset(preset)
    {}

    bool write()
    {
        bool isWritten = true;
        for (int list = 0; list < MidiPipes::listCount && isWritten; ++list)
            isWritten = writePortList(list);
        for (int slot = 0; slot < MidiMappings::slotCount && isWritten; ++slot)
            isWritten = writeMappings(slot);
        return isWritten;
    }

private:
    bool writePortList(int list)
    {
        const MidiPipes::Walk pipes = m_preset.portList(list);
        const auto head = pipes.begin();
        if (!ask(request::writePortHead(list, head == pipes.end() ? 0 : *head)))
            return false;
        return std::ranges::all_of(pipes, [this](pipe_id_t id) {
            // A listed pipe that starts no chain is written with the chain that it is in.
            return !pipe_is_generator(m_preset.pipe(id)) || writeChain(id);
        });
    }

    bool writeChain(pipe_id_t first)
    {
        return std::ranges::all_of(m_preset.MidiPipes::chain(first), [this](pipe_id_t id) {
            return askAndCount(request::writePipe(id, m_preset.pipe(id)));
        });
    }

    bool writeMappings(int slot)
    {
        const std::uint16_t head = m_preset.getListHead(slot);
        if (head != 0 && !ask(request::writeMappingHead(slot, head)))
            return false;
        count();
        return std::ranges::all_of(m_preset.linkedRecords(slot), [this](std::uint16_t id) {
            ParamMapping mapping;
            m_preset.getEntry(id, mapping);
            return askAndCount(request::writeMapping(id, mapping));
        });
    }

    const HeapPipes &m_preset;
};

// Reads a preset from the device, or tells with a DownloadError where that ended. The device's
// links may be wrong: a link that leaves the pipe store is an error, and so is a ring.
class ZentrixSync::PresetReader : PresetTransfer
{
public:
    PresetReader(ZentrixSync &sync, HeapPipes &preset)
        : PresetTransfer(sync, sync.m_device.presetPipeCount + sync.m_device.presetMappingCount),
          m_preset(preset), m_portCount(sync.m_device.presetPortCount)
    {}

    Result<void, int> read()
    {
        Result<void, int> outcome;
        for (int list = 0; list < m_portCount && outcome; ++list)
            outcome = readPortList(list);
        for (int slot = 0; slot < MidiMappings::slotCount && outcome; ++slot)
            outcome = readMappings(slot);
        return outcome;
    }

private:
    Result<void, int> readPortList(int list)
    {
        const auto reply = ask(request::readPortHead(list));
        if (!reply)
            return failed<int>(PortHeadNotRead);
        auto [ofList, id] = reply->read<quint8, pipe_id_t>();
        m_preset.setPortHead(list, id);
        for (std::set<pipe_id_t> visited; id != 0;) {
            const std::optional<pipe_t> pipe = readPipe(id, visited);
            if (!pipe)
                return failed<int>(PortListNotRead);
            if (pipe_is_generator(*pipe)) { // other pipes come with the chains that they are in
                keep(id, *pipe);
                if (!readChain(pipe->next()))
                    return failed<int>(ChainNotRead);
            }
            id = pipe_get_list_next(*pipe);
        }
        return {};
    }

    bool readChain(pipe_id_t id)
    {
        for (std::set<pipe_id_t> visited; id != 0;) {
            const std::optional<pipe_t> pipe = readPipe(id, visited);
            if (!pipe)
                return false;
            keep(id, *pipe);
            id = pipe->next();
        }
        return true;
    }

    void keep(pipe_id_t id, const pipe_t &pipe)
    {
        m_preset.setPipe(id, pipe);
        count();
    }

    std::optional<pipe_t> readPipe(pipe_id_t id, std::set<pipe_id_t> &visited)
    {
        if (!m_preset.isValidId(id) || !visited.insert(id).second)
            return {};
        const auto reply = ask(request::readPipe(id));
        return reply ? std::optional(std::get<1>(reply->read<pipe_id_t, pipe_t>())) : std::nullopt;
    }

    Result<void, int> readMappings(int slot)
    {
        const auto reply = ask(request::readMappingHead(slot));
        if (!reply)
            return failed<int>(MappingHeadNotRead);
        auto [ofSlot, id] = reply->read<quint8, quint16>();
        m_preset.setListHead(slot, id);
        const int capacity = m_preset.MidiMappings::capacity();
        for (std::set<int> visited; id != 0 && id < capacity;) {
            const auto entry =
                visited.insert(id).second ? ask(request::readMapping(id)) : std::nullopt;
            if (!entry)
                return failed<int>(MappingsNotRead);
            const auto mapping = std::get<1>(entry->read<quint16, ParamMapping>());
            m_preset.setEntry(id, mapping);
            count();
            id = mapping.next();
        }
        count();
        return {};
    }

    HeapPipes &m_preset;
    const int m_portCount;
};

ZentrixSync::Upload ZentrixSync::sendPreset(const PresetContent &preset, int slot)
{
    if (!isConnected())
        return failed(notConnected);
    const QScopedValueRollback transfer(m_transfers, m_transfers + 1);
    m_isCancelled = false;
    if (!readValue(BoxComValue::CurrentPreset))
        return failed(interrupted);
    const quint8 active = m_device.currentPreset;
    setStatus(Status::Syncing);
    m_hasSentEdits = true;

    // The device may load its active slot again in the middle, which takes back a part.
    constexpr int attempts = 4;
    const auto interfered = failed(otherPresetLoaded);
    Upload sent = interfered;
    for (int i = 0; i < attempts && sent == interfered && m_device.currentPreset == active; ++i)
        sent = writePreset(preset, slot == activePreset ? active : slot);
    if (sent == interfered) {
        reportOtherPreset();
        return sent;
    }
    if (sent && !isLinkOpen())
        sent = failed(interrupted);
    if (isLinkOpen())
        setStatus(sent ? Status::InStep : Status::OutOfStep);
    if (!sent)
        transact(request::clearPipes());
    return sent;
}

ZentrixSync::Upload ZentrixSync::writePreset(const PresetContent &preset, int slot)
{
    Upload sent = writePipes(preset.store, slot);
    if (sent && !writePortNames(preset.portNames[PresetNames]))
        sent = failed<int>(TextsNotWritten);
    bool hasGone = m_mark.hasGone(); // The comments may take its place.
    if (sent && !hasGone) {
        if (!setAnnotations(preset.comments))
            return failed<int>(TextsNotWritten);
        m_mark.endEdit();
        hasGone = m_mark.hasGone();
    }
    return hasGone && isLinkOpen() ? failed(otherPresetLoaded) : sent;
}

ZentrixSync::Upload ZentrixSync::writePipes(const HeapPipes &preset, int slot)
{
    // By the first of these requests, a device empties all places for pipes, or place 0 alone.
    const std::vector clearing{request::writePipe(0, {}), request::clearPipes(),
                               request::clearMappings()};
    // A device that refuses the new mark keeps the old one, which may tell of a copy elsewhere.
    using enum PresetMark::Content;
    if (m_mark.content() == EditedKept || m_mark.content() == ForeignKept)
        m_mark.nameActiveSlot(Foreign);
    // Without a mark, the value Modified tells of a load, which clears it.
    const bool isWritten = writeValue(BoxComValue::Modified, 1) &&
                           writeValue(BoxComValue::BatchState, batch_state::writing) &&
                           m_mark.write(slot, clearing) && PresetWriter(*this, preset).write();
    if (!writeValue(BoxComValue::BatchState, batch_state::idle))
        return failed<int>(EndNotWritten);
    if (!isWritten)
        return failed(interrupted);
    const std::optional<quint32> verdict = readValue(BoxComValue::PresetError);
    if (!verdict)
        return failed<int>(VerdictNotRead);
    if (*verdict != MidiPipeline::Ok)
        return failed(static_cast<int>(*verdict));
    return {};
}

bool ZentrixSync::storePreset(const PresetContent &preset, int slot)
{
    constexpr int attempts = 6;
    const quint8 active = m_device.currentPreset;
    bool isStored = false;
    for (int i = 0; i < attempts && !isStored; ++i) {
        const Upload sent = m_status == Status::InStep ? Upload() : sendPreset(preset, slot);
        if (sent == failed(otherPresetLoaded))
            continue;
        if (!sent)
            return false;
        if (!saveDevice(slot, preset.store.usedCount() <= 1))
            return false;
        // The device may have loaded a preset right before, and stored that one.
        isStored = m_mark.isHeld() ? !noticesPresetSwitch() : findChanges() != PresetChanged;
        // Nobody loads the active slot each time: the firmware keeps no mark when it stores.
        if (!isStored && i > 0 && m_device.currentPreset == active)
            m_mark.distrust();
    }
    if (isStored)
        m_mark.followStore(slot);
    // Somebody has chosen another preset at the device meanwhile.
    if (m_device.currentPreset != active && loadDevice(m_device.currentPreset))
        reportOtherPreset();
    return isStored && isLinkOpen();
}

ISync::Download ZentrixSync::download(int preset)
{
    if (!isConnected())
        return failed(notConnected);
    const QScopedValueRollback transfer(m_transfers, m_transfers + 1);
    m_isCancelled = false;
    const bool isActive = preset == activePreset;
    if (isActive)
        setStatus(Status::Syncing);
    else if (!holdsPreset(preset))
        return failed<int>(EmptySlot);

    const auto pipes = std::make_shared<HeapPipes>(m_device.pipeCapacity, m_device.mappingCapacity);
    Result<void, int> outcome = readPreset(*pipes, preset);
    if (outcome && !isLinkOpen())
        outcome = failed(interrupted);
    if (isActive && isLinkOpen())
        setStatus(outcome ? Status::InStep : Status::OutOfStep);
    return outcome.map([&pipes] { return pipes; });
}

Result<void, int> ZentrixSync::readPreset(HeapPipes &pipes, int preset)
{
    const PresetContextResetter context(*this, preset);
    if (!writeValue(BoxComValue::BatchState, batch_state::reading))
        return failed(interrupted);
    const Result<void, int> outcome = PresetReader(*this, pipes).read();
    writeValue(BoxComValue::BatchState, batch_state::idle);
    if (outcome && preset == activePreset)
        readPresetTexts();
    if (m_isCancelled && isLinkOpen())
        return failed(interrupted);
    if (!outcome || m_purpose != ConnectPurpose::Editor)
        return outcome;
    if (const auto verdict = MidiPipeline::check(pipes); verdict != MidiPipeline::Ok)
        return failed(static_cast<int>(verdict));
    return {};
}

bool ZentrixSync::holdsPreset(int slot)
{
    const auto reply = transact(request::readValue(BoxComValue::IsPresetStored, slot));
    return reply && std::get<1>(reply->read<BoxComValue, quint32>()) != 0;
}

void ZentrixSync::readPresetTexts()
{
    downloadPresetPortNames(m_device.presetPortNames, activePreset);
    m_device.annotations = downloadAnnotations(activePreset);
}

quint32 ZentrixSync::resyncPipes(const QByteArray &changedSlots)
{
    // All is read before anything is reported: half of the changes could break the port lists.
    ChangedPipes pipes;
    for (int id = 0; id < std::min(8 * changedSlots.size(), MidiPipes::maxSlots); ++id) {
        if (!(changedSlots[id / 8] >> id % 8 & 1))
            continue;
        const auto reply = transact(request::readPipe(id));
        if (!reply)
            return 0;
        pipes.push_back(reply->read<pipe_id_t, pipe_t>());
    }
    std::vector<std::tuple<port_t, pipe_id_t>> heads;
    const bool hasInput = std::ranges::any_of(
        pipes, [](const auto &pipe) { return std::get<pipe_t>(pipe).kind() == kind::input; });
    for (int list = 0; list < MidiPipes::listCount && hasInput; ++list) {
        const auto reply = transact(request::readPortHead(list));
        if (!reply)
            return 0;
        heads.push_back(reply->read<port_t, pipe_id_t>());
    }

    // A preset that was loaded meanwhile must not get into the open one. Without a mark, the rest
    // of an edit may have hidden the load.
    const bool isHidden = !m_mark.isHeld() && m_openPipes && !isDoneByControls(*m_openPipes, pipes);
    m_hasSentEdits |= isHidden;
    if (isHidden)
        reportOtherPreset();
    if (isHidden || noticesPresetSwitch())
        return PresetChanged;
    // An edit that met a turned port leaves the device port lists that contradict each other.
    if (m_device.presetError != 0 && readValue(BoxComValue::PresetError) != 0u)
        return PipesChanged;
    for (const auto &[id, pipe] : pipes)
        emit pipeChanged(id, pipe);
    for (const auto &[list, head] : heads)
        emit pipelineChanged(list, head);
    return PipesChanged;
}
