/*
 * Moves pipes and mappings between memory and a stream, pipes byte by byte and mappings as one
 * 64-bit number, so that the result doesn't depend on the processor's byte order.
 */
#include "model/files/record_stream.h"

#include <QtEndian>

#include <bit>

namespace {

constexpr int storedByteOrder[] = {10, 3, 2, 1, 0, 7, 6, 5, 4, 9, 8};

} // namespace

void writeStoredPipe(QDataStream &stream, const pipe_t &pipe)
{
    for (const int byte : storedByteOrder)
        stream << pipe[byte];
}

pipe_t readStoredPipe(QDataStream &stream)
{
    // Starts as zeros because byte 11 is not in the file.
    pipe_t pipe{};
    for (const int byte : storedByteOrder)
        stream >> pipe[byte];
    return pipe;
}

void writeStoredMapping(QDataStream &stream, const ParamMapping &mapping)
{
    stream << qFromLittleEndian(std::bit_cast<quint64>(mapping));
}

ParamMapping readStoredMapping(QDataStream &stream)
{
    quint64 bytes = 0;
    stream >> bytes;
    return std::bit_cast<ParamMapping>(qToLittleEndian(bytes));
}
