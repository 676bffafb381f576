#pragma once

#include <QJsonArray>
#include <QJsonObject>

#include <functional>

// Facts about a parameter that follow from other parameters of the same pipe, written as JSON:
// {"subtract": [{"param": "degreeCount"}, 1]}. The editor works them out; the parameter metadata
// carries them as they are, for other programs to work out.
namespace zxmetadata {

// The value of the parameter with this key, or the expression called N for "@expr/N"; undefined for
// an unknown name.
using Lookup = std::function<QJsonValue(const QString &name)>;

// Whatever cannot be worked out ends with a std::runtime_error that says why.
QJsonValue evaluate(const QJsonValue &expression, const Lookup &lookup);
bool evaluateCondition(const QJsonObject &condition, const Lookup &lookup); // {} is true
// Puts the result in the place of every {"expr": expression} in the value.
QJsonValue resolveValue(const QJsonValue &value, const Lookup &lookup);

[[noreturn]] void fail(const QString &reason);
bool requireBool(const QJsonValue &value);
double requireNumber(const QJsonValue &value);

} // namespace zxmetadata

QJsonObject makeParamExpr(const QString &key);
QJsonObject makeExprRef(const QJsonValue &expression); // the wrapper that resolveValue looks for
QJsonObject makeOpExpr(const QString &operation, const QJsonArray &operands);
QJsonObject makeChooseExpr(const QJsonObject &condition, const QJsonValue &thenValue,
                           const QJsonValue &elseValue);
