#include "model/pipes/expression.h"
#include "model/pipes/param_expressions.h"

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
};

namespace {

QJsonValue json(const QByteArray &text)
{
    return QJsonDocument::fromJson('[' + text + ']').array().first();
}

QByteArray text(const QJsonValue &value)
{
    const QByteArray list = QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact);
    return list.mid(1, list.size() - 2);
}

QJsonValue lookup(const QString &name)
{
    static const QJsonObject values = json(R"({
        "degreeCount": 12, "type": "Degree to Note",
        "@expr/last": {"subtract": [{"param": "degreeCount"}, 1]},
        "@expr/self": {"ref": "self"},
        "@expr/ring": {"choose": {"when": {"expr": {"ref": "ring"}}, "then": 1, "else": 2}}
    })")
                                          .toObject();
    return values.value(name);
}

// The result as JSON, or the reason why there is none.
template <typename Function> QString resultOf(Function function)
{
    try {
        return text(function());
    } catch (const std::runtime_error &error) {
        return error.what();
    }
}

} // namespace

void ExpressionTest::evaluates_data()
{
    QTest::addColumn<QByteArray>("expression");
    QTest::addColumn<QString>("result");

    const std::pair<const char *, const char *> rows[] = {
        {"5",                                                      "5"                                            },
        {R"([1,{"add":[1,1]}])",                                   R"([1,{"add":[1,1]}])"                         },
        {R"({"literal":{"add":[1,2]}})",                           R"({"add":[1,2]})"                             },
        {R"({"subtract":[{"param":"degreeCount"},1]})",            "11"                                           },
        {R"({"min":[{"ref":"last"},12]})",                         "11"                                           },
        {R"({"floorDivide":[-7,2]})",                              "-4"                                           },
        {R"({"mod":[-1,3]})",                                      "2"                                            },
        {R"({"equal":[{"add":[0.5,0.5]},1]})",                     "true"                                         },
        {R"({"and":[false,5]})",                                   "false"                                        },
        {R"({"choose":{"when":false,"then":1,"else":{}}})",        "1"                                            },
        {R"({"lookup":{"values":[5,6],"index":1}})",               "6"                                            },
        {R"({"format":{"template":"CC {0} Value","args":[7]}})",   R"("CC 7 Value")"                              },
        {R"({"format":{"template":"{0}{0}","args":["{1}",0.1]}})",
         R"("0.100000000000000010.10000000000000001")"                                                            },
        {"{}",                                                     "Expression must contain exactly one operation"},
        {R"({"and":[true,5]})",                                    "Expression requires a boolean"                },
        {R"({"or":[true,{"param":"x"}]})",                         "Unknown or valueless parameter: x"            },
        {R"({"ref":"x"})",                                         "Unknown expression reference: x"              },
        {R"({"lessThan":[1,"2"]})",                                "Expression requires a finite number"          },
        {R"({"multiply":[1e308,10]})",                             "Nonfinite expression result"                  },
        {R"({"floorDivide":[1,0]})",                               "Expression division by zero"                  },
        {R"({"mod":[4,-3]})",                                      "Expression modulo requires a positive divisor"},
        {R"({"power":[1,2]})",                                     "Unknown expression operation: power"          },
        {R"({"power":1})",                                         "Invalid binary expression: power"             },
        {R"({"choose":{"when":{},"then":1}})",                     "Invalid choose expression"                    },
        {R"({"lookup":{"values":[5,6],"index":2}})",               "Invalid expression lookup index"              },
        {R"({"lookup":{"values":[5,6],"index":0.5}})",             "Invalid expression lookup index"              },
        {R"({"format":{"template":"{0}","args":[null]}})",         "Invalid format argument"                      },
        {R"({"ref":"self"})",                                      "Expression nesting exceeds 64"                },
        {R"({"ref":"ring"})",                                      "Expression nesting exceeds 64"                },
    };
    for (const auto &[expression, result] : rows)
        QTest::newRow(expression) << QByteArray(expression) << QString(result);
}

void ExpressionTest::evaluates()
{
    QFETCH(QByteArray, expression);
    QTEST(resultOf([&] { return evaluate(json(expression), lookup); }), "result");
}

void ExpressionTest::judgesConditions_data()
{
    QTest::addColumn<QByteArray>("condition");
    QTest::addColumn<QString>("result");

    const std::pair<const char *, const char *> rows[] = {
        {"{}",                                                            "true"                         },
        {R"({"eq":{"param":"degreeCount","value":12}})",                  "true"                         },
        {R"({"in":{"param":"degreeCount","values":[7,8]}})",              "false"                        },
        {R"({"not":{"in":{"param":"degreeCount","values":[7,8]}}})",      "true"                         },
        {R"({"allOf":[]})",                                               "true"                         },
        {R"({"anyOf":[]})",                                               "false"                        },
        {R"({"allOf":[{},{"eq":{"param":"degreeCount","value":"12"}}]})", "false"                        },
        {R"({"anyOf":[{"expr":{"lessThan":[2,1]}},{}]})",                 "true"                         },
        {R"({"expr":1})",                                                 "Expression requires a boolean"},
        {R"({"eq":{"param":"type","value":1},"in":{}})",
         "Condition must contain exactly one operation"                                                  },
        {R"({"like":{}})",                                                "Unknown condition operation"  },
    };
    for (const auto &[condition, result] : rows)
        QTest::newRow(condition) << QByteArray(condition) << QString(result);
}

void ExpressionTest::judgesConditions()
{
    QFETCH(QByteArray, condition);
    const QJsonObject object = json(condition).toObject();
    QTEST(resultOf([&] { return QJsonValue(evaluateCondition(object, lookup)); }), "result");
}

void ExpressionTest::endsAtTheDeepestLevel()
{
    QJsonValue expression = 0;
    for (int level = 0; level < 64; ++level)
        expression = makeOpExpr("add", {1, expression});
    QCOMPARE(evaluate(expression, lookup), QJsonValue(64));
    QVERIFY_EXCEPTION_THROWN(evaluate(makeOpExpr("add", {1, expression}), lookup),
                             std::runtime_error);
}

void ExpressionTest::replacesWrappersAnywhere()
{
    const QJsonValue metadata = json(R"({"bounds":[0,{"expr":{"add":[1,2]}}],"key":"I"})");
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
        return text(QJsonObject{
            {"minimum", minimum},
            {"maximum", maximum}
        });
    };
    QTest::newRow("in either order") << 0 << "7BitMSB" << 10 << 3 << bounds(3, 10);
    QTest::newRow("lower bits of one coarse step")
        << 1 << "14Bit" << 100 << 127 << bounds(100, 127);
    QTest::newRow("lower bits above it") << 1 << "14Bit" << 200 << 300 << bounds(0, 127);
    QTest::newRow("lower bits alone") << 1 << "7BitLSB" << 5 << 90 << bounds(5, 90);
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
            return entry < 0 ? lookup(name) : QJsonValue(notes.value(entry, -1));
        });
    };
    QVERIFY(isMinor(7, {0, 2, 3, 5, 7, 8, 10, 9}));
    QVERIFY(isMinor(8, {0, 2, 3, 5, 7, 8, 10, 0}));
    QVERIFY(!isMinor(8, {0, 2, 3, 5, 7, 8, 10, 9}));
    QVERIFY(!isMinor(7, {0, 2, 4, 5, 7, 8, 10}));
    QVERIFY(!isMinor(6, {0, 2, 3, 5, 7, 8}));
}

QTEST_GUILESS_MAIN(ExpressionTest)
#include "expression_test.moc"
