/*
 * Checks two parsers against tables: one for serial numbers in loose spelling, one for the headers
 * of firmware files. A refused serial number comes back with empty text and zeros, whereas a
 * firmware refusal is a message and an empty one means that the file is accepted.
 */
#include "device/firmware_file.h"
#include "device/serial_number.h"

#include <QtTest>

class SerialNumberTest : public QObject
{
    Q_OBJECT

private slots:
    void parses_data();
    void parses();
    void refusesFirmware_data();
    void refusesFirmware();
};

void SerialNumberTest::parses_data()
{
    QTest::addColumn<QByteArray>("text");
    QTest::addColumn<QByteArray>("canonical");
    QTest::addColumn<int>("productCode");
    QTest::addColumn<int>("variant");
    QTest::addColumn<quint32>("number");

    const auto row = [](const char *text, const char *canonical, int code = 0, int variant = 0,
                        quint32 number = 0) {
        QTest::newRow(text) << QByteArray(text) << QByteArray(canonical) << code << variant
                            << number;
    };
    // Seven digits of base 32 make 35 bits: the upper 3 are the variant, the lower 32 the number.
    // So 4000000 is 4 << 30, which gives variant 1 and number 0. O is read as 0 and L as 1.
    row("zx-0000001", "ZX-0000001", 1, 0, 1);
    row("ZX-OOOOOOL", "ZX-0000001", 1, 0, 1);
    row("ZX-ZZZZZZZ", "ZX-ZZZZZZZ", 1, 7, 0xFFFFFFFF);
    row("ZX-4000000", "ZX-4000000", 1, 1, 0);
    row("KVT-1234567", "KVT-1234567", 3, 0, 0x443214C7);
    row("KV-1234567", "KV-1234567", 2, 0, 0x443214C7);
    // An eighth digit passes if it is a leading 0, which the canonical text drops. Nine digits are
    // refused even when they begin with zeros.
    row("ZX-01234567", "ZX-1234567", 1, 0, 0x443214C7);
    row("ZX-11234567", "");
    row("ZX-U000001", "");
    row("ZX-00000", "");
    row("ZX-000000001", "");
    row("AB-0000001", "");
    row("", "");
}

void SerialNumberTest::parses()
{
    QFETCH(const QByteArray, text);
    const serial_number_t serial = serial_number_t::parse(text);
    QTEST(serial.text, "canonical");
    QTEST(serial.productCode, "productCode");
    QTEST(serial.variant, "variant");
    QTEST(serial.number, "number");
    // Validity hangs on the number alone: ZX-4000000 has a canonical text, yet its number is 0 and
    // it is not valid.
    QCOMPARE(serial.isValid(), serial.number != 0);
}

void SerialNumberTest::refusesFirmware_data()
{
    QTest::addColumn<QByteArray>("header");
    QTest::addColumn<QString>("refusal");

    // fromHex skips the spaces, which just set the words apart.
    const auto hex = &QByteArray::fromHex;
    const QString invalid = "Invalid or unsupported firmware file.";
    QTest::newRow("first version") << hex("56465700 01000000 01000000 07000000") << QString();
    QTest::newRow("oldest editor")
        << hex("56465700 02000000 01000000 00000000 00110100") << QString();
    QTest::newRow("newer editor") << hex("56465700 02000000 01000000 00000000 01116300")
                                  << "This firmware requires Zentrix Editor 99.17.1 or newer.";
    QTest::newRow("other device") << hex("56465700 01000000 02000000 00000000")
                                  << "This firmware is for a different device.";
    QTest::newRow("unknown device") << hex("56465700 01000000 07000000 00000000") << invalid;
    QTest::newRow("unknown version") << hex("56465700 03000000 01000000 00000000") << invalid;
    QTest::newRow("other file") << hex("56465701 01000000 01000000 00000000") << invalid;
    QTest::newRow("no image") << hex("56465700 01000000 01000000 08000000") << invalid;
    QTest::newRow("negative length") << hex("56465700 01000000 01000000 ffffffff") << invalid;
}

void SerialNumberTest::refusesFirmware()
{
    QFETCH(QByteArray, header);
    QTEST(firmwareRefusal(header + QByteArray(8, 'x')), "refusal");
    // Cut to 12 bytes, a header lacks its fourth word, so even those of the accepted rows must be
    // refused.
    QVERIFY(!firmwareRefusal(header.left(12)).isEmpty());
}

QTEST_GUILESS_MAIN(SerialNumberTest)
#include "serial_number_test.moc"
