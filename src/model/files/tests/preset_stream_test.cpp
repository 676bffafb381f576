/*
 * Checks the binary form of a preset: what is written reads back the same, files of older formats
 * are upgraded, and unusable bytes are refused. Current files come from written(), while oldFile()
 * assembles older ones from hexadecimal parts in the order the reader expects: signature, format,
 * description, port names, comments, rows, mappings. Both go through read(), which gives nullopt
 * for a refused file. The damage test also feeds broken JSON to the importer and holds both
 * readers to the same pipeline check.
 */
#include "model/files/preset_stream.h"

#include "engine/midi_pipeline.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/files/tests/full_preset.h"
#include "model/pipes/port_names.h"

#include <QBuffer>
#include <QTest>

#include <random>

namespace {

QByteArray written(const PresetContent &preset)
{
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    writePreset(buffer, preset);
    return buffer.data();
}

std::optional<PresetContent> read(QByteArray bytes)
{
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    return readPreset(buffer);
}

// A file of an old format: the parts in hexadecimal. A pipe is its kind byte, then its parameter
// bytes as the format orders them.
QByteArray oldFile(int format, const QByteArray &rows, const QByteArray &mappings)
{
    QByteArray bytes = "VRZP";
    // The format number takes two bytes, high byte first: 259 is written as 01 03.
    bytes += static_cast<char>(format >> 8);
    bytes += static_cast<char>(format);
    bytes += QByteArray::fromHex("00000000"); // an empty description
    // A file has just the parts of its stated format, without markers between them, so one part
    // too many or too few would shift everything after it.
    if (format >= 264)
        bytes += QByteArray::fromHex("ffffffff").repeated(64); // port names
    // A length of 1 in four bytes, then that one byte. The case with too many comments chops these
    // five bytes off and appends its own.
    if (format >= 276)
        bytes += QByteArray::fromHex("0000000100"); // comments
    return bytes + QByteArray::fromHex(rows) + QByteArray::fromHex(mappings);
}

// One Input and one other pipe, in the 11 bytes that pipes have since format 260.
QByteArray rowWith(const QByteArray &pipe)
{
    return "00000001 00 0002 01 00000000 00000000 0000 " + pipe;
}

QString text(const pipe_t &pipe)
{
    // The record in memory has the kind in its last byte, while in the file the kind comes first.
    return QByteArray(reinterpret_cast<const char *>(pipe.bytes.data()), 11).toHex(' ');
}

} // namespace

class PresetStreamTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsWholePreset()
    {
        PresetContent preset = fullPreset();
        preset.comments[2] = QString::fromUtf8("a\0b", 3);
        const QByteArray bytes = written(preset);
        const std::optional<PresetContent> again = read(bytes);
        QVERIFY(again);
        QCOMPARE(written(*again), bytes);
        // The bytes would also match if writing left a part out both times, so these parts are
        // compared directly.
        QCOMPARE(again->comments, preset.comments);
        QCOMPARE(again->portNames, preset.portNames);
        QCOMPARE(again->store.countMappings(), preset.store.countMappings());
    }

    void cutsLongTexts()
    {
        PresetContent preset;
        preset.description = 'x' + QString("é").repeated(100'000);
        preset.portNames[DeviceNames].of(PortDir::Output, 15) = QString("€").repeated(100'000);
        const std::optional<PresetContent> again = read(written(preset));
        QVERIFY(again);
        // With é at two bytes and € at three, 1 + 511 * 2 = 1023 and 10 * 3 = 30 bytes remain; one
        // more character would pass the limits of 1024 and 32.
        QCOMPARE(again->description, 'x' + QString("é").repeated(511));
        QCOMPARE(again->portNames[DeviceNames].of(PortDir::Output, 15), QString("€").repeated(10));
    }

    void upgradesOldPipes_data()
    {
        QTest::addColumn<int>("format");
        QTest::addColumn<QByteArray>("pipe");
        QTest::addColumn<QStringList>("pipes");
        // columns: format, the stored pipe, the records of the pipes that it became
        QTest::newRow("filter that still had channels")
            << 259 << QByteArray("0004 00008040 00000000")
            << QStringList{"01 00 00 00 00 00 00 00 00 00 11", "80 0f 00 00 00 00 00 00 00 00 04"};
        QTest::newRow("filter that drops nothing")
            << 259 << QByteArray("0004 00000000 00000000")
            << QStringList{"00 00 00 00 00 00 00 00 00 00 04"};
        QTest::newRow("filter with only the bits that went")
            << 258 << QByteArray("0004 0000ff00 00000000")
            << QStringList{"00 00 00 00 00 00 00 00 00 00 04"};
        QTest::newRow("bypassed scale") << 276 << QByteArray("8b 67452301 8200ab89 0000")
                                        << QStringList{"01 23 45 67 89 ab 00 00 82 0b 0b"};
        // The bytes of each group turn around between file and record: 67452301 becomes 01 23 45
        // 67, ffffab89 becomes 89 ab ff ff, 0b82 becomes 82 0b, and the kind 8b goes last. Nothing
        // else changes in this format.
        QTest::newRow("scale of today") << 277 << QByteArray("8b 67452301 ffffab89 0b82")
                                        << QStringList{"01 23 45 67 89 ab ff ff 82 0b 8b"};
        QTest::newRow("LFO that follows the clock")
            << 274 << QByteArray("0f 00000083 28408040 0238")
            << QStringList{"83 00 00 00 90 80 40 28 38 02 0f"};
    }

    void upgradesOldPipes()
    {
        QFETCH(int, format);
        QFETCH(QByteArray, pipe);
        QFETCH(QStringList, pipes);
        // Before format 260 a pipe had a two-byte kind and eight parameter bytes, ten in all, so
        // the Input in front has to take that form too.
        const QByteArray input = format < 260 ? "00000001 00 0002 0001 00000000 00000000 "
                                              : "00000001 00 0002 01 00000000 00000000 0000 ";
        const std::optional<PresetContent> preset = read(oldFile(format, input + pipe, "00000000"));
        QVERIFY(preset);
        QStringList records;
        for (const pipe_id_t id : preset->store.MidiPipes::chain(1))
            records += text(preset->store.pipe(id));
        QCOMPARE(records.mid(1), pipes);
    }

    // An old Transform had other parameters, and mappings other flags.
    void movesMappings()
    {
        // The mapping names pipe 02 and slot 07, and its 7f is the upper end of the range.
        // Parameter and flags are expected in today's numbering, so the mapping still points at
        // its parameter after the upgrade.
        const std::optional<PresetContent> preset = read(
            oldFile(261, rowWith("14 05010302 00000000 0000"), "00000001 02 07 000003c07f000200"));
        QVERIFY(preset);
        const auto mappings = preset->store.mappingsOfPipe(2);
        QCOMPARE(mappings.size(), 1u);
        QCOMPARE(mappings[0].slot, 7);
        QCOMPARE(mappings[0].mapping.parameter, 6);
        QCOMPARE(mappings[0].mapping.flags, 0x22);
        QCOMPARE(mappings[0].mapping.high, 127);
    }

    void refuses_data()
    {
        QTest::addColumn<QByteArray>("bytes");
        const QByteArray transpose = "05 00000000 00000000 0000";
        QTest::newRow("nothing") << QByteArray();
        QTest::newRow("another kind of file") << QByteArray("RIFF") + written(fullPreset()).mid(4);
        QTest::newRow("too old") << oldFile(255, rowWith(transpose), "00000000");
        QTest::newRow("too new") << oldFile(presetFormat + 1, rowWith(transpose), "00000000");
        QTest::newRow("cut") << written(fullPreset()).chopped(1);
        QTest::newRow("input inside")
            << oldFile(278, rowWith("01 00000000 00000000 0000"), "00000000");
        QTest::newRow("empty pipe")
            << oldFile(278, rowWith("00 00000000 00000000 0000"), "00000000");
        QTest::newRow("no input") << oldFile(278, "00000001 00 0001 " + transpose, "00000000");
        // 00c9 is 201 pipes, the Input and 200 filters. Split in two, the filters make it 1 + 2 *
        // 200 = 401, so the limit has to hold for the upgraded pipes and not just for the count in
        // the file.
        QTest::newRow("too many pipes once each old filter is two")
            << oldFile(259,
                       "00000001 00 00c9 0001 00000000 00000000 " +
                           QByteArray("0004 00008040 00000000 ").repeated(200),
                       "00000000");
        // The length 0401 is 1 + 1021 + 3 = 1025 bytes, one more than the 1024 that fit. The two
        // zero words at the end are the counts of rows and mappings.
        QTest::newRow("more comments than can be saved again")
            << oldFile(278, "", "").chopped(5) + QByteArray::fromHex("00000401 01") +
                   QByteArray(1021, 'x') + QByteArray::fromHex("ff0000 00000000 00000000");
        QTest::newRow("minus one row") << oldFile(278, "ffffffff", "00000000");
        QTest::newRow("minus one mapping") << oldFile(278, "00000000", "ffffffff");
    }

    void refuses()
    {
        QFETCH(QByteArray, bytes);
        QVERIFY(!read(bytes));
    }

    // Whatever a file holds: it is refused, or what comes in is sound.
    void survivesDamage()
    {
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names);
        const PresetContent preset = fullPreset();
        const QByteArray bytes = written(preset);
        const QByteArray json = exportPresetJson(preset, context).value().text();
        std::mt19937 random(1);
        const auto damaged = [&random](QByteArray file) {
            // n starts at 0 to 3 and runs to 4, so two to five bytes are overwritten, perhaps the
            // same one twice. About one file in four is then also cut at a random length.
            for (unsigned n = random() % 4; n <= 4; ++n)
                file[static_cast<int>(random() % file.size())] = static_cast<char>(random());
            return random() % 4 ? file : file.left(static_cast<int>(random() % file.size()));
        };
        int readable = 0;
        for (int i = 0; i < 5000; ++i) {
            if (const std::optional<PresetContent> result = read(damaged(bytes))) {
                ++readable;
                QCOMPARE(MidiPipeline::check(result->store), MidiPipeline::Ok);
                QVERIFY(read(written(*result)));
            }
        }
        // Without a single readable file the checks in the loop above would not have run at all.
        QVERIFY(readable > 0);
        for (int i = 0; i < 300; ++i) {
            if (const auto result = readPresetJson(damaged(json), context))
                QCOMPARE(MidiPipeline::check(result->preset.store), MidiPipeline::Ok);
            else
                QVERIFY(!result.error().text.isEmpty());
        }
    }
};

QTEST_GUILESS_MAIN(PresetStreamTest)
#include "preset_stream_test.moc"
