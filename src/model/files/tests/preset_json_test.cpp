/*
 * Pins down the JSON form of a preset: an exported preset can be imported again unchanged, and
 * text that cannot become a preset is refused with a precise error. The small text builders nest,
 * from a mapping through a pipe and a row to a whole preset, and read() or refusal() imports the
 * result. Whole presets are compared by the bytes of their binary form. A slot ending in _data
 * fills the table from which the slot of the same name takes its cases. Further tests cover
 * damaged text, replacing a document's preset in one undo step, and the equivalence of two JSON
 * objects.
 */
#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"
#include "model/document/pipeline_model.h"
#include "model/dummy_sync.h"
#include "model/files/preset_json_equivalence.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/files/preset_stream.h"
#include "model/files/tests/full_preset.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"

#include <QBuffer>
#include <QtTest>

#include <random>

namespace {

const BasePipeNameProvider names;
const DetachedPipeContext detached(names);

// Knows one synthesizer.
class Catalog : public IParameterCatalog
{
public:
    // Id 7 is the sole entry and other ids give nullopt. An id such as 8 thus stands for a product
    // that a preset refers to but the catalog cannot name.
    std::optional<Product> productNames(std::uint16_t id) const override
    {
        return id == 7 ? std::optional<Product>({"Vornik", "Bass"}) : std::nullopt;
    }
    std::optional<std::uint16_t> productIdByName(const Product &product) const override
    {
        const bool isKnown = product.manufacturer == "Vornik" && product.name == "Bass";
        return isKnown ? std::optional<std::uint16_t>(7) : std::nullopt;
    }
    QString errorString() const override { return "Half a catalog."; }
    Result<QJsonArray> queryByTypeAndProduct(const QString &, std::uint16_t) const override
    {
        return {};
    }
};

// The tables below write JSON with single quotes.
QByteArray json(QByteArray text) { return text.replace('\'', '"'); }

// Quotes are converted here, over the rows passed in as well, so withPipes() and withMapping() can
// hand on single-quoted text. Each single quote is turned, which rules out an apostrophe inside a
// string of the test data.
QByteArray withRows(const QByteArray &rows)
{
    return json("{'version': 1, 'rows': [" + rows + "]}");
}

QByteArray withPipes(const QByteArray &pipes)
{
    return withRows("{'rowType': 'pipeline', 'pipes': [" + pipes + "]}");
}

// The Transpose comes second because a row has to start with an input or generator. Its mappings
// therefore belong to pipe 2, both in error texts such as "Row 1 pipe 2" and as the pipe id in the
// store.
QByteArray withMapping(const QByteArray &mapping)
{
    return withPipes("{'type': 'Input'}, {'type': 'Transpose', 'mappings': [" + mapping + "]}");
}

// Has a parameter with a mapping, others without one, and a comment row, for tests that alter the
// text. They first send it through read() and written(), so they work on the exporter's compact
// form and not on this text.
const QByteArray smallPreset =
    withRows("{'rowType': 'pipeline', 'pipes': [{'type': 'Input'}, {'type': 'Transpose', "
             "'mappings': [{'slot': 1, 'parameter': 'semitones', 'mode': 'Scale', 'source': 'CC', "
             "'port': 'MIDI A', 'range': [0, 127]}]}]}, {'rowType': 'comment', 'comment': "
             "'below'}");

Result<PresetContent, PresetJsonError> read(const QByteArray &text,
                                            const IPipeContext &context = detached)
{
    return readPresetJson(text, context).map([](const LoadedPreset &read) { return read.preset; });
}

PresetJsonError refusal(const QByteArray &text)
{
    // An import that unexpectedly succeeds gives an empty error, so the caller's comparison fails
    // with a readable difference and error() is not called on a result that holds a preset.
    const auto preset = read(text);
    return preset ? PresetJsonError() : preset.error();
}

QByteArray written(const PresetContent &preset)
{
    // A failed export prints its error and yields empty text, which matches no expected JSON and
    // cannot be read back, so the calling test fails with the reason in its log.
    const Result<ExportedPreset> exported = exportPresetJson(preset, detached);
    if (!exported)
        qWarning().noquote() << exported.error();
    return exported ? exported->text() : QByteArray();
}

QByteArray binary(const PresetContent &preset)
{
    QBuffer buffer;
    buffer.open(QBuffer::WriteOnly);
    writePreset(buffer, preset);
    return buffer.data();
}

} // namespace

class PresetJsonTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsWholePreset()
    {
        const PresetContent preset = fullPreset();
        const QByteArray text = written(preset);
        const auto again = read(text);
        QVERIFY2(again, again ? "" : qPrintable(again.error().text));
        QCOMPARE(binary(*again), binary(preset));
        QCOMPARE(written(*again), text);
    }

    // Both texts go just over a limit counted in bytes, with characters that take several. The
    // description has 1 + 512 * 2 = 1025 bytes; cutting at 1024 would split the last é, so 511 of
    // them stay, 1023 bytes in all. The port name has 11 * 3 = 33 bytes and keeps 10 characters,
    // 30 bytes.
    void cutsLongTexts()
    {
        const auto read =
            readPresetJson(json("{'version': 1, 'rows': [], 'portNames': {'inputs': {'USB A': '" +
                                QByteArray("€").repeated(11) + "'}}, 'description': 'x" +
                                QByteArray("é").repeated(512) + "'}"),
                           detached);
        QVERIFY(read);
        QCOMPARE(read->preset.description, 'x' + QString("é").repeated(511));
        QCOMPARE(read->preset.portNames[PresetNames].of(PortDir::Input, 4),
                 QString("€").repeated(10));
        QCOMPARE(
            read->warnings,
            QStringList({"Description exceeds the UTF-8 byte limit of 1024 bytes (1025 used) "
                         "and was cut.",
                         "Port name for \"USB A\" exceeds the UTF-8 byte limit of 32 bytes (33 "
                         "used) and was cut."}));
    }

    // Older versions let it follow the clock even where it starts a pipeline.
    void opensAnOldLfo()
    {
        PresetContent preset(MidiPipes::maxSlots, 512);
        const pipe_id_t id = PipeGraph(preset.store).insertPipe(0, *pipeFromTypeName("CC LFO"));
        pipe_t pipe = preset.store.pipe(id);
        pipe_set_param(pipe, 12, 1); // "Sync to BPM"
        // pipe is a copy, so the changed parameter reaches the store only with this call.
        preset.store.setPipe(id, pipe);
        QVERIFY(read(written(preset)));
    }

    // Compares the text byte for byte, so the alphabetical order of members and the lack of blanks
    // count too. An empty preset still has its description and rows, while portNames is left out.
    void writesTheFormOthersRead()
    {
        PresetContent preset(MidiPipes::maxSlots, 512);
        QCOMPARE(written(preset),
                 json("{'$schema':'https://vornik.example/schemas/zentrix-preset-v1.schema.json',"
                      "'description':'','rows':[],'version':1}"));
        PipeGraph graph(preset.store);
        const pipe_id_t input = graph.insertPipe(0, *pipeFromTypeName("Input"));
        const pipe_id_t transpose = graph.insertPipe(input, *pipeFromTypeName("Transpose"));
        // Slot 74, port 5, channel 2 and parameter 1. Channels count from 0 in the store and from
        // 1 in the JSON, so 2 is written as 3; port 5 becomes 'USB B' and parameter 1 becomes
        // 'semitones'.
        preset.store.addMapping(transpose, 74, 5, 2, 1, ParamMapping::Toggle, ParamMapping::NoteOn,
                                false);
        // This equals the port's canonical name, so the expected text has no 'inputs' at all; only
        // the output that is called otherwise is written.
        preset.portNames[PresetNames].of(PortDir::Input, 5) = "USB B";
        preset.portNames[PresetNames].of(PortDir::Output, 0) = "SYNTH";
        QCOMPARE(written(preset),
                 json("{'$schema':'https://vornik.example/schemas/zentrix-preset-v1.schema.json',"
                      "'description':'','portNames':{'outputs':{'MIDI A':'SYNTH'}},"
                      "'rows':[{'pipes':["
                      "{'parameters':{'bypass':false,'source':'MIDI A'},'type':'Input'},"
                      "{'mappings':[{'channel':3,'mode':'Toggle','parameter':'semitones',"
                      "'port':'USB B','range':[0,127],'skipPipelineProcessing':false,'slot':74,"
                      "'source':'Note On'}],"
                      "'parameters':{'bypass':false,'semitones':0},'type':'Transpose'}],"
                      "'rowType':'pipeline'}],'version':1}"));
    }

    void refuses_data()
    {
        QTest::addColumn<QByteArray>("text");
        QTest::addColumn<QString>("error"); // its start
        QTest::addColumn<QString>("code");
        QTest::addColumn<QString>("path");
        const auto row = [](const QByteArray &name, const QByteArray &text, const QString &error,
                            const QString &code = {}, const QString &path = {}) {
            QTest::newRow(name) << text << error << code << path;
        };
        // For schema violations the error code is the failed keyword itself, and the path is a
        // JSON pointer. The root has an empty path, which the message shows as '#'.
        const auto violation = [&row](const QByteArray &name, const QByteArray &text,
                                      const QString &code, const QString &path) {
            const QString place = path.isEmpty() ? "#" : path;
            row(name, text,
                "Preset JSON failed schema validation at " + place +
                    " against https://vornik.example/schemas/zentrix-preset-v1.schema.json with "
                    "keyword " +
                    code + ": ",
                code, path);
        };
        const QByteArray mapping = "'slot': 1, 'parameter': 'semitones', 'mode': 'Scale', "
                                   "'source': 'CC', 'port': 'MIDI A', 'range': [0, 127]";

        row("no JSON", "{", "unterminated object");
        row("no object", "[]", "Preset JSON root must be an object.");
        violation("no rows", json("{'version': 1}"), "required", "");
        violation("other version", json("{'version': 2, 'rows': []}"), "const", "/version");
        // A JSON pointer escapes '~' as '~0' and '/' as '~1', so the member 'a/b~' is named
        // '/a~1b~0' in the path.
        violation("unknown member", json("{'version': 1, 'rows': [], 'a/b~': 0}"),
                  "additionalProperties", "/a~1b~0");
        violation("unknown row", withRows("{'rowType': 'x'}"), "enum", "/rows/0/rowType");
        violation("empty pipeline", withPipes(""), "minItems", "/rows/0/pipes");
        violation("unknown pipe", withPipes("{'type': 'x'}"), "enum", "/rows/0/pipes/0/type");
        violation("pipe without a type", withPipes("{'parameters': {'a': 1}}"), "required",
                  "/rows/0/pipes/0");
        violation("deepest place",
                  withPipes("{'type': 'Transpose', 'parameters': {'semitones': 200}}"), "maximum",
                  "/rows/0/pipes/0/parameters/semitones");
        violation("parameter for another choice",
                  withPipes("{'type': 'Randomizer', 'parameters': {'CC': 5}}"), "false",
                  "/rows/0/pipes/0/parameters/CC");
        violation("beyond 7 bits", withPipes("{'type': 'CC', 'parameters': {'max': 200}}"),
                  "maximum", "/rows/0/pipes/0/parameters/max");
        violation("synthesizer of a Clock",
                  withPipes("{'type': 'Clock', 'product': {'manufacturer': 'a', 'name': 'b'}}"),
                  "false", "/rows/0/pipes/0/product");

        // These 20002 pipes have no type, so the schema would refuse the first one with
        // 'required'. Expecting the size message instead shows that values are counted before the
        // schema is checked.
        row("far too many pipes", withPipes("{}" + QByteArray(", {}").repeated(20'001)),
            "Preset JSON has more values than a preset can hold.");

        row("unknown port",
            json("{'version': 1, 'rows': [], 'portNames': {'inputs': "
                 "{'FROM A': 'x'}}}"),
            "Unknown canonical port name \"FROM A\".");
        // The texts have 1 + 1017 = 1018 bytes, and storing the two comments takes 7 more, which
        // makes 1025. The path names the second comment, the one at which the capacity is
        // exceeded.
        row("long comments",
            withRows("{'rowType': 'comment', 'comment': 'x'}, {'rowType': 'comment', 'comment': '" +
                     QByteArray(1017, 'x') + "'}"),
            "Imported preset comments exceed the annotation capacity of the current device or "
            "profile (1025 of 1024 bytes required).",
            "comment-storage-capacity", "/rows/1/comment");
        row("comments alone", withRows("{'rowType': 'comment', 'comment': 'x'}"),
            "Cannot import comment rows without at least one pipeline row.");

        row("no start", withPipes("{'type': 'Output'}"),
            "Row 1 pipeline must start with an input or generator pipe.", "invalid-pipe-position",
            "/rows/0/pipes/0/type");
        // Messages count rows and columns from 1, paths count from 0: column 2 in row 1 is
        // /rows/0/pipes/1.
        row("second start", withPipes("{'type': 'Input'}, {'type': 'Input'}"),
            "Pipe \"Input\" cannot occupy column 2 in row 1.", "invalid-pipe-position",
            "/rows/0/pipes/1/type");
        row("early end", withPipes("{'type': 'Input'}, {'type': 'Output'}, {'type': 'Transpose'}"),
            "Pipe \"Output\" cannot occupy column 2 in row 1.", "invalid-pipe-position",
            "/rows/0/pipes/1/type");
        row("parameter", withPipes("{'type': 'Input', 'parameters': {'source': 'source'}}"),
            "Row 1, pipe 1: Unknown port name \"source\" for parameter \"Source\".",
            "active-parameter-constraint", "/rows/0/pipes/0/parameters/source");
        row("blank synthesizer",
            withPipes("{'type': 'CC', 'product': {'manufacturer': ' ', 'name': 'b'}}"),
            "Row 1 pipe 1: invalid product identity.");
        row("too many pipes",
            withPipes("{'type': 'Input'}" +
                      QByteArray(", {'type': 'Sustain'}").repeated(MidiPipes::maxSlots - 1)),
            "Failed to rebuild pipeline during JSON import.");

        row("mapping with a number", withMapping("{" + mapping + ", 'mappingId': 1}"),
            "Row 1 pipe 2 mapping contains unsupported key \"mappingId\".");
        row("mapping of nothing", withMapping("{'parameter': 'x'}"),
            "Unknown mapped parameter \"x\" in row 1. Valid are: bypass, semitones.");
        // Each fragment is swapped for the optional 'channel' rather than cut out, which keeps the
        // commas in place and the JSON valid. The fragments have to match the text of mapping
        // literally, spaces included.
        const std::pair<QByteArray, const char *> members[] = {
            {"'mode': 'Scale'",   "Unknown mapping mode for parameter \"semitones\"."             },
            {"'source': 'CC'",    "Unknown mapping source for parameter \"semitones\"."           },
            {"'port': 'MIDI A'",  "Unknown mapping port for parameter \"semitones\"."             },
            {"'range': [0, 127]", "Mapping range for parameter \"semitones\" must be [low, high]."},
            {"'slot': 1",         "Mapping slot for parameter \"semitones\" is out of range."     },
        };
        for (const auto &[member, error] : members)
            row("mapping without " + member,
                withMapping("{" + QByteArray(mapping).replace(member, "'channel': 1") + "}"),
                error);
        // Makes 512 mappings that differ in slot or channel, so the rule against assigning a slot
        // twice is not what refuses them. The text "1," occurs once in mapping, after 'slot'. For
        // i = 130 it becomes "2, 'channel': 2,", since 130 % 128 = 2 and 130 / 128 + 1 = 2.
        QByteArray mappings;
        for (int i = 0; i < 512; ++i)
            mappings +=
                (i ? ", {" : "{") +
                QByteArray(mapping).replace("1,", QByteArray::number(i % 128) + ", 'channel': " +
                                                      QByteArray::number(i / 128 + 1) + ",") +
                "}";
        row("too many mappings", withMapping(mappings),
            "Failed to restore mapping for imported preset.");
        row("mapping twice", withMapping("{" + mapping + "}, {" + mapping + "}"),
            "Mapping slot 1 is assigned more than once to the same parameter on the same pipe.");
    }
    void refuses()
    {
        QFETCH(QByteArray, text);
        QFETCH(QString, error);
        const PresetJsonError problem = refusal(text);
        // Only the start is compared, as long as the expected text, because schema messages go on
        // after the colon with words that the table does not give.
        QCOMPARE(problem.text.left(error.size()), error);
        QTEST(problem.details["code"].toString(), "code");
        QTEST(problem.details["path"].toString(), "path");
        const QString message = problem.details["message"].toString();
        QVERIFY(problem.text.endsWith(message, Qt::CaseInsensitive));
    }

    // The details list the pipe's parameters as a whole: bypass is absent from the text and still
    // comes with its default, and the unusable source is returned as it was written.
    void tellsTheParametersThatDoNotFit()
    {
        const PresetJsonError error =
            refusal(withPipes("{'type': 'Input', 'parameters': {'source': 'x'}}"));
        const QJsonObject expected{
            {"bypass", false},
            {"source", "x"  }
        };
        QCOMPARE(error.details["controllers"].toObject(), expected);
    }

    void findsPortsAsTheUserCallsThem()
    {
        // Renames input port 9 alone and leaves other ports and directions to the base class.
        // origin is optional, so it is set only when the caller passed one.
        class : public BasePipeNameProvider
        {
            QString portName(int *origin, PortDir direction, port_t port, int mode) const override
            {
                if (port != 9 || direction != PortDir::Input)
                    return BasePipeNameProvider::portName(origin, direction, port, mode);
                if (origin)
                    *origin = Preset;
                return "LEAD";
            }
        } given;
        const QString name = portDisplayName(given, 9, PortDir::Input);
        const auto preset =
            read(withMapping("{'slot': 1, 'parameter': 'semitones', 'mode': 'Scale', 'source': "
                             "'CC', 'range': [100, 10], 'port': '" +
                             name.toUtf8() + "'}"),
                 DetachedPipeContext(given));
        QVERIFY(preset);
        const ParamMapping mapping = preset->store.mappingsOfPipe(2).at(0).mapping;
        // The port takes the upper four bits and the channel the lower ones: port 9 with no
        // channel in the JSON gives 9 * 16 + 0 = 144.
        QCOMPARE(int(mapping.portAndChannel), 9 << 4);
        QCOMPARE(int(mapping.low), 100);
        QCOMPARE(int(mapping.high), 10);
    }

    void namesSynthesizers()
    {
        const Catalog catalog;
        const DetachedPipeContext context(names, nullptr, &catalog);
        PresetContent preset(MidiPipes::maxSlots, 512);
        PipeGraph graph(preset.store);
        // Inserting after 0 starts a new row each time, in this order. Id 0 is exported without a
        // warning, 7 has a name, and 8 is unknown to the catalog, which is why the warning speaks
        // of row 3.
        for (const int id : {0, 7, 8}) {
            pipe_t pipe = make_cc_pipe(false);
            cc_set_catalog_id(pipe, id);
            graph.insertPipe(0, pipe);
        }
        const ExportedPreset exported = exportPresetJson(preset, context).value();
        QByteArray text = exported.text();
        QCOMPARE(text.count("\"product\":{\"manufacturer\":\"Vornik\",\"name\":\"Bass\"}"), 1);
        QCOMPARE(exported.warnings,
                 {"Row 3 pipe 1: product association could not be resolved; exported as "
                  "custom. Half a catalog."});

        const auto again = readPresetJson(text, context);
        QVERIFY(again);
        QCOMPARE(cc_get_catalog_id(again->preset.store.pipe(2)), 7);
        QCOMPARE(again->warnings, QStringList());
        // The name '%1' shows that text from a file is not taken for a placeholder when the
        // warning is put together. replace() changes text in place, so the unchanged export has to
        // be read before this.
        const auto unknown = readPresetJson(text.replace("Bass", "%1"), context);
        QVERIFY(unknown);
        QCOMPARE(cc_get_catalog_id(unknown->preset.store.pipe(2)), 0);
        QCOMPARE(unknown->warnings,
                 {"Row 2 pipe 1: unknown or ambiguous product Vornik / %1; imported as "
                  "custom. Half a catalog."});
    }

    // Damaged text is refused with a reason, or it is a sound preset after all.
    void survivesDamage()
    {
        const QByteArray text = written(*read(smallPreset));
        std::mt19937 random;
        const auto below = [&random](int end) { return static_cast<int>(random() % end); };
        for (int i = 0; i < 1000; ++i) {
            QByteArray damaged = text;
            const int from = below(text.size()), to = below(text.size());
            // Odd rounds put up to two bytes from elsewhere in the text in place of up to two
            // others, which can insert, delete or overwrite. Even rounds set one byte to an
            // arbitrary value.
            if (i % 2)
                damaged.replace(from, below(3), text.mid(to, below(3)));
            else
                damaged[from] = static_cast<char>(below(256));
            const auto preset = read(damaged);
            QVERIFY(preset || !preset.error().text.isEmpty());
            if (preset) {
                // A text that still reads must give a preset that the binary format can store and
                // read again. The buffer stands at its end after writing, hence the seek(0).
                QBuffer file;
                file.open(QBuffer::ReadWrite);
                writePreset(file, *preset);
                file.seek(0);
                QVERIFY(readPreset(file));
            }
        }
    }

    void replacesInOneStep()
    {
        struct Device final : DummySync {
            bool saveDevicePortNames(const PortNames &) override
            {
                ++namesWritten;
                return true;
            }

            int namesWritten = 0;
        } sync;
        QUndoStack undoStack;
        PipelineModel document(fullPreset(), undoStack, sync);
        PortNames deviceNames;
        deviceNames.of(PortDir::Input, 0) = "KEYS";
        document.setPortNames(DeviceNames, deviceNames, false);
        const QByteArray before = binary(document.content());
        // changePreset() runs only if the text was read. map() passes an error on, so a refused
        // text never reaches the document.
        const auto replace = [&document](const QByteArray &text) {
            return read(text).map(
                [&document](const PresetContent &preset) { document.changePreset(preset); });
        };

        QVERIFY(replace(written(document.content())));
        QCOMPARE(undoStack.count(), 0);
        QCOMPARE(replace(withPipes("{'type': 'Output'}")).error().text,
                 "Row 1 pipeline must start with an input or generator pipe.");
        QCOMPARE(undoStack.count(), 0);
        QCOMPARE(binary(document.content()), before);

        QVERIFY(replace(withPipes("{'type': 'Input'}, {'type': 'Sustain'}")));
        QCOMPARE(undoStack.count(), 1);
        QCOMPARE(document.table().getRowCount(), 1);
        const QByteArray after = binary(document.content());
        undoStack.undo();
        QCOMPARE(binary(document.content()), before);
        undoStack.redo();
        QCOMPARE(binary(document.content()), after);
        // Replacing, undoing and redoing a preset leave the device's own port names alone and send
        // nothing to it, so the count stays at the one call that setPortNames() caused.
        QCOMPARE(document.getPortNames(DeviceNames), deviceNames);
        QCOMPARE(sync.namesWritten, 1); // when they were set
    }

    // Each row says what to replace in the exported smallPreset. The old text has to occur there
    // literally, in compact form without blanks, or both sides stay the same and the row compares
    // nothing.
    void tellsEquivalentPresets_data()
    {
        QTest::addColumn<QByteArray>("old");
        QTest::addColumn<QByteArray>("changed");
        QTest::addColumn<bool>("equivalent");
        QTest::newRow("same") << QByteArray("rows") << QByteArray("rows") << true;
        QTest::newRow("name and version")
            << json("'version':1") << json("'version':1.0,'name':'x','usbFilters':[0]") << true;
        QTest::newRow("no description") << json("'description':'',") << QByteArray() << true;
        QTest::newRow("no port names") << json("'rows'") << json("'portNames':{},'rows'") << true;
        // A mapping controls semitones, so its own value does not count. The parameter bypass in
        // the next row has no mapping, and there the value does.
        QTest::newRow("mapped value") << json("'semitones':0") << json("'semitones':7") << true;
        QTest::newRow("other value") << json("'bypass':false") << json("'bypass':true") << false;
        QTest::newRow("other comment") << json("'below'") << json("'Below'") << false;
        QTest::newRow("port name")
            << json("'rows'") << json("'portNames':{'inputs':{'MIDI A':'KEYS'}},'rows'") << false;
    }
    void tellsEquivalentPresets()
    {
        QFETCH(QByteArray, old);
        QFETCH(QByteArray, changed);
        QFETCH(bool, equivalent);
        const QByteArray text = written(*read(smallPreset));
        const QJsonDocument other = QJsonDocument::fromJson(QByteArray(text).replace(old, changed));
        QCOMPARE(areEquivalentPresets(QJsonDocument::fromJson(text).object(), other.object()),
                 equivalent);
    }
};

QTEST_GUILESS_MAIN(PresetJsonTest)
#include "preset_json_test.moc"
