/*
 * Checks number helpers against known values: floats packed into 32 bits, a random number
 * generator, frequencies as bent notes, and channels chosen from a set. Each slot stands alone and
 * makes its own inputs. Within a slot the order of calls matters for the generator and the channel
 * cursor, as both move on with use.
 */
#include "engine/channel_set.h"
#include "engine/float_pack.h"
#include "engine/note_frequency.h"
#include "engine/xoshiro128_star_star_rng.h"

#include <QtTest>

#include <limits>

class NumbersTest : public QObject
{
    Q_OBJECT

private slots:
    void packsFloats();
    void drawsTheDevicesNumbers();
    void jumpsAhead();
    void tunesNotes();
    void takesChannelsInTurn();
};

void NumbersTest::packsFloats()
{
    using Limits = std::numeric_limits<float>;
    QCOMPARE(pack_float32(261.62558f), 0x4382D013u);
    QCOMPARE(pack_float32(-0.0f), 0u);
    QCOMPARE(pack_float32(-Limits::infinity()), 0xFF800000u);
    QCOMPARE(pack_float32(-Limits::denorm_min()), 0x80000001u);
    // The sign of a NaN is lost, as is that of zero above, while infinity and the smallest
    // denormal keep theirs.
    QCOMPARE(pack_float32(-Limits::quiet_NaN()), 0x7F8004D2u);

    QCOMPARE(unpack_float32(0x4382D013), 261.62558f);
    QCOMPARE(unpack_float32(0x7F800000), Limits::infinity());
    // Looks at the sign bit because -0.0 == 0.0 would hide the difference.
    QVERIFY(!std::signbit(unpack_float32(0x80000000)));
    QVERIFY(std::isnan(unpack_float32(0x7F8004D2)));
}

void NumbersTest::drawsTheDevicesNumbers()
{
    Xoshiro128StarStarRNG random;
    QCOMPARE(random.next(), 0u);

    random.setState({1, 2, 3, 4});
    // The first number by hand: the first state word, 1, times 5 is 5, rotated left by 7 it is
    // 640, and times 9 it is 5760.
    const std::uint32_t expected[] = {5760, 40320, 70819200, 3297914139};
    for (const std::uint32_t number : expected)
        QCOMPARE(random.next(), number);
}

void NumbersTest::jumpsAhead()
{
    Xoshiro128StarStarRNG random;
    random.setState({1, 2, 3, 4});
    random.jump();
    // Worked out without the polynomial: the matrix of one step, squared 64 times.
    const std::uint32_t expected[] = {3862267999, 2972957182, 3753665397};
    for (const std::uint32_t number : expected)
        QCOMPARE(random.next(), number);
}

void NumbersTest::tunesNotes()
{
    QVERIFY(note_bend_from_frequency(2, 440) == (TunedNote{69, 8192}));
    QVERIFY(note_bend_from_frequency(2, 466.1638f) == (TunedNote{70, 8192}));
    // 445 Hz lies 0.196 semitones above note 69. With a bend range of 2 that is 801 of 8192 steps,
    // and 8192 + 801 = 8993.
    QVERIFY(note_bend_from_frequency(2, 445) == (TunedNote{69, 8993}));
    QVERIFY(note_bend_from_frequency(2, 261.62558f) == (TunedNote{60, 8192}));
    QVERIFY(note_bend_from_frequency(0, 440) == TunedNote());

    QCOMPARE(frequency_from_note_bend(2, {60, 8192}), 261.62558f);
    QCOMPARE(frequency_from_note_bend(2, {69, 8993}), 445.0f);
    QCOMPARE(frequency_from_note_bend(12, {69, 0}), 220.0f);
}

void NumbersTest::takesChannelsInTurn()
{
    constexpr ChannelSet set = 1 << 2 | 1 << 9 | 1 << 15;
    std::uint8_t cursor = 3;
    // Bit n stands for channel n. Each call moves the cursor on, and the search wraps from 15 to
    // 2.
    for (const int channel : {9, 15, 2, 9})
        QCOMPARE(channel_set_next(set, cursor), channel);
    QCOMPARE(channel_set_next(0, cursor), -1);
    QCOMPARE(channel_set_next(1, cursor), 0);

    // The remainder picks the channel, lowest first: 300 % 3 = 0 gives 2 and 302 % 3 = 2 gives 15.
    QCOMPARE(channel_set_pick(set, 300), 2);
    QCOMPARE(channel_set_pick(set, 302), 15);
    QCOMPARE(channel_set_pick(0, 302), -1);
}

QTEST_GUILESS_MAIN(NumbersTest)
#include "numbers_test.moc"
