#pragma once

#include "device/box_com_message.h"

// The editor's end of the link to a device: numbers the requests, so that no late reply passes for
// the answer to another request. At most one request is under way.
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

    struct Reply : BoxComMessage {
        quint8 sequence = 0;

        bool isError() const { return opcode == Opcode::Error; }
        // The refused opcode, or `wrongSequence`.
        quint8 errorCode() const { return std::get<0>(read<quint8>()); }
    };

    explicit BoxCom(ITransport &transport) : m_transport(transport) {}

    // The request's number; 0 when it is too long or could not be written.
    quint8 send(const BoxComMessage &request);
    // The reply to the request of that number, be it an error; nothing when none came in time.
    std::optional<Reply> await(quint8 sequence, int milliseconds);

private:
    std::optional<Reply> dispatch(const QByteArray &bytes); // gives a reply whose number is right

    ITransport &m_transport;
    quint8 m_sequence = 0; // of the last request
};
