/*
 * Numbers each request and waits for the reply with the same number. The last number sent is
 * shared state: dispatch() measures incoming replies against it and adopts a new one when the
 * device synchronises. A sequence of 0 means that nothing was sent, so await() returns at once.
 */
#include "device/box_com.h"

#include <QDeadlineTimer>

quint8 BoxCom::send(const BoxComMessage &request)
{
    const quint8 sequence = sequenceAfter(m_sequence);
    const QByteArray message = encodeMessage(request, false, sequence);
    if (message.isEmpty())
        return 0;
    // Stored before sending: a failed transmission uses up its number, a message that can't be
    // encoded doesn't.
    m_sequence = sequence;
    return m_transport.send(message) ? sequence : 0;
}

std::optional<BoxCom::Reply> BoxCom::await(quint8 sequence, int milliseconds)
{
    // When the time is up, what has come by then still counts. But a device may never stop sending.
    constexpr int readingTime = 100;
    const QDeadlineTimer deadline(milliseconds), end(milliseconds + readingTime);
    while (sequence != 0 && !end.hasExpired()) {
        const QByteArray message = m_transport.receive(static_cast<int>(deadline.remainingTime()));
        if (message.isEmpty())
            break;
        const std::optional<Reply> reply = dispatch(message);
        if (reply && reply->sequence == sequence)
            return reply;
    }
    return {};
}

std::optional<BoxCom::Reply> BoxCom::dispatch(const QByteArray &bytes)
{
    if (bytes.size() < 2 || !(bytes[0] & replyBit) || bytes[1] == 0)
        return {};
    const std::optional<BoxComMessage> message = decodeMessage(bytes);
    const auto sequence = static_cast<quint8>(bytes[1]);
    const bool isSync = message && message->opcode == Opcode::SequenceSync;
    const bool isError = message && message->opcode == Opcode::Error;
    // Synchronisation and error replies pass under any number.
    if (sequence != m_sequence && !isSync && !isError) {
        m_transport.send(encodeError(wrongSequence, m_sequence));
        return {};
    }
    if (!message)
        return {};
    if (isSync)
        m_sequence = std::get<0>(message->read<quint8>());
    // Carries the number from the message, not the one just adopted, so await() can still match
    // it.
    return Reply{*message, sequence};
}
