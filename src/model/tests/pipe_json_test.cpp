/*
 * Checks the JSON form of pipe parameters and mappings: export, import, metadata and error texts.
 * The broad tests go through the whole table of kinds and take the parameters and their limits
 * from the exported metadata, so a new kind is covered without a new row. A value typically goes
 * from JSON into a record, out to JSON again and into a default pipe, and both the JSON and the
 * stored numbers must survive. Narrow tables then fix the exact messages and members for chosen
 * parameters.
 */
#include "engine/kinds/cc_bank_pipe.h"
#include "engine/kinds/filter_pipes.h"
#include "engine/kinds/scales.h"
#include "engine/pipe_kind.h"
#include "model/files/preset_schema.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/param_metadata.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"
#include "testing/failure.h"

#include <QJsonDocument>
#include <QtTest>

namespace {

// Shared by all tests here; the context is built from names, so names must be defined first.
const BasePipeNameProvider names;
const DetachedPipeContext detached(names);

// Text that is no valid JSON object gives an empty object and no error, so callers have to notice
// that themselves.
QJsonObject fromText(const QString &json)
{
    return QJsonDocument::fromJson(json.toUtf8()).object();
}

// QJsonObject keeps its keys sorted, so equal objects give equal text whatever the order of
// insertion, and a failed comparison prints readable JSON.
QByteArray toText(const QJsonObject &json)
{
    return QJsonDocument(json).toJson(QJsonDocument::Compact);
}

// Records the failure but does not leave the calling test, which goes on with a default value.
template <typename Value> Value orFail(const Result<Value> &result)
{
    if (!result)
        QTest::qFail(qPrintable(result.error()), __FILE__, __LINE__);
    return result ? *result : Value();
}

QJsonObject exported(const pipe_t &pipe)
{
    const Result<QJsonObject> parameters = exportPipeParametersJson(pipe, detached);
    // A failed export gets a member of its own, so that it cannot pass for a pipe without
    // parameters.
    return parameters ? *parameters : fromText(R"({"problem": true})");
}

QJsonArray describedParameters(const pipe_t &pipe)
{
    return orFail(exportPipeParameterMetadata(pipe, detached));
}

// The numbers that the record holds for the parameters that JSON names. Times and rates are left
// out: the record has finer steps for them than JSON has decimals.
QString storedNumbers(const pipe_t &pipe)
{
    const QJsonObject json = exported(pipe);
    QStringList numbers;
    for (const QJsonValue param : describedParameters(pipe)) {
        const QString key = param["key"].toString();
        if (json.contains(key) && param["valueKind"] != "number")
            numbers << key + '=' +
                           QString::number(pipe_get_param(pipe, param["paramIndex"].toInt()));
    }
    return numbers.join(' ');
}

// What to try for a parameter: each option, or numbers from the lowest to the highest.
QJsonArray candidates(const QJsonValue &param)
{
    QJsonArray values;
    for (const QJsonValue option : param["options"].toArray()) {
        // An option without the member "enabled" counts as enabled, since an undefined value
        // differs from false.
        if (option["enabled"] != false)
            values << option["value"];
    }
    if (param["valueKind"] == "boolean")
        return {false, true};
    // Without a numeric range the options are all there is to try.
    if (!param["minimum"].isDouble())
        return values;

    const double lowest = param["minimum"].toDouble(), highest = param["maximum"].toDouble();
    if (param["valueKind"] == "range")
        return {
            // No ranges at all, and a list that has both allowed forms: a single number and a
            // [low, high] pair.
            QJsonArray(), QJsonArray{lowest, QJsonArray{lowest, highest}}
        };
    // -1 means no note and is tried besides the notes themselves.
    if (param["valueKind"] == "optional_note")
        values << -1;
    constexpr int steps = 11;
    // For 0 to 127 this gives 0, 11, 23 and so on up to 115. The highest value is never reached
    // here and is added after the loop. A range with fewer than eleven steps repeats some numbers,
    // which does no harm.
    for (int i = 0; i < steps; ++i)
        values << lowest + std::floor((highest - lowest) * i / steps);
    values << highest;
    return values;
}

} // namespace

class PipeJsonTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsEveryParameter_data()
    {
        QTest::addColumn<QString>("name");
        QTest::addColumn<bool>("startsChain");
        for (const PipeKind &kind : pipeKinds()) {
            // A generator can start a chain and a kind other than Input can stand later in one, so
            // some kinds get two rows. Import is told the position, as it may change what a pipe
            // accepts.
            if (pipe_is_generator(kind.makeDefault()))
                QTest::addRow("first %d %s", kind.kind, kind.name) << kind.name << true;
            if (kind.kind != kind::input)
                QTest::addRow("later %d %s", kind.kind, kind.name) << kind.name << false;
        }
    }
    void keepsEveryParameter()
    {
        QFETCH(QString, name);
        QFETCH(bool, startsChain);
        const pipe_t defaultPipe = *pipeFromTypeName(name);
        // Imports onto a copy, so the pipe passed in can be used again for the next value.
        const auto with = [&](pipe_t pipe, const QJsonObject &parameters) {
            return orFail(importPipeParametersJson(pipe, parameters, startsChain, detached));
        };

        // Some parameters decide what others can be.
        std::vector<pipe_t> states{with(defaultPipe, {})};
        // The first state is the default pipe after an empty import. Each parameter that changes
        // the layout adds one state per candidate, always starting from that first one, so two
        // such parameters are not combined.
        for (const QJsonValue param : describedParameters(states[0])) {
            if (!param["dependencies"]["invalidatesLayout"].toBool())
                continue;
            for (const QJsonValue value : candidates(param))
                states.push_back(with(states[0], {
                                                     {param["key"].toString(), value}
                }));
        }
        for (const pipe_t &state : states) {
            const QJsonObject present = exported(state);
            for (const QJsonValue param : describedParameters(state)) {
                const QString key = param["key"].toString();
                // A parameter without prerequisites behaves alike in all states, so trying it in
                // the first is enough. The address comparison below recognises that first state.
                const bool isSameInAllStates =
                    param["dependencies"]["prerequisites"].toArray().isEmpty();
                if (!present.contains(key) || (isSameInAllStates && &state != &states[0]))
                    continue;
                for (const QJsonValue value : candidates(param)) {
                    QJsonObject change;
                    change[key] = value;
                    const pipe_t record = with(state, change);
                    const QJsonObject changed = exported(record);
                    // A value other than the present one has to show up in the export. This is not
                    // demanded of parameters with prerequisites, where another setting may hold
                    // the value back.
                    if (isSameInAllStates && value != present[key])
                        QVERIFY2(changed != present, qPrintable(key));
                    // AI clients send it among all the others.
                    QJsonObject whole = present;
                    whole[key] = value;
                    // The import may be refused here, because the other values were exported
                    // before the change and need not fit the new one.
                    const auto taken =
                        importPipeParametersJson(state, whole, startsChain, detached);
                    if (isSameInAllStates && taken) // else it decides what the others can be
                        QCOMPARE(exported(*taken)[key], changed[key]);
                    // The export has to be complete: applied to a default pipe, it must rebuild
                    // the same parameters without help from the state it came from.
                    const pipe_t again = with(defaultPipe, changed);
                    QCOMPARE(toText(exported(again)), toText(changed));
                    // An entry beyond the degree count reads as "Off", and comes back as that.
                    if (record.kind() != kind::noteTable)
                        QCOMPARE(storedNumbers(again), storedNumbers(record));
                }
            }
        }
    }

    void keepsEveryScale()
    {
        constexpr ParamIndex scale = 20;
        for (const char *const name : {"Scale Remap", "Note to Degree", "Degree to Note"}) {
            // The number is set directly in the record, so each built-in scale is reached, and the
            // export is then read into a fresh default pipe.
            for (std::uint32_t number = 0; number < builtin_scales.size(); ++number) {
                pipe_t pipe = *pipeFromTypeName(name);
                pipe_set_param(pipe, scale, number);
                const auto again = importPipeParametersJson(*pipeFromTypeName(name), exported(pipe),
                                                            false, detached);
                // Compares stored numbers and not only JSON, which would miss two scales that are
                // exported alike.
                QCOMPARE(storedNumbers(orFail(again)), storedNumbers(pipe));
            }
        }
    }

    void takesEveryPercentage()
    {
        for (int percent = 0; percent <= 200; ++percent) {
            // Also from the neighbour, whose stored number an edit would arrive at.
            pipe_t pipe = *pipeFromTypeName("Note Repeater");
            // For 57 the same pipe gets 56 and then 57, and must report both exactly. At 0 there
            // is no lower neighbour, so 0 is imported twice.
            for (const int accent : {std::max(percent - 1, 0), percent}) {
                pipe = orFail(importPipeParametersJson(
                    pipe, fromText(QString(R"({"accent": %1})").arg(accent)), false, detached));
                QCOMPARE(exported(pipe)["accent"].toInt(), accent);
            }
        }
    }

    void findsEveryMappedParameter_data() { keepsEveryParameter_data(); }
    void findsEveryMappedParameter()
    {
        QFETCH(QString, name);
        QFETCH(bool, startsChain);
        const pipe_t pipe =
            orFail(importPipeParametersJson(*pipeFromTypeName(name), {}, startsChain, detached));
        // The index goes from key to number and the mapping export from number to key; the loop
        // checks that they agree on each number a mapping can hold.
        const QHash<QString, ParamIndex> index = paramKeyIndex(pipe, detached);
        for (std::uint8_t param = 0; param <= ParamMapping::maxParameter; ++param) {
            const MidiMappings::param_info_t mapping{{.parameter = param}, 1, 7};
            const QJsonArray json = orFail(exportPipeMappingsJson(pipe, {mapping}, detached));
            // A number without a key must yield no mapping, and one with a key must yield it.
            // key() returns an empty string when nothing is found.
            QCOMPARE(json.isEmpty(), index.key(param).isEmpty());
            // The fallback -1 equals no parameter, so a key that the index does not know fails.
            if (!json.isEmpty())
                QCOMPARE(index.value(json[0]["parameter"].toString(), -1), param);
        }
    }

    void matchesTheSchema_data() { keepsEveryParameter_data(); }
    void matchesTheSchema()
    {
        QFETCH(QString, name);
        QFETCH(bool, startsChain);
        pipe_t pipe =
            orFail(importPipeParametersJson(*pipeFromTypeName(name), {}, startsChain, detached));
        QJsonArray pipes;
        // Has to be at least the largest number of candidates of a parameter. With fewer, the last
        // options would never reach the schema.
        constexpr int mostOptions = 22;
        for (int step = 0; step < 2 * mostOptions; ++step) {
            // Everything is tried with all switches on, and with all off.
            const auto next = [step](const QJsonArray &values) {
                // Steps 2k and 2k + 1 choose candidate k, the even one with switches off and the
                // odd one with switches on. Candidate 2, for example, is used in steps 4 and 5.
                // Shorter lists start over through the remainder, which needs a list with at least
                // one entry.
                return values[(values[0].isBool() ? step : step / 2) % values.size()];
            };
            for (int pass = 0; pass < 2; ++pass) { // some parameters reset others
                const QJsonObject present = exported(pipe);
                for (const QJsonValue param : describedParameters(pipe)) {
                    const QString key = param["key"].toString();
                    // Parameters that are not exported at present, such as buttons, cannot be set
                    // from JSON either.
                    if (!present.contains(key))
                        continue;
                    QJsonObject change;
                    change[key] = next(candidates(param));
                    // The pipe is carried from step to step. A change that does not fit its
                    // present state is skipped and the pipe stays as it was.
                    pipe = importPipeParametersJson(pipe, change, startsChain, detached)
                               .value_or(pipe);
                }
            }
            // Each step adds one pipe, so a single schema check covers all 44 variants in one row
            // of a preset.
            pipes << QJsonObject{
                {"type",       getPipeDisplayName(pipe)},
                {"parameters", exported(pipe)          }
            };
        }
        const QJsonObject row{
            {"rowType", "pipeline"},
            {"pipes",   pipes     }
        };
        const QJsonObject preset{
            {"version", 1              },
            {"rows",    QJsonArray{row}}
        };
        const auto checked = checkPresetSchema(preset);
        QVERIFY2(checked, checked ? "" : qPrintable(checked.error().text));
    }

    void refusesBadValues_data()
    {
        QTest::addColumn<QString>("name");
        QTest::addColumn<QString>("parameters");
        QTest::addColumn<QString>("problem");

        const auto row = [](const char *name, const char *parameters, const char *problem) {
            // The JSON text is also the name of the row, which shows the bad input when a test
            // fails.
            QTest::newRow(parameters) << name << parameters << problem;
        };
        row("Filter", R"({"bypass": 1})", R"(Parameter "Bypass" expects true or false.)");
        row("Dispatcher", R"({"surplusCh": 2.5})", R"(Parameter "Surplus Ch" expects an integer.)");
        // This is 2^32 + 1. Cut to 32 bits it would be 1, a valid channel, so the check must come
        // before the conversion.
        row("Dispatcher", R"({"surplusCh": 4294967297})",
            R"(Parameter "Surplus Ch" expects an integer.)");
        row("Dispatcher", R"({"surplusCh": 17})",
            R"(Parameter "Surplus Ch" is out of range [0, 16].)");
        row("Dispatcher", R"({"chordGracePeriod": 0.5})",
            R"(Parameter "Chord Grace Period" is out of range [1, 20000].)");
        // JSON uses the option's key, roundRobin, and not the text shown in the editor.
        row("Dispatcher", R"({"algorithm": "Round Robin"})",
            R"(Unknown option "Round Robin" for parameter "Algorithm".)");
        row("Note Remap", R"({"inLow": 60.5})", R"(Parameter "In Low" expects a note integer.)");
        // The %1 has to reach the message as it was typed, and not be taken for a placeholder of
        // QString::arg().
        row("Input", R"({"source": "USB %1"})",
            R"(Unknown port name "USB %1" for parameter "Source".)");
        // The name is a parameter of this pipe, but a button that opens an editor, so it has no
        // value to import.
        row("Input", R"({"name": "Keys"})", "Unknown or unavailable pipe parameters: name");
        // The message lists unknown keys in alphabetical order, not in the order of the input.
        row("Input", R"({"source": "USB A", "semitones": 1, "divideBy": 2})",
            "Unknown or unavailable pipe parameters: divideBy, semitones");
        row("CC Range Filter", R"({"ranges": [[9, 5]]})",
            R"(Parameter "Ranges" has an invalid range [9, 5].)");
        row("CC Range Filter", R"({"ranges": [1, 2.5]})",
            R"(Parameter "Ranges" expects range items as integers or [low, high] pairs.)");
        row("CC Range Filter", R"({"ranges": [[1, 2, 3]]})",
            R"(Parameter "Ranges" expects each range pair as [low, high].)");
        row("CC Range Filter", R"({"ranges": [128]})",
            R"(Parameter "Ranges" has a range item outside [0, 127].)");
        // Each pair takes two bytes, so five of them need ten.
        row("CC Range Filter", R"({"ranges": [[1, 2], [3, 4], [5, 6], [7, 8], [9, 10]]})",
            R"(Parameter "Ranges" exceeds the packed range storage limit of 9 bytes.)");
    }
    void refusesBadValues()
    {
        QFETCH(QString, name);
        QFETCH(QString, parameters);
        QTEST(failure(importPipeParametersJson(*pipeFromTypeName(name), fromText(parameters), false,
                                               detached)),
              "problem");
    }

    void exportsMappings()
    {
        // The 7 is the same for all and comes back as "slot"; the id is not exported.
        const auto info = [](std::uint16_t id, ParamMapping mapping) {
            return MidiMappings::param_info_t{mapping, id, 7};
        };
        const std::uint8_t flags =
            ParamMapping::packFlags(ParamMapping::NoSource, ParamMapping::Clip, true);
        // The last one comes first, and has got the record of a removed one.
        const QJsonArray mappings = orFail(exportPipeMappingsJson(
            make_filter_type_pipe(0),
            {info(3, {.parameter = 2}),
             info(9,
                  {.portAndChannel = 0x1F, .low = 10, .high = 20, .flags = flags, .parameter = 0})},
            detached));
        QCOMPARE(
            toText({
                {"mappings", mappings}
        }),
            QByteArray(R"({"mappings":[{"channel":16,"mode":"Clip","parameter":"bypass",)"
                       R"("port":"MIDI B","range":[10,20],"skipPipelineProcessing":true,"slot":7,)"
                       R"("source":""},{"channel":1,"mode":"Scale","parameter":"noteOff",)"
                       R"("port":"MIDI A","range":[0,127],"skipPipelineProcessing":false,"slot":7,)"
                       R"("source":"CC"}]})"));

        pipe_t twice = make_cc_bank_pipe(false);
        // Gives both entries the same controller, so their keys would be equal. The second gets a
        // 2 at the end, and parameters 9 and 10 can still be told apart.
        pipe_set_param(twice, 2, pipe_get_param(twice, 1));
        const QJsonArray second =
            orFail(exportPipeMappingsJson(twice, {info(1, {.parameter = 10})}, detached));
        QCOMPARE(second[0]["parameter"].toString(), "CC0Value2");
        QCOMPARE(paramKeyIndex(twice, detached)["CC0Value2"], 10);
        QCOMPARE(paramKeyIndex(twice, detached)["CC0Value"], 9);

        // An old preset can map a parameter that the kind no longer has.
        QCOMPARE(
            orFail(exportPipeMappingsJson(
                       twice, {info(1, {.parameter = 60}), info(2, {.parameter = 0})}, detached))
                .size(),
            1);
    }

    void describesParameters_data()
    {
        QTest::addColumn<QString>("name");
        QTest::addColumn<QString>("key");
        QTest::addColumn<QString>("members");

        // The members are only those worth checking; the description may have more.
        const auto row = [](const char *name, const char *key, const char *members) {
            QTest::addRow("%s %s", name, key) << name << key << members;
        };
        row("Tempo Divider", "divideBy",
            R"({"name": "Divide by", "paramIndex": 1, "mappable": true, "liveOnly": false,
                "valueKind": "integer", "jsonType": "integer", "minimum": 1, "maximum": 65535,
                "default": 1})");
        row("Output", "destination", R"({"valueKind": "port", "portDirection": "output"})");
        row("Clock", "tapTempo",
            R"({"valueKind": "button", "liveOnly": true, "jsonExportable": false})");
        row("Sustain", "mode", R"({"valueKind": "enum", "default": "all",
            "enum": ["all", "chord", "semiSostenuto", "sostenuto"]})");
        // Indexes, names and keys of the prerequisites are three lists in the same order, here
        // with one entry each.
        row("CC", "min", R"({"dependencies": {"invalidatesLayout": false,
            "prerequisiteIndexes": [16], "prerequisites": ["Resolution"], "prerequisiteKeys": ["resolution"]}})");
    }
    void describesParameters()
    {
        QFETCH(QString, name);
        QFETCH(QString, key);
        QFETCH(QString, members);
        QJsonObject described;
        for (const QJsonValue param : describedParameters(*pipeFromTypeName(name))) {
            if (param["key"] == key)
                described = param.toObject();
        }
        const QJsonObject expected = fromText(members);
        // A typing error in the table would leave nothing to compare, and the loop would pass
        // without a check.
        QVERIFY(!expected.isEmpty());
        // Each member is wrapped in an object of its own, because QJsonDocument writes only
        // objects and arrays. A member missing from the description is undefined and drops out of
        // its object, so the comparison fails.
        for (auto member = expected.begin(); member != expected.end(); ++member)
            QCOMPARE(toText({
                         {member.key(), described[member.key()]}
            }),
                     toText({{member.key(), member.value()}}));
    }
};

QTEST_GUILESS_MAIN(PipeJsonTest)
#include "pipe_json_test.moc"
