/*
 * Works out which parameter definitions apply to a set of values, and what they look like then.
 * resolveParameters makes one Resolver, skips definitions whose condition does not hold, and in
 * the others merges the matching variant and resolves the expressions. Conditions and expressions
 * get their names through Resolver::find, which may have to work out another parameter's default
 * and so come back to itself. Finished defaults are kept for reuse, and those in progress are
 * tracked to detect cycles.
 */
#include "model/pipes/parameter_resolver.h"

#include "model/pipes/expression.h"

#include <QHash>

#include <optional>

namespace zxmetadata {
namespace {

class Resolver
{
public:
    Resolver(const QJsonArray &parameters, const QJsonObject &values,
             const QJsonObject &expressions);

    bool isAvailable(const QJsonObject &definition);
    QJsonObject resolve(QJsonObject definition);

private:
    QJsonValue find(const QString &name);
    QJsonValue defaultOf(const QString &key);
    // The only variant that holds, of those that set `member` (or anything); empty for none.
    QJsonObject variant(const QJsonObject &definition, const QString &member,
                        const char *overlapping);

    const QJsonObject m_values, m_expressions;
    QHash<QString, QJsonObject> m_definitions;
    QHash<QString, QJsonValue> m_defaults; // worked out so far
    QSet<QString> m_pending;               // being worked out
    // Captures `this`, so a copy of a Resolver would still look names up in the original.
    const Lookup m_lookup = [this](const QString &name) { return find(name); };
};

Resolver::Resolver(const QJsonArray &parameters, const QJsonObject &values,
                   const QJsonObject &expressions)
    : m_values(values), m_expressions(expressions)
{
    // All definitions are stored before any is resolved, so that a default may refer to a
    // parameter further on in the array.
    for (const QJsonValue &parameter : parameters) {
        const QString key = parameter["key"].toString();
        if (key.isEmpty() || m_definitions.contains(key))
            fail("Missing or duplicate metadata key");
        m_definitions.insert(key, parameter.toObject());
    }
}

QJsonValue Resolver::find(const QString &name)
{
    const QString expressionPrefix = "@expr/";
    if (name.startsWith(expressionPrefix))
        return m_expressions.value(name.mid(expressionPrefix.size()));
    // A given value wins, even a null one, and the default is then not worked out at all.
    if (m_values.contains(name))
        return m_values[name];
    // defaultOf may add other defaults to the hash while it runs; its result is complete before
    // the insertion starts.
    if (!m_defaults.contains(name))
        m_defaults.insert(name, defaultOf(name));
    return m_defaults[name];
}

QJsonValue Resolver::defaultOf(const QString &key)
{
    if (!m_definitions.contains(key))
        fail("Unknown metadata parameter: " + key);
    // If A's default needs B and B's needs A, the lookup meets A again while it is still pending.
    if (m_pending.contains(key))
        fail("Cyclic metadata defaults at " + key);
    m_pending.insert(key);
    const QJsonObject definition = m_definitions[key];
    // Looks only at variants that set the default. The conditions of others may depend on this
    // very parameter and would be taken for a cycle.
    const QJsonObject changes =
        variant(definition, "defaultValue", "Overlapping default variants at ");
    const QJsonObject &source = changes.isEmpty() ? definition : changes;
    const QJsonValue value = resolveValue(source["defaultValue"], m_lookup);
    m_pending.remove(key);
    return value;
}

QJsonObject Resolver::variant(const QJsonObject &definition, const QString &member,
                              const char *overlapping)
{
    std::optional<QJsonObject> found;
    const QJsonArray variants = definition["variants"].toArray();
    for (const QJsonValue &variant : variants) {
        const QJsonObject changes = variant["set"].toObject();
        // Has to come before the condition is evaluated, since evaluating it can start further
        // default lookups.
        if (!member.isEmpty() && !changes.contains(member))
            continue;
        if (!evaluateCondition(variant["when"].toObject(), m_lookup))
            continue;
        // Two variants that hold at once are an error; their order does not decide between them.
        if (found)
            fail(overlapping + definition["key"].toString());
        found = changes;
    }
    return found.value_or(QJsonObject());
}

bool Resolver::isAvailable(const QJsonObject &definition)
{
    return evaluateCondition(definition["availableWhen"].toObject(), m_lookup);
}

QJsonObject Resolver::resolve(QJsonObject definition)
{
    // The empty name admits every variant, whatever it sets.
    const QJsonObject changes = variant(definition, {}, "Overlapping metadata variants at ");
    for (auto change = changes.begin(); change != changes.end(); ++change) {
        // Null takes a member away: a variant that sets "maximum" to null leaves the definition
        // without a maximum.
        if (change.value().isNull())
            definition.remove(change.key());
        else
            definition.insert(change.key(), change.value());
    }
    // Both have done their work and are removed before resolveValue, so that their conditions are
    // not resolved as if they were values.
    definition.remove("availableWhen");
    definition.remove("variants");
    return resolveValue(definition, m_lookup).toObject();
}

} // namespace

QJsonArray resolveParameters(const QJsonArray &parameters, const QJsonObject &values,
                             const QJsonObject &expressions)
{
    // One resolver serves all parameters, so each default is worked out at most once. The result
    // keeps the order of the input.
    Resolver resolver(parameters, values, expressions);
    QJsonArray resolved;
    for (const QJsonValue &parameter : parameters) {
        const QJsonObject definition = parameter.toObject();
        if (resolver.isAvailable(definition))
            resolved << resolver.resolve(definition);
    }
    return resolved;
}

QSet<QString> collectParamRefs(const QJsonValue &value)
{
    QSet<QString> keys;
    if (value.isArray()) {
        const QJsonArray elements = value.toArray();
        for (const QJsonValue &element : elements)
            keys |= collectParamRefs(element);
    }
    // For an array or a plain value this is an empty object, so the steps below add nothing.
    const QJsonObject object = value.toObject();
    // What stands beside or within a literal is data, so a "param" in there is no reference.
    if (object.contains("literal"))
        return {};
    if (object["param"].isString())
        keys << object["param"].toString();
    // Goes on into all members, so references in nested operands are found too: {"eq": {"param":
    // "type", "value": 3}} gives "type".
    for (const QJsonValue &member : object)
        keys |= collectParamRefs(member);
    return keys;
}

} // namespace zxmetadata
