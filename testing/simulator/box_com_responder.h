#pragma once

#include "device/box_com_message.h"

// The device's end of the link: checks the numbers of the editor's requests and numbers the
// replies.
class BoxComResponder
{
public:
    class IDevice
    {
    public:
        // An acknowledgement is a reply, too. Nothing: the request is refused.
        virtual std::optional<BoxComMessage> answer(const BoxComMessage &request) = 0;

    protected:
        ~IDevice() = default;
    };

    explicit BoxComResponder(IDevice &device) : m_device(device) {}

    // The message that goes back for a received message; empty when none does.
    QByteArray respond(const QByteArray &bytes);

private:
    IDevice &m_device;
    quint8 m_sequence = 0; // of the last request
};
