#include "device/comm_transport.h"

#include <QDeadlineTimer>

using namespace std::chrono_literals;

void CommTransport::bind(const CommHandle &input, const CommHandle &output)
{
    unbind();
    m_input = input;
    m_output = output;
    m_reader = std::jthread([this](const std::stop_token &stop) { readMessages(stop); });
}

void CommTransport::unbind()
{
    m_reader = {}; // stops and joins it
    m_messages.clear();
    m_input = m_output = {};
}

bool CommTransport::send(const QByteArray &message)
{
    return m_output.isValid() && m_output.api->writeFrame(m_output.port, message);
}

QByteArray CommTransport::receive(int milliseconds)
{
    std::unique_lock lock(m_mutex);
    const auto hasMessage = [this] { return !m_messages.empty(); };
    if (!m_arrival.wait_for(lock, std::chrono::milliseconds(milliseconds), hasMessage))
        return {};
    const QByteArray message = m_messages.front();
    m_messages.pop_front();
    return message;
}

void CommTransport::readMessages(const std::stop_token &stop)
{
    constexpr int longestWait = 100; // until it notices that it is to stop
    while (!stop.stop_requested()) {
        const frame::Received received = m_input.api->readFrame(m_input.port);
        if (!received.payload.isEmpty()) {
            const std::lock_guard lock(m_mutex);
            m_messages.push_back(received.payload);
            m_arrival.notify_one();
        } else if (received.state != frame::State::Incomplete ||
                   !m_input.api->waitReadable(m_input.port, longestWait)) {
            // A port without a device fails at once, again and again.
            std::this_thread::sleep_for(10ms);
        }
    }
}

bool PolledTransport::send(const QByteArray &message)
{
    return m_output.api->writeFrame(m_output.port, message);
}

QByteArray PolledTransport::receive(int milliseconds)
{
    const QDeadlineTimer deadline(milliseconds);
    for (;;) {
        const frame::Received received = m_input.api->readFrame(m_input.port);
        if (received.state != frame::State::Incomplete)
            return received.payload;
        const int left = static_cast<int>(deadline.remainingTime());
        if (left == 0 || !m_input.api->waitReadable(m_input.port, left))
            return {};
    }
}
