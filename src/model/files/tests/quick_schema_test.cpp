/*
 * Holds the quick schema check to the verdict of the full validator. One hand-written preset and
 * the default pipe of each kind are changed in one place at a time by variants(), and both
 * checkers must agree on every resulting document, whether they accept or refuse it. Both are
 * built from the same schema resource.
 */
#include "model/files/quick_schema.h"

#include "core/json_schema.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_schema.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QTest>

namespace {

QJsonObject parsed(const QByteArray &text) { return QJsonDocument::fromJson(text).object(); }

// The value with one thing changed at any depth: replaced, left out or added.
QList<QJsonValue> variants(const QJsonValue &value)
{
    static const QJsonArray others =
        QJsonDocument::fromJson(R"([null, true, -1, 0, 1.5, 127, 128, "", "\ud800", [], {}])")
            .array();
    // A scalar gives 13 variants: these 11 values, then the object and the array added at the end.
    // An object with one scalar member gives 11 + 13 + 1 + 2 = 27, the 1 being the object without
    // that member.
    QList<QJsonValue> all(others.begin(), others.end());
    // toObject() and toArray() give an empty container for a value of another type, so the loops
    // below skip what does not apply.
    const QJsonObject object = value.toObject();
    for (const QString &key : object.keys()) {
        QJsonObject changed = object;
        for (const QJsonValue &member : variants(object[key])) {
            changed[key] = member;
            all << changed;
        }
        changed.remove(key);
        all << changed;
    }
    const QJsonArray array = value.toArray();
    for (int i = 0; i < array.size(); ++i) {
        for (const QJsonValue &item : variants(array[i])) {
            QJsonArray changed = array;
            changed[i] = item;
            all << changed;
        }
    }
    QJsonObject larger = object;
    larger["unknown"] = 1;
    return all << larger << array + 1;
}

QJsonObject presetOf(const QJsonValue &pipe)
{
    const QJsonObject row{
        {"rowType", "pipeline"          },
        {"pipes",   QJsonArray() << pipe}
    };
    return {
        {"version", 1              },
        {"rows",    QJsonArray{row}}
    };
}

} // namespace

class QuickSchemaTest : public QObject
{
    Q_OBJECT

private slots:
    void agreesWithTheValidator()
    {
        const QJsonObject frame = parsed(R"({"version": 1, "portNames": {"inputs": {"MIDI A": "x"}},
            "rows": [{"rowType": "comment", "comment": "x"}, {"rowType": "pipeline", "pipes": [
                {"type": "CC", "product": {"manufacturer": "x", "name": "x"},
                 "mappings": [{"slot": 1, "channel": 1, "range": [0, 127]}]}]}]})");
        QVERIFY(checkPresetSchema(frame)); // which also brings the resource
        QFile file(":/zentrix_editor/Resources/preset-schema.json");
        QVERIFY(file.open(QFile::ReadOnly));
        const QByteArray text = file.readAll();
        const QuickSchema quick(parsed(text));
        const JsonSchema validator(text);

        QList<QJsonValue> documents = variants(frame) << frame;
        const BasePipeNameProvider names;
        for (const PipeKind &kind : pipeKinds()) {
            const auto pipe =
                exportPipeJson(kind.makeDefault(), {}, false, DetachedPipeContext(names));
            documents << presetOf(pipe.value());
            for (const QJsonValue &variant : variants(pipe.value()))
                documents << presetOf(variant);
        }
        for (const QJsonValue &document : std::as_const(documents)) {
            // A variant that replaced the whole document by something else than an object becomes
            // an empty object here, since accepts() gets a QJsonObject.
            const QJsonObject preset = document.toObject();
            const QByteArray json = QJsonDocument(preset).toJson(QJsonDocument::Compact);
            QVERIFY2(quick.accepts(preset) == validator.check(json).has_value(), json);
        }
    }

    void acceptsNothingByAnUnknownKeyword()
    {
        // The unknown keyword stands inside "if" on purpose. If it merely counted as not matching,
        // the condition would be false, "then" would be skipped and the text accepted, although
        // "a" does match the pattern and "then" forbids it.
        QVERIFY(!QuickSchema(parsed(R"({"if": {"pattern": "a"}, "then": false})")).accepts("a"));
    }
};

QTEST_GUILESS_MAIN(QuickSchemaTest)
#include "quick_schema_test.moc"
