#pragma once

#include "device/box_com_message.h"

// One end of the link to a device: numbers the requests, so that no late reply passes for the
// answer to another one. At most one request is under way.
class BoxCom
{
public:
    // Moves whole messages.
    class ITransport
    {
    public:
        virtual bool send(const QByteArray &message) = 0;
        virtual QByteArray receive(int milliseconds) = 0; // empty: none came in time

    protected:
        ~ITransport() = default;
    };

    // The device's side.
    class IResponder
    {
    public:
        // An acknowledgement is a reply, too. Nothing: the request is refused.
        virtual std::optional<BoxComMessage> answer(const BoxComMessage &request) = 0;

    protected:
        ~IResponder() = default;
    };

    struct Reply : BoxComMessage {
        quint8 sequence = 0;

        bool isError() const { return opcode == Opcode::Error; }
        // The refused opcode; 1 for a wrong sequence number.
        quint8 errorCode() const { return std::get<0>(read<quint8>()); }
    };

    explicit BoxCom(ITransport &transport, IResponder *responder = nullptr)
        : m_transport(transport), m_responder(responder)
    {}

    // The request's number; 0 when it is too long or could not be written.
    quint8 send(const BoxComMessage &request);
    // The reply to the request of that number, be it an error; nothing when none came in time.
    std::optional<Reply> await(quint8 sequence, int milliseconds);
    // Takes a received message. Answers a request; gives a reply, if its number is right.
    std::optional<Reply> dispatch(const QByteArray &message);

private:
    std::optional<Reply> takeReply(const std::optional<BoxComMessage> &message, quint8 sequence);
    void takeRequest(const std::optional<BoxComMessage> &message, quint8 sequence);
    bool reply(const BoxComMessage &message, quint8 sequence); // false: it is too long
    void refuse(quint8 sequence, quint8 code);

    ITransport &m_transport;
    IResponder *const m_responder;
    quint8 m_sequence = 0;
};
