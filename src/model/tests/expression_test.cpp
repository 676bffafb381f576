/*
 * Checks the small expression language that parameter metadata is written in, from single
 * operations up to whole lists of parameters. Input and expected result are JSON texts: json()
 * reads them, the function under test gets its names from a lookup, and resultOf() turns the
 * outcome or the error message into text, so one column can expect either. The later tests apply
 * the same evaluation to ready-made expressions and to metadata with conditions, variants and
 * defaults.
 */
#include "model/pipes/expression.h"
#include "model/pipes/param_expressions.h"
#include "model/pipes/parameter_resolver.h"

#include <QJsonDocument>
#include <QTest>

#include <stdexcept>

using namespace zxmetadata;

class ExpressionTest : public QObject
{
    Q_OBJECT

private slots:
    void evaluates_data();
    void evaluates();
    void judgesConditions_data();
    void judgesConditions();
    void endsAtTheDeepestLevel();
    void replacesWrappersAnywhere();
    void boundsControllerValues_data();
    void boundsControllerValues();
    void knowsNaturalMinorTables();
    void resolvesParameters_data();
    void resolvesParameters();
    void collectsParameterNames();
};

namespace {

// The brackets make an array of the text, since a JSON document has an array or object at its top
// and the rows also hold bare numbers. Text that does not parse gives an undefined value.
QJsonValue json(const QByteArray &text)
{
    return QJsonDocument::fromJson('[' + text + ']').array().first();
}

QByteArray text(const QJsonValue &value)
{
    const QByteArray list = QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact);
    // Takes off the brackets that were added for the same reason as in json().
    return list.mid(1, list.size() - 2);
}

// Answers for parameters by their name and for named expressions by "@expr/" and their name, so
// {"ref":"last"} finds the subtraction and yields 12 - 1 = 11. The entries self and ring lead back
// to themselves on purpose. An absent name gives an undefined value, which the evaluation reports
// as unknown.
QJsonValue lookup(const QString &name)
{
    static const QJsonValue values = json(R"({
        "degreeCount": 12, "type": "Degree to Note",
        "@expr/last": {"subtract": [{"param": "degreeCount"}, 1]},
        "@expr/self": {"ref": "self"},
        "@expr/ring": {"choose": {"when": {"expr": {"ref": "ring"}}, "then": 1, "else": 2}}
    })");
    return values[name];
}

// The result as JSON, or the reason why there is none.
template <typename Function> QString resultOf(Function function)
{
    try {
        return text(function());
    } catch (const std::runtime_error &error) {
        // Only runtime errors count as an expected result; an exception of another type leaves the
        // function and fails the test.
        return error.what();
    }
}

// Each line is a value and what comes out.
void addRows(const QByteArray &lines)
{
    QTest::addColumn<QByteArray>("value");
    QTest::addColumn<QString>("result");
    for (const QByteArray &line : lines.trimmed().split('\n')) {
        // Splits at the first arrow, so the value itself must not contain one. The 4 is the length
        // of the arrow with its spaces. The whole line serves as the name of the row.
        const int arrow = line.indexOf(" => ");
        QTest::newRow(line) << line.left(arrow) << QString(line.mid(arrow + 4));
    }
}

} // namespace

void ExpressionTest::evaluates_data()
{
    // Some rows fix less obvious rules. Division rounds down, so -7 by 2 is -4, and -1 modulo 3 is
    // 2. Only the chosen branch is evaluated, as the empty else would be an error. An "and" stops
    // at the first false before it checks the type of the 5, yet an unknown parameter fails even
    // behind a true in "or". Inserted text is not searched for places again, so "{1}" survives. A
    // list outside an operation is returned as it stands.
    addRows(R"(
5 => 5
[1,{"add":[1,1]}] => [1,{"add":[1,1]}]
{"literal":{"add":[1,2]}} => {"add":[1,2]}
{"subtract":[{"param":"degreeCount"},1]} => 11
{"min":[{"ref":"last"},12]} => 11
{"floorDivide":[-7,2]} => -4
{"mod":[-1,3]} => 2
{"equal":[{"add":[0.5,0.5]},1]} => true
{"and":[false,5]} => false
{"choose":{"when":false,"then":1,"else":{}}} => 1
{"lookup":{"values":[5,6],"index":1}} => 6
{"format":{"template":"CC {0} Value","args":[7]}} => "CC 7 Value"
{"format":{"template":"{0}{0}","args":["{1}",0.1]}} => "0.100000000000000010.10000000000000001"
{} => Expression must contain exactly one operation
{"and":[true,5]} => Expression requires a boolean
{"or":[true,{"param":"x"}]} => Unknown or valueless parameter: x
{"ref":"x"} => Unknown expression reference: x
{"lessThan":[1,"2"]} => Expression requires a finite number
{"multiply":[1e308,10]} => Nonfinite expression result
{"floorDivide":[1,0]} => Expression division by zero
{"mod":[4,-3]} => Expression modulo requires a positive divisor
{"power":[1,2]} => Unknown expression operation: power
{"power":1} => Invalid binary expression: power
{"choose":{"when":{},"then":1}} => Invalid choose expression
{"lookup":{"values":[5,6],"index":2}} => Invalid expression lookup index
{"lookup":{"values":[5,6],"index":0.5}} => Invalid expression lookup index
{"format":{"template":"{0}","args":[null]}} => Invalid format argument
{"ref":"self"} => Expression nesting exceeds 64
{"ref":"ring"} => Expression nesting exceeds 64
)");
}

void ExpressionTest::evaluates()
{
    QFETCH(QByteArray, value);
    QTEST(resultOf([&] { return evaluate(json(value), lookup); }), "result");
}

void ExpressionTest::judgesConditions_data()
{
    // An empty condition holds, and so does an empty allOf, while an empty anyOf does not.
    // Comparison respects the type: the number 12 is not the text "12".
    addRows(R"(
{} => true
{"eq":{"param":"degreeCount","value":12}} => true
{"in":{"param":"degreeCount","values":[7,8]}} => false
{"not":{"in":{"param":"degreeCount","values":[7,8]}}} => true
{"allOf":[]} => true
{"anyOf":[]} => false
{"allOf":[{},{"eq":{"param":"degreeCount","value":"12"}}]} => false
{"anyOf":[{"expr":{"lessThan":[2,1]}},{}]} => true
{"expr":1} => Expression requires a boolean
{"eq":{"param":"type","value":1},"in":{}} => Condition must contain exactly one operation
{"like":{}} => Unknown condition operation
)");
}

void ExpressionTest::judgesConditions()
{
    QFETCH(QByteArray, value);
    // Each row has to be an object: anything else would turn into an empty one here, which counts
    // as true.
    const QJsonObject condition = json(value).toObject();
    QTEST(resultOf([&] { return QJsonValue(evaluateCondition(condition, lookup)); }), "result");
}

void ExpressionTest::endsAtTheDeepestLevel()
{
    QJsonValue expression = 0;
    // Wraps 0 in 64 additions of 1, so the result equals the depth. This is the deepest nesting
    // allowed; the one further level below must throw.
    for (int level = 0; level < 64; ++level)
        expression = makeOpExpr("add", {1, expression});
    QCOMPARE(evaluate(expression, lookup), QJsonValue(64));
    QVERIFY_EXCEPTION_THROWN(evaluate(makeOpExpr("add", {1, expression}), lookup),
                             std::runtime_error);
}

void ExpressionTest::replacesWrappersAnywhere()
{
    const QJsonValue metadata = json(R"({"bounds":[0,{"expr":{"add":[1,2]}}],"key":"I"})");
    // Unlike evaluate(), resolveValue() searches the whole structure and replaces only objects
    // marked by "expr", here 1 + 2 by 3. Such an object may have no other key, as the next check
    // shows.
    QCOMPARE(text(resolveValue(metadata, lookup)), QByteArray(R"({"bounds":[0,3],"key":"I"})"));
    QCOMPARE(resultOf([] { return resolveValue(json(R"({"expr":1,"key":"I"})"), lookup); }),
             QString("Expression wrapper must contain only expr"));
}

void ExpressionTest::boundsControllerValues_data()
{
    QTest::addColumn<int>("part");
    QTest::addColumn<QString>("resolution");
    QTest::addColumn<int>("min");
    QTest::addColumn<int>("max");
    QTest::addColumn<QByteArray>("bounds");

    const auto bounds = [](int minimum, int maximum) {
        // Goes through text() like the result, so both have the same order of keys and can be
        // compared as strings.
        return text(QJsonObject{
            {"minimum", minimum},
            {"maximum", maximum}
        });
    };
    QTest::newRow("in either order") << 0 << "7BitMSB" << 10 << 3 << bounds(3, 10);
    // 100 and 127 share the coarse step 0, so the lower bits are bound by them directly. In the
    // next row 200 and 300 lie in the steps 1 and 2; between those the lower bits can take any
    // value, hence 0..127.
    QTest::newRow("lower bits of one coarse step")
        << 1 << "14Bit" << 100 << 127 << bounds(100, 127);
    QTest::newRow("lower bits above it") << 1 << "14Bit" << 200 << 300 << bounds(0, 127);
    QTest::newRow("lower bits alone") << 1 << "7BitLSB" << 5 << 90 << bounds(5, 90);
    // The bounds are counted in coarse steps here, so 127 becomes 127 * 128 = 16256.
    QTest::newRow("both") << 2 << "7BitMSB" << 0 << 127 << bounds(0, 16256);
}

void ExpressionTest::boundsControllerValues()
{
    QFETCH(int, part);
    QFETCH(QString, resolution);
    QFETCH(int, min);
    QFETCH(int, max);
    const QJsonObject values{
        {"resolution", resolution},
        {"min",        min       },
        {"max",        max       }
    };
    const auto fromValues = [&values](const QString &key) { return values[key]; };
    QTEST(text(resolveValue(ccnrpnValueExpressions(part), fromValues)), "bounds");
}

void ExpressionTest::knowsNaturalMinorTables()
{
    const auto isMinor = [](int degreeCount, const QVector<int> &notes) {
        const QStringList keys{"I", "II", "III", "IV", "V", "VI", "VII", "VIII"};
        return evaluateCondition(noteDegreeParamConditions(), [&](const QString &name) {
            if (name == "degreeCount")
                return QJsonValue(degreeCount);
            const int entry = keys.indexOf(name);
            // Names other than the count and the degrees go to the shared lookup. A degree missing
            // from the list reads as -1, which is not a note of the scale.
            return entry < 0 ? lookup(name) : QJsonValue(notes.value(entry, -1));
        });
    };
    // With seven degrees the eighth entry is ignored, so the 9 does no harm. With eight it counts
    // and has to be 0. The last two checks fail on a third degree of 4 and on a count of six.
    QVERIFY(isMinor(7, {0, 2, 3, 5, 7, 8, 10, 9}));
    QVERIFY(isMinor(8, {0, 2, 3, 5, 7, 8, 10, 0}));
    QVERIFY(!isMinor(8, {0, 2, 3, 5, 7, 8, 10, 9}));
    QVERIFY(!isMinor(7, {0, 2, 4, 5, 7, 8, 10}));
    QVERIFY(!isMinor(6, {0, 2, 3, 5, 7, 8}));
}

void ExpressionTest::resolvesParameters_data()
{
    QTest::addColumn<QByteArray>("parameters");
    QTest::addColumn<QString>("result");

    // The value of "sync" is true.
    const QByteArray sync = R"({"key":"sync","defaultValue":false},)";
    // The given value true wins over the default false, but the definition keeps its defaultValue
    // in the output.
    QTest::newRow("value before default")
        << sync + R"({"key":"a","b":{"expr":{"param":"sync"}}})"
        << R"([{"defaultValue":false,"key":"sync"},{"b":true,"key":"a"}])";
    // The condition reads sync although no definition of it is in the list: a given value is
    // enough.
    QTest::newRow("left out")
        << QByteArray(R"({"key":"a","availableWhen":{"eq":{"param":"sync","value":false}}})")
        << "[]";
    // Only the first variant applies, as sync is true. Its null removes the unit, and the list of
    // variants is gone from the result.
    QTest::newRow("variant") << QByteArray(R"({"key":"a","unit":"ms","variants":[
            {"when":{"eq":{"param":"sync","value":true}},"set":{"unit":null,"type":"choice"}},
            {"when":{"eq":{"param":"sync","value":false}},"set":{"type":"real"}}]})")
                             << R"([{"key":"a","type":"choice"}])";
    // A parameter that is unavailable is left out of the result but still supplies its default to
    // others. The variant is applied first, so b gets 2 from the named expression and not the
    // plain default 1.
    QTest::newRow("default of a variant") << QByteArray(R"({"key":"a","b":{"expr":{"param":"c"}}},
            {"key":"c","defaultValue":1,"availableWhen":{"expr":false},"variants":[
            {"set":{"defaultValue":{"expr":{"ref":"two"}}}}]})")
                                          << R"([{"b":2,"key":"a"}])";
    // A variant without a condition always applies, so these two collide even though both set
    // nothing.
    QTest::newRow("two variants") << QByteArray(R"({"key":"a","variants":[{"set":{}},{}]})")
                                  << "Overlapping metadata variants at a";
    QTest::newRow("same key") << sync + R"({"key":"sync"})"
                              << "Missing or duplicate metadata key";
    QTest::newRow("ring") << QByteArray(R"({"key":"a","defaultValue":{"expr":{"param":"b"}}},
                                           {"key":"b","defaultValue":{"expr":{"param":"a"}}})")
                          << "Cyclic metadata defaults at b";
    QTest::newRow("unknown") << QByteArray(R"({"key":"a","b":{"expr":{"param":"c"}}})")
                             << "Unknown metadata parameter: c";
}

void ExpressionTest::resolvesParameters()
{
    QFETCH(QByteArray, parameters);
    // Adds brackets of its own to make a list of the definitions; json() adds and removes another
    // pair around it.
    const QJsonArray definitions = json('[' + parameters + ']').toArray();
    const QJsonObject values{
        {"sync", true}
    },
        expressions{{"two", 2}};
    QTEST(resultOf([&] { return resolveParameters(definitions, values, expressions); }), "result");
}

void ExpressionTest::collectsParameterNames()
{
    const QJsonValue metadata = json(R"([{"eq":{"param":"type","value":1}},
        {"b":{"expr":{"add":[{"param":"min"},{"literal":{"param":"max"}}]}}}])");
    // The max inside the literal is data and not a reference, so it is not collected. A set is
    // compared, so the order of discovery does not matter.
    QCOMPARE(collectParamRefs(metadata), (QSet<QString>{"type", "min"}));
}

QTEST_GUILESS_MAIN(ExpressionTest)
#include "expression_test.moc"
