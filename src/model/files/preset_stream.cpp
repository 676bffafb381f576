/*
 * Writes a preset to a device as one binary stream and reads it back, from older formats too. Both
 * ways take the texts first, then the pipelines, then the mappings. A mapping names its pipe by
 * the pipe's place in the file, so the writer hands those places from writeRows to writeMappings,
 * and the reader fills ReadPipes in readRow before readMappings looks pipes up in it. Reading
 * stops at the first value that doesn't fit, and the whole preset is given up.
 */
#include "model/files/preset_stream.h"

#include "core/utf8.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "model/files/legacy_pipe.h"
#include "model/files/record_stream.h"
#include "model/preset/broken_pipes.h"
#include "model/text_limits.h"

#include <algorithm>

namespace {

constexpr qint32 magic = 0x56525A50; // "VRZP"
// A file of format 270, say, has port names and mappings but no comments, and its mappings go
// through upgradeMapping.
constexpr int oldestFormat = 256, firstWithMappings = 258, firstWithPortNames = 264,
              firstWithMappingModes = 276, firstWithComments = 276;
constexpr int lastPortByte = 17;

// By pipe id: the place of the pipe in the file, from 1 on. Mappings name their pipes that way.
using Ordinals = std::array<std::uint8_t, MidiPipes::maxSlots>;

// What reading the pipes has found out for the steps that follow.
struct ReadPipes {
    // An old record can become several pipes; its ordinal then stands for the first of them.
    std::map<int, pipe_id_t> slotOf; // by ordinal
    // From the ordinal and parameter number of an old format to the pipe and number of today.
    std::map<std::pair<int, ParamIndex>, std::pair<pipe_id_t, ParamIndex>> movedParams;
    std::vector<pipe_id_t> broken; // the pipes that the file marks as broken
};

// The first pipe of each pipeline, from top to bottom.
std::vector<pipe_id_t> firstPipes(const MidiPipes &pipes)
{
    std::vector<pipe_id_t> first;
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        for (const pipe_id_t id : pipes.portList(list)) {
            if (pipe_is_generator(pipes.pipe(id)))
                first.push_back(id);
        }
    }
    std::ranges::sort(first, {}, [&](pipe_id_t id) { return generator_get_order(pipes.pipe(id)); });
    return first;
}

qint8 portByte(const pipe_t &first)
{
    return static_cast<qint8>(first.kind() == kind::input ? pipe_get_port(first)
                                                          : MidiPipes::portlessList);
}

// Numbers the pipes through all rows as it writes them: after a first row of 3 pipes, the second
// row starts at 4. Pipes in no pipeline keep 0, which the reader never gives to a pipe.
Ordinals writeRows(QDataStream &stream, const MidiPipes &pipes)
{
    Ordinals ordinals{};
    std::uint8_t ordinal = 0;
    const std::vector<pipe_id_t> rows = firstPipes(pipes);
    stream << static_cast<qint32>(rows.size());
    for (const pipe_id_t first : rows) {
        const MidiPipes::Walk chain = pipes.chain(first);
        stream << portByte(pipes.pipe(first)) << static_cast<qint16>(std::ranges::distance(chain));
        for (const pipe_id_t id : chain) {
            writeStoredPipe(stream, pipes.pipe(id));
            ordinals[id] = ++ordinal;
        }
    }
    return ordinals;
}

void writeMappings(QDataStream &stream, const MidiMappings &mappings, const Ordinals &ordinals)
{
    stream << static_cast<qint32>(mappings.countMappings());
    for (int slot = 0; slot < MidiMappings::slotCount; ++slot) {
        for (const std::uint16_t id : mappings.chain(slot)) {
            ParamMapping mapping;
            mappings.getEntry(id, mapping);
            // An ordinal above 127 turns negative as qint8 but keeps its bits: 200 is written as
            // -56, and readMappings casts it back to 200.
            stream << static_cast<qint8>(ordinals[mapping.pipe]) << static_cast<qint8>(slot);
            writeStoredMapping(stream, mapping);
        }
    }
}

bool readRow(QDataStream &stream, int format, PipeGraph &graph, int &pipesLeft, int &ordinal,
             ReadPipes &read)
{
    qint8 port;
    qint16 columns;
    stream >> port >> columns;
    pipesLeft -= columns;
    // The length is already taken off, so pipesLeft covers all rows together: with 10 left, a row
    // of 11 gives -1 and is refused. The port is compared as an unsigned byte, so -1 counts as 255
    // and is refused too.
    if (stream.status() != QDataStream::Ok || static_cast<quint8>(port) > lastPortByte ||
        columns < 0 || pipesLeft < 0)
        return false;

    pipe_id_t previous = 0;
    for (int column = 0; column < std::max<int>(columns, 1); ++column) {
        const std::vector<UpgradedPipe> pipes = readPipeRecord(stream, format);
        if (stream.status() != QDataStream::Ok)
            return false;
        // Counts the records of the file, not the pipes made from them, because the mappings were
        // numbered by record.
        ++ordinal;
        for (const UpgradedPipe &upgraded : pipes) {
            const bool isFirst = previous == 0;
            if (isFirst ? !pipe_is_generator(upgraded.pipe) : upgraded.pipe.kind() == kind::input)
                return false;
            // As previous, 0 means the start of a pipeline. It must not be carried into the next
            // round, so a pipe of kind 0, or one that could not be inserted, ends the reading.
            previous = upgraded.pipe.kind() == 0 ? 0 : graph.insertPipe(previous, upgraded.pipe);
            if (previous == 0)
                return false;
            read.slotOf.try_emplace(ordinal, previous);
            if (upgraded.pipe.isBroken())
                read.broken.push_back(previous);
            for (const auto &[before, after] : upgraded.movedParams)
                read.movedParams[{ordinal, before}] = {previous, after};
        }
    }
    return true;
}

bool readRows(QDataStream &stream, int format, MidiPipes &pipes, ReadPipes &read)
{
    qint32 rows;
    stream >> rows;
    if (stream.status() != QDataStream::Ok || rows < 0 || rows > pipes.capacity())
        return false;
    PipeGraph graph(pipes);
    int pipesLeft = pipes.capacity(), ordinal = 0;
    for (int row = 0; row < rows; ++row) {
        if (!readRow(stream, format, graph, pipesLeft, ordinal, read))
            return false;
    }
    breakLoopsAt(pipes, read.broken);
    return MidiPipeline::check(pipes) == MidiPipeline::Ok;
}

// Before there were modes, byte 4 held the toggle and note flags in other places.
void upgradeMapping(ParamMapping &mapping)
{
    mapping.low &= 0x7F;
    mapping.high &= 0x7F;
    // Bit 7 moves to bit 5, bit 6 to bit 1, and the rest is dropped: 0xC0 becomes 0x22.
    mapping.flags = (mapping.flags & 0x80) >> 2 | (mapping.flags & 0x40) >> 5;
    mapping.link[1] &= 0x7F;
}

bool readMappings(QDataStream &stream, int format, MidiMappings &mappings, const ReadPipes &read)
{
    qint32 count;
    stream >> count;
    if (stream.status() != QDataStream::Ok || count < 0 || count > mappings.capacity())
        return false;
    for (int i = 0; i < count; ++i) {
        qint8 ordinal, slot;
        stream >> ordinal >> slot;
        // The record is read in full before a mapping can be skipped, so that the next one starts
        // at the right byte.
        ParamMapping mapping = readStoredMapping(stream);
        if (stream.status() != QDataStream::Ok)
            return false;
        if (format < firstWithMappingModes)
            upgradeMapping(mapping);

        const auto pipe = read.slotOf.find(static_cast<quint8>(ordinal));
        if (pipe == read.slotOf.end())
            continue; // its pipe was in no pipeline
        pipe_id_t id = pipe->second;
        // Looks under the parameter's old number, before that is replaced. A parameter that didn't
        // move stays with the first pipe of its record.
        const auto moved = read.movedParams.find({pipe->first, mapping.parameter});
        if (moved != read.movedParams.end()) {
            id = moved->second.first;
            mapping.parameter = static_cast<std::uint8_t>(moved->second.second);
        }
        if (mappings.insertMapping(id, slot, mapping) == 0)
            return false;
    }
    return true;
}

} // namespace

bool writePresetStore(QDataStream &stream, const HeapPipes &store)
{
    const Ordinals ordinals = writeRows(stream, store);
    writeMappings(stream, store, ordinals);
    return stream.status() == QDataStream::Ok;
}

bool readPresetStore(QDataStream &stream, int format, HeapPipes &store)
{
    ReadPipes read;
    // The pipes have to come first, as readMappings needs what they leave in read. Formats before
    // 258 end here. A failure leaves the store partly filled, so the caller has to drop it.
    return readRows(stream, format, store, read) &&
           (format < firstWithMappings || readMappings(stream, format, store, read));
}

bool writePreset(QIODevice &device, const PresetContent &preset)
{
    QDataStream stream(&device);
    // Fixed, so that the form of the strings doesn't change with the Qt in use; readPreset has to
    // set the same version.
    stream.setVersion(QDataStream::Qt_5_15);
    stream << magic << static_cast<qint16>(presetFormat) << preset.description;
    for (const PortNames &set : preset.portNames) {
        for (const QString &name : set)
            stream << name;
    }
    stream << encodeAnnotations(preset.comments);
    return writePresetStore(stream, preset.store);
}

std::optional<PresetContent> readPreset(QIODevice &device, int pipeCapacity, int mappingCapacity)
{
    QDataStream stream(&device);
    stream.setVersion(QDataStream::Qt_5_15);
    qint32 start;
    qint16 format;
    stream >> start >> format;
    if (stream.status() != QDataStream::Ok || start != magic || format < oldestFormat ||
        format > presetFormat)
        return {};

    PresetContent preset(pipeCapacity, mappingCapacity);
    stream >> preset.description;
    preset.description = truncateUtf8(preset.description, descriptionByteLimit);
    if (format >= firstWithPortNames) {
        for (PortNames &set : preset.portNames) {
            for (QString &name : set) {
                stream >> name;
                name = truncateUtf8(name, nameByteLimit);
            }
        }
    }
    if (format >= firstWithComments) {
        QByteArray block;
        stream >> block;
        const auto [comments, isWhole] = decodeAnnotations(block);
        if (!isWhole)
            return {};
        preset.comments = comments;
    }
    // The texts above need no check of their own: a stream keeps its first error, and readRows
    // looks at the status.
    if (!readPresetStore(stream, format, preset.store))
        return {};
    return preset;
}
