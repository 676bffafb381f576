/*
 * Checks how ZentrixFinder turns ports into a list of devices. Some tests scan simulated devices
 * through SerialAPI, the others use OneWayPorts, which answers in memory and lets a test drop or
 * mix up replies. A scan opens ports, asks, pairs an input with an output and closes them again;
 * the tests then compare labels, handles and the calls that reached the listener.
 */
#include "device/serial_api.h"
#include "device/zentrix_finder.h"
#include "testing/simulator/simulated_device.h"

#include <QtTest>

using V = BoxComValue;

namespace {

QStringList labels(const std::vector<ZentrixFinder::Zentrix> &devices)
{
    QStringList labels;
    for (const ZentrixFinder::Zentrix &device : devices)
        labels << device.label;
    return labels;
}

// Keeps one string for each call: "+a,b-c" means that a and b came and c went, and "+-" is a call
// without any change.
struct Listener final : ZentrixFinder::IListener {
    void devicesChanged(const std::vector<ZentrixFinder::Zentrix> &added,
                        const std::vector<ZentrixFinder::Zentrix> &removed) override
    {
        changes << '+' + labels(added).join(',') + '-' + labels(removed).join(',');
    }

    QStringList changes;
};

// A busy machine may keep a device from answering in time. People see it a second later.
void scanFor(std::size_t count, ZentrixFinder &finder)
{
    const QDeadlineTimer patience(20'000);
    // Does not scan at all when the count fits already, so the list must differ from the wanted
    // count for a change to be noticed. After 20 seconds it gives up without a word, and the
    // caller's next comparison fails.
    while (finder.devices().size() != count && !patience.hasExpired())
        finder.refresh(true);
}

// Five MIDI ports that carry one direction each. A device sends to port 2 and listens to port 5.
class OneWayPorts final : public ICommAPI, BoxComResponder::IDevice
{
public:
    IListener *listener() const override { return nullptr; }
    void setListener(IListener *) override {}
    void refresh() override {}
    std::vector<CommHandle> handles() override
    {
        return {
            {this, 1},
            {this, 2},
            {this, 3},
            {this, 4},
            {this, 5}
        };
    }
    bool open(quint64 port) override { return opened.insert(port), true; }
    void close(quint64 port) override { opened.remove(port); }
    // Ports 1 and 2 can be read, ports 3 to 5 can be written.
    int capabilities(quint64 port) const override { return port <= 2 ? Input : Output; }
    bool isOpen(quint64 port) const override { return opened.contains(port); }
    bool isAvailable(quint64) const override { return true; }
    // The finder has to pass over port 3 because of this name. pairsOneWayPorts checks that
    // nothing was written to it.
    QByteArray portName(quint64 port) const override { return port == 3 ? "LoopBe Internal" : ""; }
    QByteArray lastError(quint64) const override { return {}; }
    bool writeFrame(quint64 port, const QByteArray &payload) override
    {
        written.insert(port);
        // Port 5 alone reaches the device; what goes to port 4 is noted and lost. With
        // missedRequests at 3, the first three requests find 3, 2 and 1 and are dropped, and the
        // fourth finds 0 and is answered.
        if (port == 5 && missedRequests-- <= 0)
            m_answers << m_responder.respond(payload);
        return true;
    }
    frame::Received readFrame(quint64 port) override
    {
        // Replies wait in the order of their requests and come out at port 2 alone, so reading
        // port 1 yields nothing even while a reply is there.
        if (port != 2 || m_answers.isEmpty())
            return {};
        return {frame::State::Complete, m_answers.takeFirst()};
    }
    bool waitReadable(quint64, int milliseconds) override
    {
        // Sleeps for the whole time and then says yes, whether or not a reply waits. The reader
        // must cope with an empty result.
        QTest::qSleep(milliseconds);
        return true;
    }
    bool resync(quint64) override { return true; }

    QSet<quint64> opened, written;
    bool mixesUpValues = false;
    int missedRequests = 0;

private:
    // The responder gets its answers here. When values are mixed up, a question for Mode is
    // answered as one for Model: a well-formed reply about the wrong value.
    std::optional<BoxComMessage> answer(const BoxComMessage &request) override
    {
        const bool isMixedUp = mixesUpValues && request == request::readValue(V::Mode);
        return m_device.answer(isMixedUp ? request::readValue(V::Model) : request);
    }

    QByteArrayList m_answers;
    SimulatedMemory m_device;
    BoxComResponder m_responder{*this};
};

} // namespace

class FinderTest : public QObject
{
    Q_OBJECT

private slots:
    void listsDevices();
    void leavesOpenLinkAlone();
    void ignoresLateAnswers();
    void pairsOneWayPorts();
    void asksSilentPortAgain();
    void refusesAnswersAboutOtherValues();
};

void FinderTest::listsDevices()
{
    // The third serial number begins with other letters, and that device must stay out of the list
    // although it answers.
    SimulatedDevice named("ZX-0000002"), old("ZX-0000001"), other("KV-0000001");
    named.with([](auto &memory) { memory.bytes[V::DeviceName] = "Stage left"; });
    old.with([](auto &memory) {
        memory.firmware = {1, 12, 0};
        memory.values[V::Model] = 2;
    });
    SerialAPI ports;
    ZentrixFinder finder(ports);
    scanFor(2, finder);
    QStringList found = labels(finder.devices());
    // The order in which the ports are scanned is not part of the check.
    found.sort();
    const QString mini = "Zentrix Mini v1.12.0 ZX-0000001";
    QCOMPARE(found, QStringList({"Stage left v1.16.9 ZX-0000002", mini}));

    named.unplug();
    // Brings the list down to one device before the listener is set, so the loss of the named
    // device is not among its changes.
    scanFor(1, finder);
    Listener listener;
    finder.setListener(&listener);
    const CommHandle port = finder.findByLabel(mini)->input;
    old.unplug();
    finder.refresh(true);
    QCOMPARE(listener.changes.last(), "+-" + mini);
    QVERIFY(!ports.isAvailable(port.port));
    // Nothing has changed since the last scan, yet the listener is called, with two empty lists.
    finder.refresh(true);
    QCOMPARE(listener.changes.last(), "+-");

    old.plug();
    scanFor(1, finder);
    QCOMPARE(listener.changes.last(), "+" + mini + '-');
    // The serial number is found in small letters too, and the device is back on the handle it had
    // before.
    QCOMPARE(finder.findBySerial(serial_number_t::parse("zx-0000001"))->input, port);
}

void FinderTest::leavesOpenLinkAlone()
{
    SimulatedDevice device;
    SerialAPI ports;
    ports.refresh();
    const CommHandle port = ports.handles().front();
    ZentrixFinder finder(ports);
    // The handles name the link in use. The scan must not open that port, write to it or list its
    // device.
    finder.refresh(true, port, port);
    QVERIFY(finder.devices().empty());
    QVERIFY(!ports.isOpen(port.port));
    QVERIFY(device.takeRequests().empty());
}

void FinderTest::ignoresLateAnswers()
{
    using namespace std::chrono_literals;
    SimulatedDevice device;
    // The first scan gives up on both replies, which arrive 300 ms late.
    device.fail(Opcode::SequenceSync, SimulatedDevice::Fault::Late, 2, 300ms);
    SerialAPI ports;
    ZentrixFinder finder(ports);
    finder.refresh(true);
    QVERIFY(finder.devices().empty());
    QVERIFY(!ports.isOpen(ports.handles().front().port));
    // By now the late replies have come in. The next scan must not take them for answers to its
    // own questions.
    QTest::qSleep(350);
    scanFor(1, finder);
    QCOMPARE(labels(finder.devices()), {"Zentrix v1.16.9 ZX-0000001"});
}

void FinderTest::pairsOneWayPorts()
{
    OneWayPorts ports;
    ZentrixFinder finder(ports);
    finder.refresh(true);
    QCOMPARE(labels(finder.devices()), {"Zentrix v1.16.9 ZX-0000001"});
    QCOMPARE(finder.devices().front().input.port, 2);
    QCOMPARE(finder.devices().front().output.port, 5);
    // Both outputs are tried, and port 4 stays silent. The inputs and port 3 get no request.
    QCOMPARE(ports.written, (QSet<quint64>{4, 5}));
    QVERIFY(ports.opened.isEmpty());
}

// A device may need a moment after its port has opened.
void FinderTest::asksSilentPortAgain()
{
    OneWayPorts ports;
    ports.missedRequests = 3; // two of them while port 1 is tried as its other end
    ZentrixFinder finder(ports);
    finder.refresh(true);
    QCOMPARE(finder.devices().size(), 1u);
}

void FinderTest::refusesAnswersAboutOtherValues()
{
    OneWayPorts ports;
    ports.mixesUpValues = true;
    ZentrixFinder finder(ports);
    finder.refresh(true);
    QVERIFY(finder.devices().empty());
}

QTEST_GUILESS_MAIN(FinderTest)
#include "finder_test.moc"
