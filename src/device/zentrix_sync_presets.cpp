#include "device/zentrix_sync_scopes.h"
#include "engine/midi_pipeline.h"

#include <QScopedValueRollback>

namespace {

// Messages show these codes. A code above 0 is the MidiPipeline::Status of an unsound preset.
constexpr int interrupted = 0; // by the user, or by the end of the link
constexpr int notConnected = -1;
enum UploadError { EndNotWritten = -7, VerdictNotRead = -8 };
enum DownloadError {
    PortHeadNotRead = -2,
    PortListNotRead = -3,
    ChainNotRead = -4,
    MappingHeadNotRead = -5,
    MappingsNotRead = -6,
    EmptySlot = -7
};

// The record numbers that one walk along links has come by.
class Visited
{
public:
    bool isNew(int id) { return m_ids.insert(id).second; }

private:
    std::set<int> m_ids;
};

// Controls and time change parameters. Only an edit, or loading a preset, changes any of this.
bool hasSamePlace(const pipe_t &a, const pipe_t &b)
{
    return a.kind() == b.kind() && a.next() == b.next() &&
           (!pipe_is_generator(a) || generator_get_order(a) == generator_get_order(b));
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
    PresetWriter(ZentrixSync &sync, const MidiPipes &pipes, const MidiMappings &mappings)
        : PresetTransfer(sync, pipes.usedCount() + mappings.countMappings()), m_pipes(pipes),
          m_mappings(mappings)
    {}

    bool write()
    {
        bool isWritten = ask(request::writePipe(0, {})).has_value(); // empties all slots
        for (int list = 0; list < MidiPipes::listCount && isWritten; ++list)
            isWritten = writePortList(list);
        for (int slot = 0; slot < MidiMappings::slotCount && isWritten; ++slot)
            isWritten = writeMappings(slot);
        return isWritten;
    }

private:
    bool writePortList(int list)
    {
        const MidiPipes::Walk pipes = m_pipes.portList(list);
        const auto head = pipes.begin();
        if (!ask(request::writePortHead(list, head == pipes.end() ? 0 : *head)))
            return false;
        return std::ranges::all_of(pipes, [this](pipe_id_t id) {
            // A listed pipe that starts no chain is written with the chain that it is in.
            return !pipe_is_generator(m_pipes.pipe(id)) || writeChain(id);
        });
    }

    bool writeChain(pipe_id_t first)
    {
        return std::ranges::all_of(m_pipes.chain(first), [this](pipe_id_t id) {
            return askAndCount(request::writePipe(id, m_pipes.pipe(id)));
        });
    }

    bool writeMappings(int slot)
    {
        if (!askAndCount(request::writeMappingHead(slot, m_mappings.getListHead(slot))))
            return false;
        return std::ranges::all_of(m_mappings.linkedRecords(slot), [this](std::uint16_t id) {
            ParamMapping mapping;
            m_mappings.getEntry(id, mapping);
            return askAndCount(request::writeMapping(id, mapping));
        });
    }

    const MidiPipes &m_pipes;
    const MidiMappings &m_mappings;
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
        for (Visited visited; id != 0;) {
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
        for (Visited visited; id != 0;) {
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

    std::optional<pipe_t> readPipe(pipe_id_t id, Visited &visited)
    {
        if (!m_preset.isValidId(id) || !visited.isNew(id))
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
        for (Visited visited; id != 0 && id < capacity;) {
            const auto entry = visited.isNew(id) ? ask(request::readMapping(id)) : std::nullopt;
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

ZentrixSync::Upload ZentrixSync::upload(const MidiPipes &pipes, const MidiMappings &mappings)
{
    if (!isConnected())
        return failed(notConnected);
    const QScopedValueRollback transfer(m_transfers, m_transfers + 1);
    m_isCancelled = false;
    setStatus(Status::Syncing);

    const Upload written = writePreset(pipes, mappings);
    if (isLinkOpen())
        setStatus(written ? Status::InStep : Status::OutOfStep);
    if (!written)
        transact(request::clearPipes());
    return written;
}

ZentrixSync::Upload ZentrixSync::writePreset(const MidiPipes &pipes, const MidiMappings &mappings)
{
    const bool isWritten = writeValue(BoxComValue::BatchState, batch_state::writing) &&
                           PresetWriter(*this, pipes, mappings).write();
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

bool ZentrixSync::playsMappings(const MidiMappings &mappings)
{
    const auto isPlayed = [&](std::uint16_t id) {
        const auto reply = transact(request::readMapping(id));
        if (!reply)
            return false;
        ParamMapping mapping, played = std::get<1>(reply->read<quint16, ParamMapping>());
        mappings.getEntry(id, mapping);
        return played.next() == mapping.next() && played.isSameMapping(mapping);
    };
    for (int slot = 0; slot < MidiMappings::slotCount; ++slot) {
        const auto reply = transact(request::readMappingHead(slot));
        if (!reply || std::get<1>(reply->read<quint8, quint16>()) != mappings.getListHead(slot) ||
            !std::ranges::all_of(mappings.linkedRecords(slot), isPlayed))
            return false;
    }
    return true;
}

bool ZentrixSync::playsMappingsAndTexts(const MidiMappings &mappings, const PortNames &names,
                                        const Annotations &comments)
{
    PortNames played;
    return playsMappings(mappings) && downloadPresetPortNames(played, activePreset) &&
           (!hasCapability(DevicePortNames) || played == names) &&
           (!hasCapability(Comments) ||
            encodeAnnotations(downloadAnnotations(activePreset)) == encodeAnnotations(comments));
}

bool ZentrixSync::playsOpenPreset()
{
    const PortNames names = m_device.presetPortNames; // Asking for them overwrites these.
    return m_openPipes && playsOpenPipes() &&
           playsMappingsAndTexts(*m_openMappings, names, m_device.annotations);
}

bool ZentrixSync::playsOpenPipes()
{
    const auto isPlayed = [this](pipe_id_t id) {
        const pipe_t &pipe = m_openPipes->pipe(id);
        if (pipe.kind() == 0)
            return true;
        const auto reply = transact(request::readPipe(id));
        if (!reply)
            return false;
        const pipe_t played = std::get<1>(reply->read<pipe_id_t, pipe_t>());
        // A controller may have turned a mapped parameter since the last poll.
        return played == pipe ||
               (m_openMappings->hasMappingsForPipe(id) && hasSamePlace(played, pipe));
    };
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        const auto reply = transact(request::readPortHead(list));
        if (!reply ||
            std::get<1>(reply->read<port_t, pipe_id_t>()) != m_openPipes->getPortHead(list))
            return false;
    }
    for (int id = 1; id < m_openPipes->capacity(); ++id) {
        if (!isPlayed(static_cast<pipe_id_t>(id)))
            return false;
    }
    return true;
}

bool ZentrixSync::holdsPreset(int slot)
{
    const auto reply = transact(request::readValue(BoxComValue::IsPresetStored, slot));
    return reply && std::get<1>(reply->read<BoxComValue, quint32>()) != 0;
}

// Only the names of the inputs are read anew; downloadPresetPortNames reads the outputs too.
void ZentrixSync::readPresetTexts()
{
    if (!hasCapability(DevicePortNames))
        m_device.presetPortNames = {};
    for (int port = 0; port < portCount && hasCapability(DevicePortNames); ++port)
        transact(request::readBlock(BoxComValue::PresetPortNames, port));
    m_device.annotations = downloadAnnotations(activePreset);
}

quint32 ZentrixSync::resyncPipes(const QByteArray &changedSlots)
{
    // All is read before anything is reported: half of the changes could break the port lists.
    std::vector<std::tuple<pipe_id_t, pipe_t>> pipes;
    for (int id = 0; id < std::min(8 * changedSlots.size(), MidiPipes::maxSlots); ++id) {
        if (!(changedSlots[id / 8] >> id % 8 & 1))
            continue;
        const auto reply = transact(request::readPipe(id));
        if (!reply)
            return 0;
        const auto &[slot, pipe] = pipes.emplace_back(reply->read<pipe_id_t, pipe_t>());
        // The device has loaded the active slot again, which its number does not show.
        if (m_openPipes && !hasSamePlace(pipe, m_openPipes->pipe(slot))) {
            reportOtherPreset();
            return PresetChanged;
        }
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

    // A preset that was loaded meanwhile must not get into the open one.
    if (noticesPresetSwitch())
        return PresetChanged;
    for (const auto &[id, pipe] : pipes)
        emit pipeChanged(id, pipe);
    for (const auto &[list, head] : heads)
        emit pipelineChanged(list, head);
    return PipesChanged;
}
