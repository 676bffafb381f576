#include "engine/float_pack.h"
#include "engine/random_source.h"

#include <QtTest>

#include <limits>

class NumbersTest : public QObject
{
    Q_OBJECT

private slots:
    void packsFloats();
    void drawsTheDevicesNumbers();
};

void NumbersTest::packsFloats()
{
    using Limits = std::numeric_limits<float>;
    QCOMPARE(pack_float32(261.62558f), 0x4382D013u);
    QCOMPARE(pack_float32(-0.0f), 0u);
    QCOMPARE(pack_float32(-Limits::infinity()), 0xFF800000u);
    QCOMPARE(pack_float32(-Limits::denorm_min()), 0x80000001u);
    QCOMPARE(pack_float32(-Limits::quiet_NaN()), 0x7F8004D2u);

    QCOMPARE(unpack_float32(0x4382D013), 261.62558f);
    QCOMPARE(unpack_float32(0x7F800000), Limits::infinity());
    QVERIFY(!std::signbit(unpack_float32(0x80000000)));
    QVERIFY(std::isnan(unpack_float32(0x7F8004D2)));
}

void NumbersTest::drawsTheDevicesNumbers()
{
    Xoshiro128StarStarRNG random;
    QCOMPARE(random.next(), 0u);

    random.setState({1, 2, 3, 4});
    const std::uint32_t expected[] = {5760, 40320, 70819200, 3297914139};
    for (const std::uint32_t number : expected)
        QCOMPARE(random.next(), number);
}

QTEST_GUILESS_MAIN(NumbersTest)
#include "numbers_test.moc"
