/*
 * Writes and reads the memory of a device as one byte stream: magic number, format, presets,
 * microtunings, settings and names, with a checksum behind them. writeDump and readDump must go
 * through the same items in the same order and widths, as nothing in the stream marks where an
 * item begins. The public functions wrap them: they set the stream version and add or check the
 * checksum. A reader gets either a complete dump or an empty one.
 */
#include "device/device_data_file.h"

#include "core/utf8.h"
#include "device/fletcher16.h"
#include "model/files/microtuning_text.h"
#include "model/files/preset_stream.h"
#include "model/text_limits.h"

#include <QtEndian>

namespace {

constexpr qint32 magic = 0x56525A44; // "VRZD"
constexpr int oldestFormat = 256, formatOfOldFirmware = 260, checkBytes = 2;
constexpr int maxPresets = 32, maxMicrotunings = 8;

// One list for both directions: a const dump yields references to write from, another one
// references to read into. The order and the types of these members are the file format, so
// changing them makes existing files unreadable.
auto fieldsOf(auto &settings)
{
    return std::tie(settings.buttonMode, settings.buttonMask, settings.customButtonMessage,
                    settings.presetChangeChannel, settings.presetChangePort, settings.flags0,
                    settings.lastStoredPreset, settings.usbVendorId, settings.usbProductId);
}

QDataStream &operator<<(QDataStream &stream, const PortNames &names)
{
    for (const QString &name : names)
        stream << name;
    return stream;
}

// Cuts what it reads to the limit, since the file may hold longer names.
QDataStream &operator>>(QDataStream &stream, PortNames &names)
{
    for (QString &name : names) {
        stream >> name;
        name = truncateUtf8(name, nameByteLimit);
    }
    return stream;
}

// A dump without a format version is written as format 260. The casts fix the width of the numbers
// in the file, whatever type the containers use for their size.
void writeDump(QDataStream &stream, const ZentrixDump &dump)
{
    stream << magic
           << static_cast<qint16>(dump.formatVersion == 0 ? formatOfOldFirmware
                                                          : dump.formatVersion);
    stream << static_cast<qint32>(dump.presets.size());
    for (const ZentrixDump::Preset &preset : dump.presets) {
        // The last byte tells the reader whether a preset store follows. An empty slot ends here,
        // with its name, port names and annotations.
        stream << preset.name << preset.portNames << encodeAnnotations(preset.annotations)
               << static_cast<qint8>(preset.pipes != nullptr);
        if (preset.pipes)
            writePresetStore(stream, *preset.pipes);
    }
    stream << static_cast<qint32>(dump.microtunings.size());
    for (const Microtuning &tuning : dump.microtunings)
        stream << tuning.description << microtuningToText(tuning.cents);
    std::apply([&stream](const auto &...fields) { (stream << ... << fields); },
               fieldsOf(dump.settings));
    stream << dump.deviceName << dump.devicePortNames;
}

// An empty slot is a success that leaves the pipes null. The format is passed on because the
// layout of the store depends on the file's age.
bool readPresetOf(QDataStream &stream, int format, ZentrixDump::Preset &preset)
{
    QByteArray comments;
    qint8 isStored;
    stream >> preset.name >> preset.portNames >> comments >> isStored;
    preset.name = truncateUtf8(preset.name, descriptionByteLimit);
    const auto [annotations, isWhole] = decodeAnnotations(comments);
    preset.annotations = annotations;
    if (stream.status() != QDataStream::Ok || !isWhole)
        return false;
    if (!isStored)
        return true;
    preset.pipes = std::make_shared<HeapPipes>(MidiPipes::maxSlots, MidiMappings::usualCapacity);
    return readPresetStore(stream, format, *preset.pipes);
}

// Checks the count before the list grows, so that a damaged one, say -1 or two billion, cannot ask
// for the memory.
bool readCount(QDataStream &stream, int limit, auto &list)
{
    qint32 count;
    stream >> count;
    if (stream.status() != QDataStream::Ok || count < 0 || count > limit)
        return false;
    list.resize(count);
    return true;
}

bool readDump(QDataStream &stream, ZentrixDump &dump)
{
    qint32 start;
    qint16 format;
    stream >> start >> format;
    // Files older than format 256 are refused, and so are those newer than this program knows.
    if (start != magic || format < oldestFormat || format > presetFormat ||
        !readCount(stream, maxPresets, dump.presets))
        return false;
    for (ZentrixDump::Preset &preset : dump.presets) {
        if (!readPresetOf(stream, format, preset))
            return false;
    }
    if (!readCount(stream, maxMicrotunings, dump.microtunings))
        return false;
    for (Microtuning &tuning : dump.microtunings) {
        QString cents;
        stream >> tuning.description >> cents;
        tuning.cents = microtuningFromText(cents);
    }
    std::apply([&stream](auto &...fields) { (stream >> ... >> fields); }, fieldsOf(dump.settings));
    stream >> dump.deviceName >> dump.devicePortNames;
    dump.deviceName = truncateUtf8(dump.deviceName, nameByteLimit);
    dump.formatVersion = presetFormat; // reading has brought the pipes up to date
    // A stream keeps its first error, so this one check covers the reads since the last one. Bytes
    // left over mean that the content was not what it was taken for.
    return stream.status() == QDataStream::Ok && stream.atEnd();
}

} // namespace

bool writeDeviceData(QIODevice &file, const ZentrixDump &dump)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setVersion(QDataStream::Qt_5_15);
    writeDump(stream, dump);
    // The sum is computed before it is appended and so covers all bytes but itself. The stream
    // writes it highest byte first, which is how readDeviceData takes it.
    stream << fletcher16(bytes);
    return file.write(bytes) == bytes.size();
}

// An invalid dump makes the writer return false, just as a failed write does.
Result<void, FileFailure> saveDeviceData(const QString &path, const ZentrixDump &dump)
{
    return replaceFile(
        path, [&dump](QIODevice &file) { return dump.valid && writeDeviceData(file, dump); });
}

// In a file of fewer than two bytes the check comes out too short, which is tested before its
// bytes are read.
ZentrixDump readDeviceData(QIODevice &file)
{
    QByteArray bytes = file.readAll();
    const QByteArray check = bytes.right(checkBytes);
    bytes.chop(checkBytes);
    if (check.size() < checkBytes ||
        qFromBigEndian<quint16>(check.constData()) != fletcher16(bytes))
        return {};
    QDataStream stream(bytes);
    // Must be the version that writeDeviceData sets, since the encoding of Qt types can differ
    // between versions.
    stream.setVersion(QDataStream::Qt_5_15);
    ZentrixDump dump;
    dump.valid = readDump(stream, dump);
    // Drops what was read before the failure.
    return dump.valid ? dump : ZentrixDump();
}
