/*
 * Evaluates small expressions and conditions written as JSON, and builds them. A plain value
 * stands for itself, while an object holds a single operation, with its name as key and its
 * operand as value. Evaluation walks these recursively and asks the caller's Lookup for parameters
 * and named expressions. Malformed input ends in an exception from fail, so callers of evaluate,
 * evaluateCondition and resolveValue must be ready to catch it. The make functions at the end only
 * assemble JSON; mistakes in it surface on evaluation.
 */
#include "model/pipes/expression.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace zxmetadata {
namespace {

constexpr int maxLevel = 64;

// Rounds down, not towards zero: -7 by 2 gives -4.
QJsonValue floorDivide(double a, double b)
{
    if (b == 0)
        fail("Expression division by zero");
    return std::floor(a / b);
}

// The result lies from 0 up to but not including b, also for a negative a, where fmod alone would
// be negative: for -7 and 3, fmod gives -1, adding 3 gives 2, and the outer fmod leaves 2.
QJsonValue modulo(double a, double b)
{
    if (b <= 0)
        fail("Expression modulo requires a positive divisor");
    return std::fmod(std::fmod(a, b) + b, b);
}

struct NumberOperation {
    const char *name;
    QJsonValue (*apply)(double, double);
};

// clang-format off
constexpr NumberOperation numberOperations[] = {
    {"lessThan",    [](double a, double b) -> QJsonValue { return a < b; }},
    {"lessOrEqual", [](double a, double b) -> QJsonValue { return a <= b; }},
    {"add",         [](double a, double b) -> QJsonValue { return a + b; }},
    {"subtract",    [](double a, double b) -> QJsonValue { return a - b; }},
    {"multiply",    [](double a, double b) -> QJsonValue { return a * b; }},
    {"floorDivide", floorDivide},
    {"mod",         modulo},
    {"min",         [](double a, double b) -> QJsonValue { return std::min(a, b); }},
    {"max",         [](double a, double b) -> QJsonValue { return std::max(a, b); }},
};
// clang-format on

QJsonValue binaryResult(const QString &name, const QJsonValue &a, const QJsonValue &b)
{
    // Compares values of any type without converting them, so 1 and "1" differ.
    if (name == "equal")
        return a == b;
    // Both operands are already evaluated here, but the second is not checked for being a boolean
    // when the first settles the result. The same goes for "or".
    if (name == "and")
        return requireBool(a) && requireBool(b);
    if (name == "or")
        return requireBool(a) || requireBool(b);
    for (const NumberOperation &operation : numberOperations) {
        if (name != operation.name)
            continue;
        const double left = requireNumber(a);
        const QJsonValue result = operation.apply(left, requireNumber(b));
        // Finite operands can still overflow, as in 1e308 times 10, and JSON has no infinity.
        // Comparisons return booleans and skip this.
        if (result.isDouble() && !std::isfinite(result.toDouble()))
            fail("Nonfinite expression result");
        return result;
    }
    fail("Unknown expression operation: " + name);
}

QString argumentText(const QJsonValue &argument)
{
    switch (argument.type()) {
    case QJsonValue::String:
        return argument.toString();
    case QJsonValue::Bool:
        return argument.toBool() ? "true" : "false";
    case QJsonValue::Double:
        // 17 digits are enough to tell any two doubles apart, and 'g' still writes 3 as "3".
        return QString::number(argument.toDouble(), 'g', 17);
    default:
        // Null, arrays and objects have no text form here.
        fail("Invalid format argument");
    }
}

// One run over an expression. The level counts through conditions and named expressions as well, so
// that a ring of them ends.
class Evaluation
{
public:
    // Keeps a reference only, so the lookup must outlive the evaluation.
    explicit Evaluation(const Lookup &lookup) : m_lookup(lookup) {}

    QJsonValue value(const QJsonValue &expression, int level) const;
    bool holds(const QJsonObject &condition, int level) const; // `level` is that of its expressions

private:
    QJsonValue literal(const QJsonValue &operand, int) const { return operand; }
    QJsonValue named(const QJsonValue &operand, int level) const;
    QJsonValue param(const QJsonValue &operand, int level) const;
    QJsonValue choice(const QJsonValue &operand, int level) const;
    QJsonValue element(const QJsonValue &operand, int level) const;
    QJsonValue text(const QJsonValue &operand, int level) const;

    // These operations receive their operand unevaluated, which lets literal return an object as
    // it is and choose leave a branch alone. Binary operations are not in the table.
    struct Operation {
        const char *name;
        QJsonValue (Evaluation::*apply)(const QJsonValue &operand, int level) const;
    };
    static const Operation operations[];

    const Lookup &m_lookup;
};

constexpr Evaluation::Operation Evaluation::operations[] = {
    {"literal", &Evaluation::literal},
    {"ref",     &Evaluation::named  },
    {"param",   &Evaluation::param  },
    {"choose",  &Evaluation::choice },
    {"lookup",  &Evaluation::element},
    {"format",  &Evaluation::text   },
};

QJsonValue Evaluation::value(const QJsonValue &expression, int level) const
{
    // Levels 0 to 64 pass. The check comes before all else, so even a plain value at level 65
    // fails.
    if (level > maxLevel)
        fail(QStringLiteral("Expression nesting exceeds %1").arg(maxLevel));
    // Arrays come back as they are too; expressions inside them are not evaluated.
    if (!expression.isObject())
        return expression;

    const QJsonObject object = expression.toObject();
    if (object.size() != 1)
        fail("Expression must contain exactly one operation");
    const QString name = object.begin().key();
    const QJsonValue operand = object.begin().value();
    for (const Operation &operation : operations) {
        // The level is raised here, so the handlers pass on the one they get.
        if (name == operation.name)
            return (this->*operation.apply)(operand, level + 1);
    }

    // A value that is no array turns into an empty one and fails the size check.
    const QJsonArray operands = operand.toArray();
    if (operands.size() != 2)
        fail("Invalid binary expression: " + name);
    // Evaluated in a statement of its own because C++ leaves the order of arguments open; this way
    // the left operand's error comes first.
    const QJsonValue first = value(operands[0], level + 1);
    return binaryResult(name, first, value(operands[1], level + 1));
}

QJsonValue Evaluation::named(const QJsonValue &operand, int level) const
{
    if (!operand.isString())
        fail("Expression reference must be a name");
    // The prefix separates named expressions from parameter keys, as both go through the same
    // lookup. Two names that refer to each other raise the level on each turn until the limit
    // stops them.
    const QJsonValue expression = m_lookup("@expr/" + operand.toString());
    if (expression.isUndefined())
        fail("Unknown expression reference: " + operand.toString());
    return value(expression, level);
}

QJsonValue Evaluation::param(const QJsonValue &operand, int) const
{
    if (!operand.isString())
        fail("Parameter reference must be a key");
    const QJsonValue found = m_lookup(operand.toString());
    if (found.isUndefined())
        fail("Unknown or valueless parameter: " + operand.toString());
    // Returned as found, without evaluating it as an expression.
    return found;
}

QJsonValue Evaluation::choice(const QJsonValue &operand, int level) const
{
    const QJsonObject choose = operand.toObject();
    if (!choose.contains("when") || !choose.contains("then") || !choose.contains("else"))
        fail("Invalid choose expression");
    // Only the chosen branch is evaluated, so a condition can guard a division whose divisor may
    // be 0.
    const bool condition = holds(choose["when"].toObject(), level);
    return value(choose[condition ? "then" : "else"], level);
}

QJsonValue Evaluation::element(const QJsonValue &operand, int level) const
{
    const QJsonObject lookup = operand.toObject();
    // The list may itself be an expression, such as a reference to a shared table, but the element
    // picked from it is returned unevaluated.
    const QJsonValue values = value(lookup["values"], level);
    const double index = requireNumber(value(lookup["index"], level));
    const QJsonArray elements = values.toArray();
    // With three elements 0, 1 and 2 are valid; 3, -1 and 1.5 fail.
    if (index < 0 || index >= elements.size() || index != std::floor(index))
        fail("Invalid expression lookup index");
    return elements[static_cast<int>(index)];
}

QJsonValue Evaluation::text(const QJsonValue &operand, int level) const
{
    const QJsonObject format = operand.toObject();
    if (!format["template"].isString() || !format["args"].isArray())
        fail("Invalid format expression");
    QString text = format["template"].toString();
    const QJsonArray arguments = format["args"].toArray();
    // The template "{0}-{1}" with 3 and true gives "3-true". A placeholder without an argument
    // stays in the text.
    for (int i = 0; i < arguments.size(); ++i)
        text.replace(QStringLiteral("{%1}").arg(i), argumentText(value(arguments[i], level)));
    return text;
}

bool Evaluation::holds(const QJsonObject &condition, int level) const
{
    // No condition means no restriction.
    if (condition.isEmpty())
        return true;
    if (condition.size() != 1)
        fail("Condition must contain exactly one operation");

    const QString name = condition.begin().key();
    const QJsonValue operand = condition.begin().value();
    const auto operandHolds = [this, level](const QJsonValue &inner) {
        return holds(inner.toObject(), level);
    };
    if (name == "expr")
        return requireBool(value(operand, level));
    // Unlike in param, an undefined lookup result raises no error in "eq" and "in"; it is simply
    // compared.
    if (name == "eq")
        return m_lookup(operand["param"].toString()) == operand["value"];
    if (name == "in")
        return operand["values"].toArray().contains(m_lookup(operand["param"].toString()));
    if (name == "not")
        return !operandHolds(operand);
    const QJsonArray operands = operand.toArray();
    // An empty list holds for allOf and fails for anyOf. Both stop at the first operand that
    // settles the result, so later ones may go unevaluated.
    if (name == "allOf")
        return std::all_of(operands.begin(), operands.end(), operandHolds);
    if (name == "anyOf")
        return std::any_of(operands.begin(), operands.end(), operandHolds);
    fail("Unknown condition operation");
}

} // namespace

QJsonValue evaluate(const QJsonValue &expression, const Lookup &lookup)
{
    return Evaluation(lookup).value(expression, 0);
}

bool evaluateCondition(const QJsonObject &condition, const Lookup &lookup)
{
    return Evaluation(lookup).holds(condition, 0);
}

// Copies a JSON tree and replaces each expr wrapper with its result: {"max": {"expr": {"add": [1,
// 2]}}} becomes {"max": 3}. Results are not searched for further wrappers.
QJsonValue resolveValue(const QJsonValue &value, const Lookup &lookup)
{
    if (value.isArray()) {
        QJsonArray resolved;
        const QJsonArray elements = value.toArray();
        for (const QJsonValue &element : elements)
            resolved.append(resolveValue(element, lookup));
        return resolved;
    }
    if (!value.isObject())
        return value;

    const QJsonObject object = value.toObject();
    if (object.contains("expr")) {
        // Other members beside expr would be lost with the wrapper, so they are refused.
        if (object.size() != 1)
            fail("Expression wrapper must contain only expr");
        return evaluate(object["expr"], lookup);
    }
    QJsonObject resolved;
    for (auto member = object.begin(); member != object.end(); ++member)
        resolved.insert(member.key(), resolveValue(member.value(), lookup));
    return resolved;
}

void fail(const QString &reason) { throw std::runtime_error(reason.toStdString()); }

bool requireBool(const QJsonValue &value)
{
    // Numbers are not converted: 0 and 1 fail here.
    if (!value.isBool())
        fail("Expression requires a boolean");
    return value.toBool();
}

double requireNumber(const QJsonValue &value)
{
    if (!value.isDouble() || !std::isfinite(value.toDouble()))
        fail("Expression requires a finite number");
    return value.toDouble();
}

} // namespace zxmetadata

QJsonObject makeParamExpr(const QString &key)
{
    return {
        {"param", key}
    };
}

// Builds the wrapper that resolveValue replaces and that also serves as a condition. It is not the
// "ref" operation, which takes a name.
QJsonObject makeExprRef(const QJsonValue &expression)
{
    return {
        {"expr", expression}
    };
}

// Evaluation accepts exactly two operands for binary operations; the count is not checked here.
QJsonObject makeOpExpr(const QString &operation, const QJsonArray &operands)
{
    return {
        {operation, operands}
    };
}

// Takes a condition, not an expression; makeExprRef turns a boolean expression into one.
QJsonObject makeChooseExpr(const QJsonObject &condition, const QJsonValue &thenValue,
                           const QJsonValue &elseValue)
{
    const QJsonObject choose{
        {"when", condition},
        {"then", thenValue},
        {"else", elseValue}
    };
    return {
        {"choose", choose}
    };
}
