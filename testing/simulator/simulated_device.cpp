/*
 * A thread of the device's own waits at the pseudo-terminal, cuts what arrives into frames, has
 * the responder answer each message, and sends the reply whole, altered, late or not at all, as
 * the planned faults say. The responder comes back through answer(), which asks the memory. Other
 * threads change only the state under the mutex, and the wait for input happens outside it so that
 * they get their turn. While there is no line, the device is unplugged or restarting, and only its
 * memory goes on.
 */
#include "testing/simulator/simulated_device.h"

#include "device/frame.h"

#include <QFile>
#include <QTemporaryDir>

#include <algorithm>
#include <poll.h>
#include <pty.h>
#include <termios.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr auto restartTime = 200ms;

QString ownFolder()
{
    // One folder for the whole process, so devices made without a folder of their own are listed
    // side by side.
    static const QTemporaryDir folder;
    qputenv("ZX_SIM_PORTS", QFile::encodeName(folder.path()));
    return folder.path();
}

} // namespace

// Listed in a folder of ports while it exists.
class PseudoTerminal
{
public:
    explicit PseudoTerminal(const QString &link) : m_link(link)
    {
        char name[128];
        termios raw{};
        // Without raw mode the terminal would echo, translate line ends and hold input back until
        // a newline, which ruins binary frames.
        cfmakeraw(&raw);
        if (openpty(&m_device, &m_editor, name, &raw, nullptr) != 0)
            qFatal("There is no pseudo-terminal for the simulated device.");
        // A link cannot be made over an existing name, so one left behind has to go first.
        QFile::remove(link);
        QFile::link(name, link);
    }
    ~PseudoTerminal()
    {
        // The name goes before the terminal does, so that nobody finds a port that is already
        // closed.
        QFile::remove(m_link);
        close(m_device);
        close(m_editor);
    }
    Q_DISABLE_COPY_MOVE(PseudoTerminal)

    bool waitReadable(std::chrono::milliseconds time) const
    {
        pollfd device{m_device, POLLIN, 0};
        return poll(&device, 1, static_cast<int>(time.count())) > 0;
    }
    QByteArray read() const
    {
        QByteArray bytes(4096, '\0');
        // A failed read gives -1 and ends up as an empty array. What exceeds 4096 bytes waits for
        // the next round.
        const auto count = ::read(m_device, bytes.data(), bytes.size());
        return bytes.left(static_cast<int>(std::max<ssize_t>(count, 0)));
    }
    void write(const QByteArray &bytes) const
    {
        if (::write(m_device, bytes.constData(), bytes.size()) != bytes.size())
            qWarning("The simulated device could not write.");
    }

private:
    const QString m_link;
    int m_device = -1;
    int m_editor = -1; // stays open: the line is alive while the editor is not there
};

SimulatedDevice::SimulatedDevice(const QByteArray &serial, QString folder)
    : m_folder(folder.isEmpty() ? ownFolder() : std::move(folder))
{
    // The serial number names the port, so it is set before plug(). The thread starts last, when
    // all that it uses is there.
    m_memory.serial = serial;
    plug();
    m_thread = std::jthread([this](const std::stop_token &stop) { run(stop); });
}

// Assigning an empty thread asks the running one to stop and joins it, while all other members
// still exist.
SimulatedDevice::~SimulatedDevice() { m_thread = {}; }

void SimulatedDevice::plug()
{
    const std::lock_guard lock(m_mutex);
    if (!m_line)
        connectLine();
}

// When this returns, the port is no longer listed. The thread may still hold the line for its
// current round and needs the mutex to finish it, hence the unlock before the wait. Dropping the
// time of return keeps a pending restart from plugging the device in again.
void SimulatedDevice::unplug()
{
    std::unique_lock lock(m_mutex);
    const std::shared_ptr<PseudoTerminal> line = std::exchange(m_line, nullptr);
    m_returnsAt.reset();
    lock.unlock();
    while (line.use_count() > 1) // the device's thread looks after it
        std::this_thread::sleep_for(1ms);
}

void SimulatedDevice::fail(Opcode opcode, Fault fault, int times, std::chrono::milliseconds delay)
{
    const std::lock_guard lock(m_mutex);
    m_faults.push_back({opcode, fault, times, delay, {}, 0});
}

void SimulatedDevice::fail(const BoxComMessage &request, Fault fault)
{
    const std::lock_guard lock(m_mutex);
    m_faults.push_back({request.opcode, fault, 1, {}, request.fields, 0});
}

void SimulatedDevice::failAfter(int requests, Fault fault, int times)
{
    const std::lock_guard lock(m_mutex);
    // With 5 messages so far and 2 requests to pass, the fault starts at number 7: numbers 5 and 6
    // are answered normally.
    m_faults.push_back({{}, fault, times, {}, {}, m_messageCount + requests});
}

void SimulatedDevice::behave()
{
    const std::lock_guard lock(m_mutex);
    m_faults.clear();
    m_interference = {};
}

// The action runs on the device's thread with the mutex held. It must use the memory it is given,
// as a call to this device would lock the mutex twice.
void SimulatedDevice::interfere(Interference action)
{
    const std::lock_guard lock(m_mutex);
    m_interference = std::move(action);
}

std::vector<BoxComMessage> SimulatedDevice::takeRequests()
{
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_requests, {});
}

void SimulatedDevice::run(const std::stop_token &stop)
{
    while (!stop.stop_requested()) {
        std::unique_lock lock(m_mutex);
        // The copy keeps the terminal open during the wait, even if unplug() takes it away
        // meanwhile.
        const std::shared_ptr<PseudoTerminal> line = m_line;
        const auto longestWait = m_lateFrames.empty() ? 20ms : 1ms;
        lock.unlock();
        const bool isReadable = line && line->waitReadable(longestWait);
        if (!line)
            std::this_thread::sleep_for(5ms);

        lock.lock();
        m_memory.advance();
        if (m_returnsAt && Clock::now() >= *m_returnsAt)
            connectLine();
        // The line may have gone or been replaced during the wait, and then isReadable tells of
        // the old one.
        if (!line || line != m_line)
            continue;
        if (isReadable) {
            m_received += line->read();
            takeFrames();
        }
        sendLateFrames();
    }
}

// To be called with the mutex held. Bytes and late replies of the previous line are dropped. In
// the bootloader the port has another name, such as fw_ZX-0000001 instead of ZX-0000001.
void SimulatedDevice::connectLine()
{
    m_returnsAt.reset();
    m_received.clear();
    m_lateFrames.clear();
    const bool isBootloader = m_memory.mode == BoxComMode::Bootloader;
    m_line = std::make_shared<PseudoTerminal>(m_folder + (isBootloader ? "/fw_" : "/") +
                                              m_memory.serial);
}

void SimulatedDevice::takeFrames()
{
    while (m_line) {
        // Taken from a copy, so that a useless frame costs one byte of what was received and not
        // all that it seemed to cover.
        QByteArray rest = m_received;
        const frame::Received received = frame::takeFirst(rest);
        if (received.state == frame::State::Incomplete)
            return;
        if (received.payload.isEmpty()) {
            // Zeros, or rubbish: the next frame may start at the next byte.
            m_received.remove(0, 1);
            continue;
        }
        m_received = rest;
        takeMessage(received.payload);
    }
}

void SimulatedDevice::takeMessage(const QByteArray &bytes)
{
    const std::optional<BoxComMessage> message = decodeMessage(bytes);
    if (message && message->opcode != Opcode::Error)
        m_requests.push_back(*message);
    m_fault.reset();
    // The first fault that fits wins, in the order of planning. Used-up ones stay in the list with
    // no times left. Bytes that do not decode meet no fault, but they are counted too.
    const auto planned = std::ranges::find_if(m_faults, [&](const PlannedFault &fault) {
        return message && fault.times > 0 && fault.first <= m_messageCount &&
               (fault.opcode ? fault.opcode == message->opcode
                             : message->opcode != Opcode::SequenceSync) &&
               (fault.fields.isEmpty() || fault.fields == message->fields);
    });
    ++m_messageCount;
    if (planned != m_faults.end()) {
        --planned->times;
        m_fault = *planned;
    }
    if (hasFault(Fault::Unplugged))
        m_line.reset();
    else if (const QByteArray reply = m_responder.respond(bytes); !reply.isEmpty())
        send(reply);

    if (!m_memory.restart)
        return;
    // Only after the reply, because send() keeps silent as long as the restart is pending.
    m_memory.restartNow();
    m_line.reset();
    m_returnsAt = Clock::now() + restartTime;
}

std::optional<BoxComMessage> SimulatedDevice::answer(const BoxComMessage &request)
{
    // Comes before the refusal, so the action also sees requests that are then refused.
    if (m_interference)
        m_interference(m_memory, request);
    return hasFault(Fault::Refused) ? std::nullopt : m_memory.answer(request);
}

void SimulatedDevice::send(const QByteArray &message)
{
    QByteArray bytes = frame::wrap(message);
    if (hasFault(Fault::Damaged))
        bytes[3] = static_cast<char>(bytes[3] ^ 1);
    if (hasFault(Fault::CutShort))
        bytes.chop(1);
    const bool isSilent = hasFault(Fault::Silent) || m_memory.restart;
    if (hasFault(Fault::Late))
        m_lateFrames.push_back({Clock::now() + m_fault->delay, bytes});
    else if (!isSilent)
        m_line->write(bytes);
}

void SimulatedDevice::sendLateFrames()
{
    std::erase_if(m_lateFrames, [this](const Frame &frame) {
        if (frame.due > Clock::now())
            return false;
        m_line->write(frame.bytes);
        return true;
    });
}
