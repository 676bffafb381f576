#pragma once

#include "device/box_com.h"
#include "device/i_comm_api.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

// The ports of the open link. A thread reads whole messages from the input port and keeps them
// until they are received.
class CommTransport final : public BoxCom::ITransport
{
public:
    ~CommTransport() { unbind(); }

    void bind(const CommHandle &input, const CommHandle &output);
    void unbind(); // when it returns, nobody uses the ports any more
    bool isBound() const { return m_output.isValid(); }
    bool isAlive(); // bound, and the device has not been unplugged
    const CommHandle &input() const { return m_input; }
    const CommHandle &output() const { return m_output; }

    bool send(const QByteArray &message) override;
    QByteArray receive(int milliseconds) override;

private:
    void readMessages(const std::stop_token &stop);

    CommHandle m_input, m_output;
    std::mutex m_mutex; // guards what the reader has to tell
    std::condition_variable m_news;
    std::deque<QByteArray> m_messages;
    bool m_isPortDead = false;
    std::jthread m_reader;
};

// The same for a short talk: reads on the thread that waits for the message.
class PolledTransport final : public BoxCom::ITransport
{
public:
    PolledTransport(const CommHandle &input, const CommHandle &output)
        : m_input(input), m_output(output)
    {}

    bool send(const QByteArray &message) override;
    QByteArray receive(int milliseconds) override;

private:
    const CommHandle m_input, m_output;
};
