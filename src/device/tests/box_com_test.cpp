/*
 * Checks both ends of the link in hexadecimal digits: BoxCom against a scripted transport, and
 * BoxComResponder against a small device that answers three opcodes. A message starts with an
 * opcode and a number, then come its arguments; a reply has the top bit of the opcode set. The
 * rows pin down the bytes of each request, the count of the numbers, the length limits, and what
 * either end does with messages that are late, damaged or out of step.
 */
#include "device/box_com.h"
#include "testing/simulator/box_com_responder.h"

#include <QtTest>

Q_DECLARE_METATYPE(BoxComMessage)

namespace {

using Lines = QByteArrayList; // messages in hexadecimal digits

// The other end of the link: what it says is known beforehand, what it hears is written down.
struct Script final : BoxCom::ITransport {
    explicit Script(const Lines &lines = {}) : received(lines) {}

    bool send(const QByteArray &message) override
    {
        sent << message.toHex();
        return true;
    }
    // The waiting time is ignored: once the script is used up, an empty message stands for
    // silence.
    QByteArray receive(int) override
    {
        return received.isEmpty() ? QByteArray() : QByteArray::fromHex(received.takeFirst());
    }

    Lines received, sent;
};

// All bytes differ, so a field that is swapped or misplaced shows up in the expected row.
constexpr pipe_t pipeRecord{
    {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}
};
constexpr ParamMapping mapping{
    0x12, 3, 4, 5, 6, 7, {8, 9}
};

} // namespace

class BoxComTest : public QObject
{
    Q_OBJECT

private slots:
    void writesRequests_data();
    void writesRequests();
    void numbersRequests();
    void awaitsReply_data();
    void awaitsReply();
    void endsWhileMessagesCome();
    void answersRequests_data();
    void answersRequests();
};

void BoxComTest::writesRequests_data()
{
    QTest::addColumn<BoxComMessage>("message");
    QTest::addColumn<QByteArray>("bytes");

    // The spaces only set the fields apart for the reader. Digits must be small letters, as
    // toHex() writes them.
    const auto row = [](const char *bytes, const BoxComMessage &message) {
        QTest::newRow(bytes) << message << QByteArray(bytes).replace(' ', "");
    };
    using namespace request;
    const auto value = BoxComValue::ProbeStream; // 49
    row("01 01", sequenceSync());
    row("03 01 0031", readValue(value));
    row("04 01 0031 12345678", writeValue(value, 0x12345678));
    row("05 01 07", readPipe(7));
    // Numbers go out with the highest byte first, so bytes 1 to 4 of the record appear as
    // 04030201. Bytes 11 and 12 lead the record.
    row("06 01 07 0b0c 04030201 08070605 0a09", writePipe(7, pipeRecord));
    row("07 01 10", readPortHead(16));
    row("08 01 10 07", writePortHead(16, 7));
    row("09 01 07 02", writeGeneratorOrder(7, 2));
    row("0a 01 00", clearPipes());
    row("0a 01 01", clearMappings());
    row("0b 01 0031", readBytes(value));
    row("0c 01 0031 02 abcd", writeBytes(value, "\xAB\xCD"));
    row("0d 01 0000 00000003", storePreset(3));
    row("0d 01 0001 00000003", loadPreset(3));
    row("0d 01 0003 00000000", storeSettings());
    row("0e 01 00012345", firmwareBegin(0x12345));
    row("0f 01", firmwareErase());
    row("10 01 0123", writePage(0x123));
    row("11 01 0123", writeFirmwarePage(0x123));
    row("12 01 02", restart(2));
    row("13 01 0123", readMapping(0x123));
    row("14 01 0123 0908 07 06 05 04 03 12", writeMapping(0x123, mapping));
    row("15 01 7f", readMappingHead(127));
    row("16 01 7f 0123", writeMappingHead(127, 0x123));
    // Negative numbers go out in two's complement, here -1 in one byte and -2 in eight.
    row("17 01 07 44 12345678", writePipeParam(7, 68, 0x12345678));
    row("18 01 ff 0000000000000001 fffffffffffffffe", writeTuning(-1, 1, -2));
    row("19 01 07 3f", readTuning(7, 63));
    row("1a 01 0031 0123", readBlock(value, 0x123));
    row("1b 01 0031 0123 02 abcd", writeBlock(value, 0x123, "\xAB\xCD"));
    // The length takes two bytes here, but one in writeBytes above.
    row("1c 01 0031 0002 abcd", writeBytesLong(value, "\xAB\xCD"));
    // With a second argument, readValue makes another opcode, 1d in place of 03.
    row("1d 01 0031 12345678", readValue(value, 0x12345678));
}

void BoxComTest::writesRequests()
{
    QFETCH(const BoxComMessage, message);
    Script device;
    QCOMPARE(BoxCom(device).send(message), 1);
    QTEST(device.sent.value(0), "bytes");
    // The way back: the bytes that were sent must decode to the message that went in.
    QCOMPARE(decodeMessage(QByteArray::fromHex(device.sent.value(0))), std::optional(message));
}

void BoxComTest::numbersRequests()
{
    Script device;
    BoxCom link(device);
    const auto id = BoxComValue::FlashChunk;
    const auto block = [id](int size) { return request::writeBlock(id, 0, QByteArray(size, 1)); };
    for (int number = 1; number <= 253; ++number)
        QCOMPARE(link.send(request::sequenceSync()), number);
    // What is too long for the device does not go out and takes no number.
    QCOMPARE(link.send(block(213)), 0);
    // Seven bytes stand before the data of a block, so 212 make 219 in all. sysExSize() gives 255
    // for 219 bytes and 256 for one more.
    QCOMPARE(link.send(block(212)), 254);
    QCOMPARE(link.send(request::writeBytesLong(id, QByteArray(895, 1))), 0);
    // The long form has a limit of its own: 6 + 894 = 900 bytes.
    QCOMPARE(link.send(request::writeBytesLong(id, QByteArray(894, 1))), 255);
    QCOMPARE(link.send(request::writeBytes(id, QByteArray(215, 1))), 0);
    // 5 + 214 is 219 again. After 255 the count goes on with 1, since 0 stands for no number.
    QCOMPARE(link.send(request::writeBytes(id, QByteArray(214, 1))), 1);
}

// The editor has asked for the firmware version, with number 1.
void BoxComTest::awaitsReply_data()
{
    QTest::addColumn<Lines>("received");
    QTest::addColumn<QString>("result"); // opcode and value
    QTest::addColumn<Lines>("sent");     // the next request is the last one

    // Opcode 3 as a reply, number 1, the value's id 0001, then the version 00010910.
    const QByteArray answer = "8301000100010910";
    QTest::newRow("answer") << Lines{answer} << "3 10910" << Lines{"0102"};
    QTest::newRow("late answer to an older request")
        << Lines{"83ff000100000000", answer} << "3 10910" << Lines{"80010100", "0102"};
    // Opcode 0 is a refusal with its code in the third byte. It is the result of the wait,
    // although an answer follows.
    QTest::newRow("refused") << Lines{"80010300", answer} << "0 3" << Lines{"0102"};
    QTest::newRow("refused in three bytes") << Lines{"800103", answer} << "0 3" << Lines{"0102"};
    // Number 7 is not the awaited 1, so this refusal is passed over and the answer behind it
    // counts.
    QTest::newRow("another one refused") << Lines{"80070300", answer} << "3 10910" << Lines{"0102"};
    // A reply to sequenceSync sets the count, whatever number it bears itself: after 2a the next
    // request is 2b. The wait still ends without a result.
    QTest::newRow("late sequence number") << Lines{"81072a"} << "" << Lines{"012b"};
    // Three bytes are left for a value that needs four, so the message is dropped.
    QTest::newRow("cut short") << Lines{"83010001000109"} << "" << Lines{"0102"};
    QTest::newRow("fewer bytes than counted")
        << Lines{"8b0100310a0102030405060708"} << "" << Lines{"0102"};
    QTest::newRow("unknown opcode") << Lines{"ff01"} << "" << Lines{"0102"};
    // The first message has number 0 and the second ends before its number; neither can belong to
    // a request.
    QTest::newRow("no number") << Lines{"8300000100010910", "83"} << "" << Lines{"0102"};
    // Without the top bit, opcode 3 is a request and never a reply.
    QTest::newRow("request from the device") << Lines{"0302 0001"} << "" << Lines{"0102"};
}

void BoxComTest::awaitsReply()
{
    QFETCH(const Lines, received);
    Script device(received);
    BoxCom link(device);
    const auto reply = link.await(link.send(request::readValue(BoxComValue::FirmwareVersion)), 0);
    QString result;
    if (reply) {
        const quint32 value = reply->isError() ? reply->errorCode()
                                               : std::get<1>(reply->read<BoxComValue, quint32>());
        result = QString("%1 %2").arg(int(reply->opcode)).arg(value, 0, 16);
    }
    QTEST(result, "result");
    link.send(request::sequenceSync());
    // Leaves out the request itself. What remains is whatever await sent on its own, such as
    // 80010100 after a late answer, and then the next request, whose number shows where the count
    // stands.
    QTEST(device.sent.mid(1), "sent");
}

void BoxComTest::endsWhileMessagesCome()
{
    struct Flood final : BoxCom::ITransport {
        bool send(const QByteArray &) override { return true; }
        // An unknown opcode without end: receive never reports silence, so await must watch the
        // time itself to return.
        QByteArray receive(int) override { return "\xFF\x01"; }
    } device;
    QVERIFY(!BoxCom(device).await(1, 0));
}

void BoxComTest::answersRequests_data()
{
    QTest::addColumn<Lines>("requests");
    QTest::addColumn<Lines>("replies");

    QTest::newRow("known") << Lines{"0301 0001", "0402 0001 00000000"}
                           << Lines{"8301000112345678", "8202"};
    // The device gives no answer to this opcode, so the responder refuses, with the opcode 0a in
    // the third byte.
    QTest::newRow("refused") << Lines{"0a01 00"} << Lines{"80010a00"};
    // The id d6 is also the length, 214: with five bytes in front, the reply has 219, as many as a
    // short request may have.
    QTest::newRow("longest answer")
        << Lines{"0b01 00d6"} << Lines{"8b0100d6d6" + QByteArray(214, 'x').toHex()};
    QTest::newRow("answer too long") << Lines{"0b01 00d7"} << Lines{"80010b00"};
    // The number of a request that was lost, then both ends come back in step.
    QTest::newRow("wrong number") << Lines{"0302 0001", "0107", "0302 0001"}
                                  << Lines{"80010100", "810701", "8302000112345678"};
    // The id lacks a byte. Such a request gets no reply at all, not even a refusal.
    QTest::newRow("wrong length") << Lines{"0301 00"} << Lines{};
}

void BoxComTest::answersRequests()
{
    struct Device final : BoxComResponder::IDevice {
        std::optional<BoxComMessage> answer(const BoxComMessage &request) override
        {
            const auto [id] = request.read<BoxComValue>();
            switch (request.opcode) {
            case Opcode::ReadValue:
                return BoxComMessage::make(Opcode::ReadValue, id, 0x12345678);
            case Opcode::WriteValue:
                return BoxComMessage::make(Opcode::Ack);
            case Opcode::ReadBytes:
                return BoxComMessage::make(Opcode::ReadBytes, id)
                    .with(QByteArray(static_cast<int>(id), 'x'));
            default:
                return {};
            }
        }
    } device;
    QFETCH(const Lines, requests);
    // One responder hears the whole row because it keeps the count: it answers 0107 with 01, the
    // last number that it counted, and then accepts 02.
    BoxComResponder responder(device);
    Lines replies;
    for (const QByteArray &request : requests)
        replies << responder.respond(QByteArray::fromHex(request)).toHex();
    // A request without a reply leaves an empty entry, which the rows do not list.
    replies.removeAll("");
    QTEST(replies, "replies");
}

QTEST_GUILESS_MAIN(BoxComTest)
#include "box_com_test.moc"
