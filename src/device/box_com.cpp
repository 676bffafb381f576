#include "device/box_com.h"

#include <QDeadlineTimer>

namespace {

constexpr quint8 replyBit = 0x80, wrongNumber = 1;

quint8 numberAfter(quint8 sequence) { return sequence == 255 ? 1 : sequence + 1; }

} // namespace

quint8 BoxCom::send(const BoxComMessage &request)
{
    const quint8 sequence = numberAfter(m_sequence);
    const QByteArray message = encodeMessage(request, false, sequence);
    if (message.isEmpty())
        return 0;
    m_sequence = sequence;
    return m_transport.send(message) ? sequence : 0;
}

std::optional<BoxCom::Reply> BoxCom::await(quint8 sequence, int milliseconds)
{
    const QDeadlineTimer deadline(milliseconds);
    while (sequence != 0) {
        // When the time is up, what has come by then still counts.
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
    if (bytes.size() < 2 || bytes[1] == 0)
        return {};
    const std::optional<BoxComMessage> message = decodeMessage(bytes);
    const auto sequence = static_cast<quint8>(bytes[1]);
    if (bytes[0] & replyBit)
        return takeReply(message, sequence);
    if (m_responder)
        takeRequest(message, sequence);
    return {};
}

std::optional<BoxCom::Reply> BoxCom::takeReply(const std::optional<BoxComMessage> &message,
                                               quint8 sequence)
{
    const bool isSync = message && message->opcode == Opcode::SequenceSync;
    const bool isError = message && message->opcode == Opcode::Error;
    if (sequence != m_sequence && !isSync && !isError) {
        refuse(m_sequence, wrongNumber);
        return {};
    }
    if (!message)
        return {};
    if (isSync)
        m_sequence = std::get<0>(message->read<quint8>());
    return Reply{*message, sequence};
}

void BoxCom::takeRequest(const std::optional<BoxComMessage> &message, quint8 sequence)
{
    if (message && message->opcode == Opcode::SequenceSync) {
        reply(BoxComMessage::make(Opcode::SequenceSync, m_sequence), sequence);
        return;
    }
    m_sequence = numberAfter(m_sequence);
    if (sequence != m_sequence) {
        refuse(m_sequence, wrongNumber);
        return;
    }
    if (!message)
        return;
    const std::optional<BoxComMessage> answer = m_responder->answer(*message);
    if (!answer || !reply(*answer, sequence))
        refuse(sequence, static_cast<quint8>(message->opcode));
}

bool BoxCom::reply(const BoxComMessage &message, quint8 sequence)
{
    const QByteArray bytes = encodeMessage(message, true, sequence);
    if (bytes.isEmpty())
        return false;
    m_transport.send(bytes);
    return true;
}

void BoxCom::refuse(quint8 sequence, quint8 code)
{
    reply(BoxComMessage::make(Opcode::Error, code, quint8(0)), sequence);
}
