/*
 * Two ways to receive messages from a port. CommTransport has a thread that reads frames into a
 * queue, from which receive() takes them; the mutex guards the queue and the dead flag, and the
 * condition variable wakes the receiver. PolledTransport has no thread and reads inside receive()
 * itself. Both write straight to the output port.
 */
#include "device/comm_transport.h"

#include <QDeadlineTimer>

using namespace std::chrono_literals;

// The old reader has to be gone before the handles change, since it uses m_input without the lock.
// The new one starts last, when both are in place.
void CommTransport::bind(const CommHandle &input, const CommHandle &output)
{
    unbind();
    m_input = input;
    m_output = output;
    m_reader = std::jthread([this](const std::stop_token &stop) { readMessages(stop); });
}

// The join can take as long as the reader's current wait. After it no reader can add a message of
// the old link to the cleared queue.
void CommTransport::unbind()
{
    m_reader = {}; // stops and joins it
    m_messages.clear();
    m_isPortDead = false;
    m_input = m_output = {};
}

bool CommTransport::isAlive()
{
    const std::lock_guard lock(m_mutex);
    return isBound() && !m_isPortDead;
}

bool CommTransport::send(const QByteArray &message)
{
    return m_output.isValid() && m_output.api->writeFrame(m_output.port, message);
}

// Messages that came before the port died are still handed out. Once the queue is empty, a dead
// port ends the wait at once.
QByteArray CommTransport::receive(int milliseconds)
{
    std::unique_lock lock(m_mutex);
    m_news.wait_for(lock, std::chrono::milliseconds(milliseconds),
                    [this] { return !m_messages.empty() || m_isPortDead; });
    if (m_messages.empty())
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
        // The wait runs outside the lock, so receive() and isAlive() are not held up by it. The
        // flag is set anew in each round, so a port can also come back to life.
        const bool isDead = received.state == frame::State::Incomplete &&
                            !m_input.api->waitReadable(m_input.port, longestWait);
        {
            const std::lock_guard lock(m_mutex);
            m_isPortDead = isDead;
            // An empty payload is not queued, as receive() would pass it on as "none came in
            // time".
            if (!received.payload.isEmpty())
                m_messages.push_back(received.payload);
        }
        m_news.notify_one();
        if (isDead)
            std::this_thread::sleep_for(10ms); // no wait will do it
    }
}

bool PolledTransport::send(const QByteArray &message)
{
    return m_output.api->writeFrame(m_output.port, message);
}

// Reads before it looks at the clock, so even a wait of 0 fetches a message that is already there.
// A partial frame leads to another round with just the time that is left.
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
