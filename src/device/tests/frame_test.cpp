/*
 * Checks the two forms in which a message travels: the frame for a serial line and the SysEx
 * message for MIDI. A frame is a length of two bytes, the payload and two check bytes; the SysEx
 * form carries the payload and the check bytes in groups of seven bits. Each form is compared with
 * fixed bytes and then sent there and back.
 */
#include "device/frame.h"
#include "device/sysex_form.h"

#include <QtTest>

using frame::State;
Q_DECLARE_METATYPE(State)

class FrameTest : public QObject
{
    Q_OBJECT

private slots:
    void takesFirstFrame_data();
    void takesFirstFrame();
    void wrapsWhatItTakes();
    void hasSysExForm();
};

void FrameTest::takesFirstFrame_data()
{
    QTest::addColumn<QByteArray>("line");
    QTest::addColumn<State>("state");
    QTest::addColumn<QByteArray>("payload");
    QTest::addColumn<QByteArray>("rest");

    // fromHex skips the spaces, which just set the parts of a frame apart.
    const auto hex = &QByteArray::fromHex;
    QTest::newRow("whole") << hex("0002 0102 f804") << State::Complete << hex("0102") << hex("");
    QTest::newRow("message") << hex("0004 03050001 da1c") << State::Complete << hex("03050001")
                             << hex("");
    // An unfinished frame stays in the line untouched, so that more bytes can be added and the
    // call repeated.
    QTest::newRow("half") << hex("0002 0102 f8") << State::Incomplete << hex("")
                          << hex("0002 0102 f8");
    QTest::newRow("two") << hex("0002 0102 f804 0002") << State::Complete << hex("0102")
                         << hex("0002");
    // The damaged frame is dropped, but the start of the next one is kept.
    QTest::newRow("flipped bit") << hex("0002 0103 f804 0002") << State::Damaged << hex("")
                                 << hex("0002");
    // 0x0400 announces 1024 bytes. With such a length nobody can say where the next frame begins,
    // so the whole line goes.
    QTest::newRow("longer than any frame")
        << hex("0400 0102 f804") << State::Damaged << hex("") << hex("");
}

void FrameTest::takesFirstFrame()
{
    // Not const, because takeFirst cuts what it has used off the line.
    QFETCH(QByteArray, line);
    const frame::Received received = frame::takeFirst(line);
    QTEST(received.state, "state");
    QTEST(received.payload, "payload");
    QTEST(line, "rest");
}

void FrameTest::wrapsWhatItTakes()
{
    QCOMPARE(frame::wrap(QByteArray::fromHex("0102")), QByteArray::fromHex("0002 0102 f804"));
    // Between 255 and 256 the length spills over into its upper byte.
    for (const int length : {1, 255, 256, frame::maxPayload}) {
        const QByteArray payload(length, '\xFE');
        QByteArray line = frame::wrap(payload);
        QCOMPARE(frame::takeFirst(line).payload, payload);
    }
}

void FrameTest::hasSysExForm()
{
    // 01 02 f8 04 in groups of seven bits
    QCOMPARE(encodeSysEx(QByteArray::fromHex("0102")), QByteArray::fromHex("f0 00405f0020 f7"));
    // With the two check bytes, 5 bytes make 56 bits, which fill 8 groups exactly. 6 bytes make 64
    // bits and need 10 groups, the last one partly filled. The empty message still carries its
    // check bytes.
    for (const int length : {0, 5, 6, 219}) {
        const QByteArray message(length, '\x93');
        QByteArray sysEx = encodeSysEx(message);
        QCOMPARE(sysEx.size(), sysExSize(length));
        QCOMPARE(decodeSysEx(sysEx), std::optional(message));
        // Flipping 0x40 keeps the byte below 0x80, so the message still looks like proper SysEx
        // and the check bytes have to give the change away.
        sysEx[sysEx.size() / 2] = sysEx[sysEx.size() / 2] ^ 0x40;
        QVERIFY(!decodeSysEx(sysEx));
    }
}

QTEST_GUILESS_MAIN(FrameTest)
#include "frame_test.moc"
