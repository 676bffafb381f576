/*
 * Takes ZentrixSync through erasing and flashing a simulated bootloader, with good files, bad
 * files and faults at chosen requests. Bootloader connects as a flasher in its constructor and
 * records progress from then on. After that a test sets up a fault with device.fail, runs
 * eraseFirmware or flashFirmware, and checks the flash memory, the progress, the status and the
 * stage with its error code. A finished flash leaves the sync disconnected, so a second one needs
 * a new connect first.
 */
#include "testing/firmware_image.h"
#include "testing/linked_device.h"

#include <QtTest>

#include <numeric>

using Fault = SimulatedDevice::Fault;
using Status = ZentrixSync::Status;
using V = BoxComValue;
Q_DECLARE_METATYPE(Fault)
Q_DECLARE_METATYPE(Opcode)

namespace {

// The image of 1000 bytes takes four pages of 256 bytes and leaves 24 bytes of the last one to be
// filled up.
const QByteArray usualFile = firmwareFile("lead", imageOf(1000));

// The device runs its bootloader. All progress is kept.
struct Bootloader : LinkedDevice {
    // The signals are connected before the link is made, so progress from any later call is
    // recorded. The lambdas hold this pointer, so the object has to stay where it was made.
    // Without a link the tests would mean nothing, and qFatal ends the program.
    Bootloader()
    {
        device.with([](SimulatedMemory &memory) { memory.mode = BoxComMode::Bootloader; });
        QObject::connect(&sync, &ZentrixSync::progressChanged, &sync,
                         [this](int value) { progress.push_back(value); });
        QObject::connect(&sync, &ZentrixSync::maximumChanged, &sync,
                         [this](int value) { maximum = value; });
        if (!connect(ZentrixSync::ConnectPurpose::Flasher))
            qFatal("The bootloader does not answer.");
        device.takeRequests();
    }

    // Takes the whole record, not just the requests it counts. A second call sees what was sent
    // since the first, whatever the opcode.
    int countRequests(Opcode opcode)
    {
        const std::vector<BoxComMessage> requests = device.takeRequests();
        return static_cast<int>(std::ranges::count(requests, opcode, &BoxComMessage::opcode));
    }
    // Joins the pages in the order in which the device keeps them, with their filling, so tests
    // compare it to a padded image.
    QByteArray flashedImage()
    {
        return device.with([](const SimulatedMemory &memory) {
            QByteArray image;
            for (const QByteArray &page : memory.flashPages)
                image += page;
            return image;
        });
    }

    std::vector<int> progress;
    int maximum = 0;
};

} // namespace

class FirmwareFlashTest : public QObject
{
    Q_OBJECT

private slots:
    void bringsNewFirmware();
    void writesWhatTheBootloaderTakes_data();
    void writesWhatTheBootloaderTakes();
    void refusesBeforeAnyRequest_data();
    void refusesBeforeAnyRequest();
    void waitsForErase();
    void endsEraseThatIsRefused();
    void reconnectsForFailedPage_data();
    void reconnectsForFailedPage();
    void givesUpOnPage();
    void tellsErrorOfTheNextFlash();
    void asksOnceWhileTheWindowIsBusy();
    void endsWithLostDevice_data();
    void endsWithLostDevice();
    void stopsWhenCancelled();
};

void FirmwareFlashTest::bringsNewFirmware()
{
    LinkedDevice zentrix;
    // The version that the device reports once it has been flashed. The last connect has to show
    // it.
    zentrix.device.with([](auto &memory) { memory.flashedFirmware = {1, 17, 0}; });
    QVERIFY(zentrix.connect());
    QVERIFY(!zentrix.sync.eraseFirmware()); // not while the old one runs
    QVERIFY(!zentrix.sync.flashFirmware(usualFile));
    QVERIFY(zentrix.sync.restartDevice(ZentrixSync::RestartInto::Bootloader));

    // The device needs time to restart, so the connect is tried again until it succeeds or the
    // macro's time is up.
    QTRY_VERIFY(zentrix.connect(ZentrixSync::ConnectPurpose::Flasher));
    QVERIFY(zentrix.sync.eraseFirmware());
    QCOMPARE(zentrix.sync.status(), Status::FirmwareUpgrade);
    QVERIFY(zentrix.sync.flashFirmware(usualFile));
    QCOMPARE(zentrix.sync.status(), Status::Disconnected);

    QTRY_VERIFY(zentrix.connect());
    QCOMPARE(zentrix.result.firmware, (version_info_t{1, 17, 0}));
    // Both disconnects on the way were expected and must not be told as errors.
    QVERIFY(zentrix.errors.empty());
}

void FirmwareFlashTest::writesWhatTheBootloaderTakes_data()
{
    QTest::addColumn<quint32>("bootloader");
    QTest::addColumn<quint32>("chunkSize");
    QTest::addColumn<QByteArray>("lead");
    QTest::addColumn<int>("imageSize");
    QTest::addColumn<int>("pages");

    const QByteArray lead(150, 'L');
    // The image sizes cover a last page that is partly filled, pages that are filled exactly, and
    // a single byte that still takes a whole page.
    QTest::newRow("usual") << 0x00010001u << 64u << lead << 1000 << 4;
    QTest::newRow("full pages, no lead") << 0x00010001u << 256u << QByteArray() << 1024 << 4;
    QTest::newRow("first bootloader") << 0x00010000u << 16u << lead << 1 << 1;
}

void FirmwareFlashTest::writesWhatTheBootloaderTakes()
{
    QFETCH(const quint32, bootloader);
    QFETCH(const quint32, chunkSize);
    QFETCH(const QByteArray, lead);
    QFETCH(const int, imageSize);
    QFETCH(const int, pages);
    Bootloader zentrix;
    zentrix.device.with([&](SimulatedMemory &memory) {
        memory.values[V::BootloaderVersion] = bootloader;
        memory.values[V::FlashChunkSize] = chunkSize;
    });
    // The constructor has connected already. A new connect is needed for the sync to read the
    // values that were changed just now.
    QVERIFY(zentrix.connect());
    QVERIFY(zentrix.sync.flashFirmware(firmwareFile(lead, imageOf(imageSize))));

    // What the image leaves free in its last page has to be written as 0xFF: 1000 bytes are
    // compared as 1024, and 1 byte as 256.
    QCOMPARE(zentrix.flashedImage(), imageOf(imageSize).leftJustified(pages * 256, '\xFF'));
    QCOMPARE(zentrix.device.with([](auto &memory) { return memory.flashLead; }), lead);
    // There is one step more than there are pages. Four pages give a maximum of 5 and the steps 1
    // to 5, each told once and in order.
    QCOMPARE(zentrix.maximum, pages + 1);
    std::vector<int> steps(pages + 1);
    std::iota(steps.begin(), steps.end(), 1);
    QCOMPARE(zentrix.progress, steps);
}

void FirmwareFlashTest::refusesBeforeAnyRequest_data()
{
    QTest::addColumn<QByteArray>("file");
    QTest::addColumn<int>("value");
    QTest::addColumn<quint32>("number");

    // Rows that spoil the file and not the device keep the default, which sets FlashChunkIndex to
    // 0.
    const auto row = [](const char *name, const QByteArray &file, V value = V::FlashChunkIndex,
                        quint32 number = 0) {
        QTest::newRow(name) << file << int(value) << number;
    };
    row("other device", firmwareFile("lead", imageOf(1000), 2));
    row("lead too long", firmwareFile(QByteArray(65536, 'L'), imageOf(1000)));
    row("no room", usualFile, V::FlashPageCount, 1);
    row("no pages", usualFile, V::FlashPageSize, 0);
    row("no chunks", usualFile, V::FlashChunkSize, 0);
    // 1024 is no multiple of 48: 21 chunks cover 1008 bytes, and the next would reach 1056.
    row("chunk over the end of a page", usualFile, V::FlashChunkSize, 48);
    // This chunk fills a page of 1024 bytes exactly, so its length alone is the reason to refuse
    // it.
    row("chunk longer than a request", usualFile, V::FlashChunkSize, 1024);
}

void FirmwareFlashTest::refusesBeforeAnyRequest()
{
    QFETCH(const QByteArray, file);
    QFETCH(const int, value);
    QFETCH(const quint32, number);
    Bootloader zentrix;
    zentrix.device.with([&](auto &memory) {
        // Has to come before the row's own value, since the row without pages sets the same entry
        // to 0. With pages of 256 bytes the chunk of 1024 would be refused for crossing a page.
        memory.values[V::FlashPageSize] = 1024;
        memory.values[static_cast<V>(value)] = number;
    });
    QVERIFY(zentrix.connect());
    zentrix.device.takeRequests();
    QVERIFY(!zentrix.sync.flashFirmware(file));
    QVERIFY(zentrix.device.takeRequests().empty());
    // Refusing a file or a layout costs nothing: the link to the bootloader stays up for another
    // try.
    QCOMPARE(zentrix.sync.status(), Status::FirmwareUpgrade);
}

void FirmwareFlashTest::waitsForErase()
{
    using namespace std::chrono_literals;
    Bootloader zentrix;
    zentrix.device.fail(Opcode::FirmwareErase, Fault::Late, 1, 1250ms);
    QVERIFY(zentrix.sync.eraseFirmware());
    // The bar moves while the sync waits for the answer. An erase that is refused at once shows no
    // progress at all, as the next test checks.
    QCOMPARE(zentrix.progress, (std::vector{1, 2}));
    QCOMPARE(zentrix.maximum, 20);
    // A slow erase must not be asked for again while it runs.
    QCOMPARE(zentrix.countRequests(Opcode::FirmwareErase), 1);
}

void FirmwareFlashTest::endsEraseThatIsRefused()
{
    Bootloader zentrix;
    zentrix.device.fail(Opcode::FirmwareErase, Fault::Refused);
    QVERIFY(!zentrix.sync.eraseFirmware());
    QVERIFY(zentrix.progress.empty());
    // Nothing but pings follows: the bootloader knows no preset.
    zentrix.device.takeRequests();
    QTest::qWait(1200);
    const std::vector<BoxComMessage> requests = zentrix.device.takeRequests();
    // Without this, the count below would also match for an empty record.
    QVERIFY(!requests.empty());
    QCOMPARE(std::ranges::count(requests, request::sequenceSync()), qint64(requests.size()));
    QCOMPARE(zentrix.sync.status(), Status::FirmwareUpgrade);
    QVERIFY(zentrix.errors.empty());
}

void FirmwareFlashTest::reconnectsForFailedPage_data()
{
    QTest::addColumn<Fault>("fault");
    QTest::addColumn<int>("times");
    QTest::addColumn<int>("reconnects");

    // A page gets three tries on one link. Three refusals use up the first link, and the page
    // passes after one reconnect. Twelve use up four links, and the fourth reconnect brings
    // success. A single lost reply is made good by asking again on the same link.
    QTest::newRow("refused") << Fault::Refused << 3 << 1;
    QTest::newRow("refused again and again") << Fault::Refused << 12 << 4;
    QTest::newRow("one reply lost") << Fault::Silent << 1 << 0;
}

void FirmwareFlashTest::reconnectsForFailedPage()
{
    QFETCH(const Fault, fault);
    QFETCH(const int, times);
    QFETCH(const int, reconnects);
    Bootloader zentrix;
    zentrix.device.fail(Opcode::WritePage, fault, times);
    // Four reconnects are announced as 0/4 to 3/4, and the 7 is the stage in which pages are
    // written. Qt Test fails the test when an expected message does not come, so this also checks
    // that there are enough reconnects.
    for (int i = 0; i < reconnects; ++i)
        QTest::ignoreMessage(QtWarningMsg,
                             qPrintable(QString("Trying to reconnect... 7 %1/4").arg(i)));
    QVERIFY(zentrix.sync.flashFirmware(usualFile));
    QCOMPARE(zentrix.flashedImage(), imageOf(1000).leftJustified(1024, '\xFF'));
    // Repeated pages and reconnects must not show as extra steps.
    QCOMPARE(zentrix.progress, (std::vector{1, 2, 3, 4, 5}));
    QVERIFY(zentrix.errors.empty());
}

void FirmwareFlashTest::givesUpOnPage()
{
    Bootloader zentrix;
    zentrix.device.fail(Opcode::WritePage, Fault::Refused, 100);
    QVERIFY(!zentrix.sync.flashFirmware(usualFile));
    // Three tries on the first link and on each of the four reconnects make 15 requests. The 100
    // refusals set up above outlast them.
    QCOMPARE(zentrix.countRequests(Opcode::WritePage), 5 * 3);
    QCOMPARE(zentrix.sync.status(), Status::Disconnected);
    QCOMPARE(zentrix.sync.flashStage(), 7);
    QCOMPARE(zentrix.sync.flashErrorCode(), int(Opcode::WritePage));
    QVERIFY(zentrix.errors.empty()); // the caller tells it
}

void FirmwareFlashTest::tellsErrorOfTheNextFlash()
{
    Bootloader zentrix;
    QVERIFY(zentrix.sync.flashFirmware(usualFile));
    QTRY_VERIFY(zentrix.connect());
    // The first flash has started the application, so the bootloader must be entered again.
    QVERIFY(zentrix.sync.restartDevice(ZentrixSync::RestartInto::Bootloader));
    QTRY_VERIFY(zentrix.connect());
    // Three refusals are enough to end the flash in this stage; a fourth try would have been
    // answered. The stage and the code must belong to this flash and not to the one that went
    // well.
    zentrix.device.fail(Opcode::FirmwareBegin, Fault::Refused, 3);
    QVERIFY(!zentrix.sync.flashFirmware(usualFile));
    QCOMPARE(zentrix.sync.flashStage(), 1);
    QCOMPARE(zentrix.sync.flashErrorCode(), int(Opcode::FirmwareBegin));
}

// The answer comes while an event takes longer than the wait for it.
void FirmwareFlashTest::asksOnceWhileTheWindowIsBusy()
{
    using namespace std::chrono_literals;
    Bootloader zentrix;
    zentrix.device.fail(Opcode::FirmwareBegin, Fault::Late, 1, 100ms);
    // Runs as soon as the flash handles events and blocks them for 1100 ms. The answer arrives
    // after 100 ms but can be read only afterwards. The sync has to look for it before it decides
    // to ask again.
    QTimer::singleShot(0, &zentrix.sync, [] { QThread::msleep(1100); });
    QVERIFY(zentrix.sync.flashFirmware(usualFile));
    QCOMPARE(zentrix.countRequests(Opcode::FirmwareBegin), 1);
}

void FirmwareFlashTest::endsWithLostDevice_data()
{
    QTest::addColumn<Opcode>("opcode");
    QTest::addColumn<int>("stage");

    const auto row = [](Opcode opcode, int stage) {
        QTest::addRow("stage %d", stage) << opcode << stage;
    };
    // Stage 0 stands for a flash that has not begun: the erase already fails.
    row(Opcode::FirmwareErase, 0);
    row(Opcode::FirmwareBegin, 1);
    row(Opcode::WriteBytesLong, 3);
    row(Opcode::WriteFirmwarePage, 4);
    row(Opcode::WritePage, 7);
}

// The cable is pulled at one kind of request after the other.
void FirmwareFlashTest::endsWithLostDevice()
{
    QFETCH(const Opcode, opcode);
    Bootloader zentrix;
    zentrix.device.fail(opcode, Fault::Unplugged);
    QElapsedTimer time;
    time.start();
    // A failed erase keeps the flash from being tried, so the stage stays at 0 for that row.
    QVERIFY(!(zentrix.sync.eraseFirmware() && zentrix.sync.flashFirmware(usualFile)));
    QVERIFY(time.elapsed() < 900); // it does not wait for an answer
    QTEST(zentrix.sync.flashStage(), "stage");
    QCOMPARE(zentrix.sync.status(), Status::Disconnected);

    zentrix.device.plug();
    QVERIFY(zentrix.connect());
    // The half-done flash must not leave anything behind, on either side, that spoils a full one.
    QVERIFY(zentrix.sync.flashFirmware(usualFile));
}

void FirmwareFlashTest::stopsWhenCancelled()
{
    Bootloader zentrix;
    // Cancels at the first step of progress. The recorder was connected earlier and slots run in
    // the order of connection, so that step is still noted.
    connect(&zentrix.sync, &ZentrixSync::progressChanged, &zentrix.sync, &ZentrixSync::cancel);
    zentrix.device.fail(Opcode::FirmwareErase, Fault::Silent);
    QVERIFY(!zentrix.sync.eraseFirmware());
    QCOMPARE(zentrix.progress, {1});
    // A cancelled erase keeps the link, while the cancelled flash below ends it.
    QCOMPARE(zentrix.sync.status(), Status::FirmwareUpgrade);

    QVERIFY(!zentrix.sync.flashFirmware(usualFile));
    // The second 1 shows that the flash did start: the cancel of the erase does not carry over to
    // the next call.
    QCOMPARE(zentrix.progress, (std::vector{1, 1}));
    QCOMPARE(zentrix.sync.status(), Status::Disconnected);
    QCOMPARE(zentrix.countRequests(Opcode::WritePage), 0);
    QVERIFY(zentrix.errors.empty());
}

QTEST_GUILESS_MAIN(FirmwareFlashTest)
#include "firmware_flash_test.moc"
