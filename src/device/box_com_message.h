#pragma once

#include "device/device_value.h"
#include "engine/param_mapping.h"

#include <QDataStream>

#include <optional>
#include <tuple>
#include <vector>

enum class Opcode : quint8 {
    Error,
    SequenceSync,
    Ack,
    ReadValue,
    WriteValue,
    ReadPipe,
    WritePipe,
    ReadPortHead,
    WritePortHead,
    WriteGeneratorOrder,
    Clear,
    ReadBytes,
    WriteBytes,
    MemoryCommand,
    FirmwareBegin,
    FirmwareErase,
    WritePage,
    WriteFirmwarePage,
    Restart,
    ReadMapping,
    WriteMapping,
    ReadMappingHead,
    WriteMappingHead,
    WritePipeParam,
    WriteTuning,
    ReadTuning,
    ReadBlock,
    WriteBlock,
    WriteBytesLong,
    ReadValueArg
};

// A field of a message. Numbers travel with the highest byte first, records in an order of their
// own.
void writeWireField(QDataStream &stream, const auto &number) { stream << number; }
void writeWireField(QDataStream &stream, const pipe_t &record);
void writeWireField(QDataStream &stream, const ParamMapping &record);
void readWireField(QDataStream &stream, auto &number) { stream >> number; }
void readWireField(QDataStream &stream, pipe_t &record);
void readWireField(QDataStream &stream, ParamMapping &record);

// A request or a reply without its sequence number.
struct BoxComMessage {
    Opcode opcode{};
    QByteArray fields; // numbers with the highest byte first
    QByteArray data;   // bytes of any number, behind the fields

    template <typename... Fields> static BoxComMessage make(Opcode opcode, const Fields &...fields);
    // The fields by their types: `const auto [id, value] = reply.read<BoxComValue, quint32>();`
    template <typename... Fields> std::tuple<Fields...> read() const;
    BoxComMessage with(const QByteArray &bytes) const { return {opcode, fields, bytes}; }

    friend bool operator==(const BoxComMessage &, const BoxComMessage &) = default;
};

constexpr quint8 replyBit = 0x80;   // in the first byte of a message
constexpr quint8 wrongSequence = 1; // an error code; all others are the opcode that was refused

// Sequence numbers run from 1 to 255.
constexpr quint8 sequenceAfter(quint8 sequence) { return sequence == 255 ? 1 : sequence + 1; }

// As it is sent: opcode (with the reply bit), sequence number, fields, count of the data, data.
// Empty when it is longer than the device takes.
QByteArray encodeMessage(const BoxComMessage &message, bool isReply, quint8 sequence);
QByteArray encodeError(quint8 code, quint8 sequence);
// Nothing when the length does not fit the opcode.
std::optional<BoxComMessage> decodeMessage(const QByteArray &bytes);

Opcode opcodeOfReply(Opcode request);

namespace request {

using Message = BoxComMessage;

Message sequenceSync();

Message readValue(BoxComValue id);
Message readValue(BoxComValue id, quint32 argument);
Message writeValue(BoxComValue id, quint32 value);
Message readBytes(BoxComValue id);
Message writeBytes(BoxComValue id, const QByteArray &bytes);     // at most 214
Message writeBytesLong(BoxComValue id, const QByteArray &bytes); // at most 894
Message readBlock(BoxComValue id, quint16 index);
Message writeBlock(BoxComValue id, quint16 index, const QByteArray &bytes); // at most 212
// The bytes in pieces, each with its offset for an index.
std::vector<Message> writeBlocks(BoxComValue id, const QByteArray &bytes, int pieceSize);

// The live preset of the device
Message readPipe(pipe_id_t id);
Message writePipe(pipe_id_t id, const pipe_t &record);
Message writePipeParam(pipe_id_t id, quint8 param, quint32 value);
Message readPortHead(quint8 list);
Message writePortHead(quint8 list, pipe_id_t head);
Message writeGeneratorOrder(pipe_id_t id, quint8 order);
Message readMappingHead(quint8 slot);
Message writeMappingHead(quint8 slot, quint16 head);
Message readMapping(quint16 id);
Message writeMapping(quint16 id, const ParamMapping &record);
Message clearPipes();
Message clearMappings();

// The stored presets, settings and tunings
Message storePreset(quint32 slot);
Message loadPreset(quint32 slot);
Message storeSettings();
Message readTuning(qint8 slot, qint8 piece);
Message writeTuning(qint8 piece, quint64 first, quint64 second);

// The firmware
Message restart(quint8 mode);
Message firmwareErase();
Message firmwareBegin(quint32 length);
Message writePage(quint16 page);
Message writeFirmwarePage(quint16 leadLength);

} // namespace request

template <typename... Fields>
BoxComMessage BoxComMessage::make(Opcode opcode, const Fields &...fields)
{
    BoxComMessage message{opcode, {}, {}};
    QDataStream stream(&message.fields, QIODevice::WriteOnly);
    (writeWireField(stream, fields), ...);
    return message;
}

template <typename... Fields> std::tuple<Fields...> BoxComMessage::read() const
{
    std::tuple<Fields...> values;
    QDataStream stream(fields);
    std::apply([&stream](auto &...value) { (readWireField(stream, value), ...); }, values);
    return values;
}
