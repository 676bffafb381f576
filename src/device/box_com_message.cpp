/*
 * Turns the messages between editor and device into bytes and back, and builds the requests. One
 * table, indexed by opcode, holds the lengths of requests and replies; encodeMessage and
 * decodeMessage both go by it, so the two directions agree. The functions in namespace request
 * fill a message through make(), where the C++ type of an argument sets the width of its field,
 * and the widths must add up to the length in the table. The sequence number is handed to
 * encodeMessage separately and is not part of what decodeMessage returns: the caller has to take
 * it from the second byte.
 */
#include "device/box_com_message.h"

#include "device/sysex_form.h"

#include <QtEndian>

#include <bit>

namespace {

// The opcode byte and the sequence number.
constexpr int headerLength = 2;

// The length takes in the header, the fields and the count. A ReadBytes reply, {5, 1}, has 2 bytes
// of header, 2 of value id and 1 of count, so its data starts at byte 5.
struct Layout {
    int length = 0;     // without the data; 0: there is no such message
    int countBytes = 0; // of the number of data bytes; 0: it has none
};

// Nothing but its place ties a row to its opcode: the rows must keep the order of the Opcode
// enumeration, and a new opcode needs its row at the same place.
struct OpcodeRow {
    Layout request, reply; // a request without a reply of its own is acknowledged
};

// The row is the opcode.
constexpr OpcodeRow opcodes[] = {
    {{},     {4}   }, // Error
    {{2},    {3}   }, // SequenceSync
    {{},     {2}   }, // Ack
    {{4},    {8}   }, // ReadValue
    {{8},    {}    }, // WriteValue
    {{3},    {15}  }, // ReadPipe
    {{15},   {}    }, // WritePipe
    {{3},    {4}   }, // ReadPortHead
    {{4},    {}    }, // WritePortHead
    {{4},    {}    }, // WriteGeneratorOrder
    {{3},    {}    }, // Clear
    {{4},    {5, 1}}, // ReadBytes
    {{5, 1}, {}    }, // WriteBytes
    {{8},    {}    }, // MemoryCommand
    {{6},    {}    }, // FirmwareBegin
    {{2},    {}    }, // FirmwareErase
    {{4},    {}    }, // WritePage
    {{4},    {}    }, // WriteFirmwarePage
    {{3},    {}    }, // Restart
    {{4},    {12}  }, // ReadMapping
    {{12},   {}    }, // WriteMapping
    {{3},    {5}   }, // ReadMappingHead
    {{5},    {}    }, // WriteMappingHead
    {{8},    {}    }, // WritePipeParam
    {{19},   {}    }, // WriteTuning
    {{4},    {20}  }, // ReadTuning
    {{6},    {7, 1}}, // ReadBlock
    {{7, 1}, {}    }, // WriteBlock
    {{6, 2}, {}    }, // WriteBytesLong
    {{8},    {}    }, // ReadValueArg
};

// Does not check the index. decodeMessage, whose opcode comes from outside, compares it with the
// size of the table and indexes the table itself.
const OpcodeRow &rowOf(Opcode opcode) { return opcodes[static_cast<int>(opcode)]; }

// The places of the record's bytes in the order in which they travel.
constexpr int pipeByteOrder[] = {10, 11, 3, 2, 1, 0, 7, 6, 5, 4, 9, 8};

} // namespace

// Bytes 10 and 11 go first, then places 0 to 3, 4 to 7 and 8 to 9, each group from its last byte
// to its first. The reader walks the same list, which keeps the two inverse.
void writeWireField(QDataStream &stream, const pipe_t &record)
{
    for (const int i : pipeByteOrder)
        stream << record[i];
}

void readWireField(QDataStream &stream, pipe_t &record)
{
    for (const int i : pipeByteOrder)
        stream >> record[i];
}

// Takes the record as one 8-byte number whose lowest byte is the record's first. The stream writes
// the highest byte first, so byte 7 of the record leaves first and byte 0 last, whatever the byte
// order of the host. The bit_cast compiles only while the record is 8 bytes long.
void writeWireField(QDataStream &stream, const ParamMapping &record)
{
    stream << qFromLittleEndian(std::bit_cast<quint64>(record));
}

void readWireField(QDataStream &stream, ParamMapping &record)
{
    quint64 bytes = 0;
    stream >> bytes;
    record = std::bit_cast<ParamMapping>(qToLittleEndian(bytes));
}

// An empty result means too long; nothing has been cut off. Data belongs only in messages whose
// layout has a count, because the decoder refuses surplus bytes behind the others.
QByteArray encodeMessage(const BoxComMessage &message, bool isReply, quint8 sequence)
{
    const OpcodeRow &row = rowOf(message.opcode);
    const Layout layout = isReply ? row.reply : row.request;
    // Catches, in debug builds, a field of the wrong type or a reply that the table does not have,
    // whose length is 0.
    Q_ASSERT(headerLength + message.fields.size() + layout.countBytes == layout.length);

    const int size = layout.length + message.data.size();
    // The length of its system exclusive form must fit the device's buffer.
    if (sysExSize(size) > (layout.countBytes == 2 ? 1033 : 255))
        return {};
    QByteArray bytes;
    bytes.reserve(size);
    bytes += static_cast<char>(static_cast<quint8>(message.opcode) | (isReply ? replyBit : 0));
    bytes += static_cast<char>(sequence);
    bytes += message.fields;
    // The count goes highest byte first: 300 data bytes with a count of two bytes give 1 and 44.
    // With no count bytes the loop does not run.
    for (int i = layout.countBytes - 1; i >= 0; --i)
        bytes += static_cast<char>(message.data.size() >> 8 * i);
    return bytes + message.data;
}

// The code and the zero are one byte each, which with the header makes the 4 bytes of the Error
// row. A plain 0 would be an int and take four.
QByteArray encodeError(quint8 code, quint8 sequence)
{
    return encodeMessage(BoxComMessage::make(Opcode::Error, code, quint8(0)), true, sequence);
}

// Checks the opcode and the length before it cuts the message up, so that the fields have the size
// which read() expects for that opcode. An Error without the reply bit is refused, since its
// layout has length 0.
std::optional<BoxComMessage> decodeMessage(const QByteArray &bytes)
{
    if (bytes.size() < headerLength)
        return {};
    const quint8 opcode = bytes[0] & ~replyBit;
    if (opcode >= std::size(opcodes))
        return {};
    // An error reply needs only its code; the zero behind the code may be missing.
    if (static_cast<quint8>(bytes[0]) == replyBit && bytes.size() > headerLength)
        return BoxComMessage{Opcode::Error, bytes.mid(headerLength, 1), {}};
    const OpcodeRow &row = opcodes[opcode];
    const Layout layout = bytes[0] & replyBit ? row.reply : row.request;
    if (layout.length == 0 || bytes.size() < layout.length)
        return {};

    // The count sits between the fields and the data and ends up in neither of them.
    const int fieldsEnd = layout.length - layout.countBytes;
    int count = 0;
    for (int i = fieldsEnd; i < layout.length; ++i)
        count = count << 8 | static_cast<quint8>(bytes[i]);
    // Without a count the length must match exactly. With one, surplus bytes are let through and
    // cut off below: a ReadBytes reply with count 10 needs 15 bytes, and a 16th is ignored.
    const int rest = bytes.size() - layout.length;
    if (layout.countBytes == 0 ? rest != 0 : rest < count)
        return {};
    return BoxComMessage{static_cast<Opcode>(opcode),
                         bytes.mid(headerLength, fieldsEnd - headerLength),
                         bytes.mid(layout.length, count)};
}

Opcode opcodeOfReply(Opcode request)
{
    // The table gives ReadValueArg no reply of its own, so without this case its answer would be
    // expected as an Ack.
    if (request == Opcode::ReadValueArg)
        return Opcode::ReadValue;
    return rowOf(request).reply.length != 0 ? request : Opcode::Ack;
}

namespace request {

// The underlying types are part of the format, for the stream writes an enumerator in that width:
// two bytes here, one for Clearing.
enum MemoryCommand : quint16 { StorePreset, LoadPreset, StoreSettings = 3 };
enum Clearing : quint8 { Pipes, Mappings };

Message sequenceSync() { return Message::make(Opcode::SequenceSync); }

Message readValue(BoxComValue id) { return Message::make(Opcode::ReadValue, id); }
// Its answer comes back as a plain ReadValue, see opcodeOfReply().
Message readValue(BoxComValue id, quint32 argument)
{
    return Message::make(Opcode::ReadValueArg, id, argument);
}
Message writeValue(BoxComValue id, quint32 value)
{
    return Message::make(Opcode::WriteValue, id, value);
}
Message readBytes(BoxComValue id) { return Message::make(Opcode::ReadBytes, id); }
Message writeBytes(BoxComValue id, const QByteArray &bytes)
{
    return Message::make(Opcode::WriteBytes, id).with(bytes);
}
// Its count has two bytes instead of one, and with that encodeMessage allows the larger size.
Message writeBytesLong(BoxComValue id, const QByteArray &bytes)
{
    return Message::make(Opcode::WriteBytesLong, id).with(bytes);
}
Message readBlock(BoxComValue id, quint16 index)
{
    return Message::make(Opcode::ReadBlock, id, index);
}
Message writeBlock(BoxComValue id, quint16 index, const QByteArray &bytes)
{
    return Message::make(Opcode::WriteBlock, id, index).with(bytes);
}
// 500 bytes in pieces of 212 give the offsets 0, 212 and 424, the last piece with 76 bytes. Empty
// input gives no requests. The piece size must be positive, or the loop would not advance, and the
// offsets must fit the 16 bits of the index.
std::vector<Message> writeBlocks(BoxComValue id, const QByteArray &bytes, int pieceSize)
{
    std::vector<Message> requests;
    for (int offset = 0; offset < bytes.size(); offset += pieceSize)
        requests.push_back(writeBlock(id, offset, bytes.mid(offset, pieceSize)));
    return requests;
}

Message readPipe(pipe_id_t id) { return Message::make(Opcode::ReadPipe, id); }
Message writePipe(pipe_id_t id, const pipe_t &record)
{
    return Message::make(Opcode::WritePipe, id, record);
}
Message writePipeParam(pipe_id_t id, quint8 param, quint32 value)
{
    return Message::make(Opcode::WritePipeParam, id, param, value);
}
Message readPortHead(quint8 list) { return Message::make(Opcode::ReadPortHead, list); }
Message writePortHead(quint8 list, pipe_id_t head)
{
    return Message::make(Opcode::WritePortHead, list, head);
}
Message writeGeneratorOrder(pipe_id_t id, quint8 order)
{
    return Message::make(Opcode::WriteGeneratorOrder, id, order);
}
Message readMappingHead(quint8 slot) { return Message::make(Opcode::ReadMappingHead, slot); }
Message writeMappingHead(quint8 slot, quint16 head)
{
    return Message::make(Opcode::WriteMappingHead, slot, head);
}
Message readMapping(quint16 id) { return Message::make(Opcode::ReadMapping, id); }
Message writeMapping(quint16 id, const ParamMapping &record)
{
    return Message::make(Opcode::WriteMapping, id, record);
}
Message clearPipes() { return Message::make(Opcode::Clear, Pipes); }
Message clearMappings() { return Message::make(Opcode::Clear, Mappings); }

Message storePreset(quint32 slot)
{
    return Message::make(Opcode::MemoryCommand, StorePreset, slot);
}
Message loadPreset(quint32 slot) { return Message::make(Opcode::MemoryCommand, LoadPreset, slot); }
// This command has no slot, but a MemoryCommand is 8 bytes long in any case, so a zero fills the
// place.
Message storeSettings() { return Message::make(Opcode::MemoryCommand, StoreSettings, quint32(0)); }
Message readTuning(qint8 slot, qint8 piece)
{
    return Message::make(Opcode::ReadTuning, slot, piece);
}
Message writeTuning(qint8 piece, quint64 first, quint64 second)
{
    return Message::make(Opcode::WriteTuning, piece, first, second);
}

Message restart(quint8 mode) { return Message::make(Opcode::Restart, mode); }
Message firmwareErase() { return Message::make(Opcode::FirmwareErase); }
Message firmwareBegin(quint32 length) { return Message::make(Opcode::FirmwareBegin, length); }
Message writePage(quint16 page) { return Message::make(Opcode::WritePage, page); }
Message writeFirmwarePage(quint16 leadLength)
{
    return Message::make(Opcode::WriteFirmwarePage, leadLength);
}

} // namespace request
