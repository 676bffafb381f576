#pragma once

#include "testing/simulator/simulated_memory.h"

#include <QString>

#include <chrono>
#include <mutex>
#include <thread>

class PseudoTerminal;

// A Zentrix without the hardware. It sits at a pseudo-terminal, which the serial port library takes
// for a USB port (simulated_ports.cpp), and answers on a thread of its own. All calls may come from
// any thread.
class SimulatedDevice final : private BoxComResponder::IDevice
{
public:
    // Plugged in. The folder holds the ports of all devices; without one, it is this program's own.
    explicit SimulatedDevice(const QByteArray &serial = "ZX-0000001", QString folder = {});
    ~SimulatedDevice();
    Q_DISABLE_COPY_MOVE(SimulatedDevice)

    void plug();
    void unplug();

    // Runs the function while the device stands still, and gives what it returns.
    template <typename Function> auto with(Function function)
    {
        const std::lock_guard lock(m_mutex);
        return function(m_memory);
    }

    // What goes wrong with the next requests of one kind.
    enum class Fault { Refused, Silent, Late, Damaged, CutShort, Unplugged };
    void fail(Opcode opcode, Fault fault, int times = 1, std::chrono::milliseconds delay = {});
    void fail(const BoxComMessage &request, Fault fault); // once, with exactly this request
    // With any but those that put the numbers of requests right.
    void failAfter(int requests, Fault fault, int times = 1);

    std::vector<BoxComMessage> takeRequests(); // since the last call

    // Called right before each request is answered
    using Interference = std::function<void(SimulatedMemory &, const BoxComMessage &request)>;
    void interfere(Interference action);
    void behave(); // from now on; ends all of the above

private:
    using Clock = std::chrono::steady_clock;

    struct PlannedFault {
        std::optional<Opcode> opcode; // nothing: almost any
        Fault fault;
        int times;
        std::chrono::milliseconds delay;
        QByteArray fields; // empty: whatever the request has
        int first = 0;     // the number of the first request that it may meet
    };
    struct Frame {
        Clock::time_point due;
        QByteArray bytes;
    };

    void run(const std::stop_token &stop);
    void takeFrames();
    void takeMessage(const QByteArray &message);
    void sendLateFrames();
    void connectLine();

    void send(const QByteArray &message);
    std::optional<BoxComMessage> answer(const BoxComMessage &request) override;
    bool hasFault(Fault fault) const { return m_fault && m_fault->fault == fault; }

    const QString m_folder;
    std::mutex m_mutex; // guards all that follows
    SimulatedMemory m_memory;
    BoxComResponder m_responder{*this};
    std::shared_ptr<PseudoTerminal> m_line;       // null while unplugged
    std::optional<Clock::time_point> m_returnsAt; // from a restart
    QByteArray m_received;
    std::vector<BoxComMessage> m_requests;
    int m_messageCount = 0;
    std::vector<PlannedFault> m_faults;
    Interference m_interference;
    std::optional<PlannedFault> m_fault; // with the request that is answered now
    std::vector<Frame> m_lateFrames;
    std::jthread m_thread;
};
