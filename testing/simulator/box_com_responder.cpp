/*
 * Answers the editor's messages: it checks their sequence numbers, lets the device handle them and
 * encodes its answer or an error.
 */
#include "testing/simulator/box_com_responder.h"

QByteArray BoxComResponder::respond(const QByteArray &bytes)
{
    if (bytes.size() < 2 || bytes[0] & replyBit || bytes[1] == 0)
        return {};
    const std::optional<BoxComMessage> request = decodeMessage(bytes);
    const auto sequence = static_cast<quint8>(bytes[1]);
    // A sync tells the last number without advancing it, so the next request must carry the one
    // after it.
    if (request && request->opcode == Opcode::SequenceSync)
        return encodeMessage(BoxComMessage::make(Opcode::SequenceSync, m_sequence), true, sequence);

    m_sequence = sequenceAfter(m_sequence);
    if (sequence != m_sequence)
        return encodeError(wrongSequence, m_sequence);
    if (!request)
        return {};
    const std::optional<BoxComMessage> answer = m_device.answer(*request);
    const QByteArray reply = answer ? encodeMessage(*answer, true, sequence) : QByteArray();
    return reply.isEmpty() ? encodeError(static_cast<quint8>(request->opcode), sequence) : reply;
}
