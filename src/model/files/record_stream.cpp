#include "model/files/record_stream.h"

#include <QtEndian>

QDataStream &operator<<(QDataStream &stream, const pipe_t &pipe)
{
    return stream << static_cast<qint8>(pipe[10]) << qFromLittleEndian<qint32>(&pipe.bytes[0])
                  << qFromLittleEndian<qint32>(&pipe.bytes[4])
                  << qFromLittleEndian<qint16>(&pipe.bytes[8]);
}

QDataStream &operator>>(QDataStream &stream, pipe_t &pipe)
{
    qint8 kindByte;
    qint32 low, middle;
    qint16 high;
    stream >> kindByte >> low >> middle >> high;
    pipe = {};
    pipe[10] = static_cast<std::uint8_t>(kindByte);
    qToLittleEndian(low, &pipe.bytes[0]);
    qToLittleEndian(middle, &pipe.bytes[4]);
    qToLittleEndian(high, &pipe.bytes[8]);
    return stream;
}

QDataStream &operator<<(QDataStream &stream, const ParamMapping &mapping)
{
    return stream << qFromLittleEndian<qint64>(&mapping);
}

QDataStream &operator>>(QDataStream &stream, ParamMapping &mapping)
{
    qint64 bits;
    stream >> bits;
    qToLittleEndian(bits, &mapping);
    return stream;
}
