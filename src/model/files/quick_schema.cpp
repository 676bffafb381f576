/*
 * Turns a JSON Schema into one nested function that says yes or no to a document. Compiler walks
 * the schema once, makes a Rule for each keyword that sets one, and joins them with allOf; from
 * then on only the rules run. A keyword or reference that it doesn't know clears isComplete, and
 * the constructor then puts a rule in place that refuses everything. checkPresetSchema passes
 * refused documents on to the full validator, so a no from here costs time but is not the last
 * word.
 */
#include "model/files/quick_schema.h"

#include <QJsonArray>

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

namespace {

using Value = const QJsonValue &;
using Rule = std::function<bool(Value)>;

Rule always(bool verdict)
{
    return [verdict](Value) { return verdict; };
}

// An empty list accepts everything, as the empty schema {} must.
Rule allOf(std::vector<Rule> rules)
{
    return [rules = std::move(rules)](Value value) {
        return std::ranges::all_of(rules, [&](const Rule &rule) { return rule(value); });
    };
}

Rule oneOfValues(const QJsonArray &values)
{
    return [allowed = std::vector<QJsonValue>(values.begin(), values.end())](Value value) {
        return std::ranges::find(allowed, value) != allowed.end();
    };
}

// The names are looked up once, while compiling, so the rule itself carries only seven flags. The
// keyword holds either one name or a list of them; toArray() of a single string is empty, so the
// second test then finds nothing.
Rule ofType(Value names)
{
    const auto allows = [&](const QString &name) {
        return names == name || names.toArray().contains(name);
    };
    return [object = allows("object"), array = allows("array"), string = allows("string"),
            boolean = allows("boolean"), number = allows("number"), integer = allows("integer"),
            null = allows("null")](Value value) {
        // JSON has one type for all numbers: 3.0 passes as an integer, 3.5 doesn't. Below, a
        // string with half a surrogate pair is refused even where strings are allowed.
        if (value.isDouble())
            return number || (integer && value.toDouble() == std::floor(value.toDouble()));
        if (value.isString())
            return string && value.toString().isValidUtf16();
        return (object && value.isObject()) || (array && value.isArray()) ||
               (boolean && value.isBool()) || (null && value.isNull());
    };
}

// Values of other types pass, since "required" speaks of objects only; it takes "type" to refuse
// them.
Rule withMembers(const QStringList &names)
{
    return [names](Value value) {
        const QJsonObject object = value.toObject();
        return !value.isObject() ||
               std::ranges::all_of(names, [&](const auto &name) { return object.contains(name); });
    };
}

// A bound says nothing about values of another type.
constexpr struct {
    const char *keyword;
    // Lengths of strings are counted in code points, not UTF-16 units: an emoji stored as a
    // surrogate pair counts as 1.
    bool (*holds)(Value, double limit);
} bounds[] = {
    {"minimum",   [](Value v, double n) { return !v.isDouble() || v.toDouble() >= n; }                },
    {"maximum",   [](Value v, double n) { return !v.isDouble() || v.toDouble() <= n; }                },
    {"minItems",  [](Value v, double n) { return !v.isArray() || v.toArray().size() >= n; }           },
    {"maxItems",  [](Value v, double n) { return !v.isArray() || v.toArray().size() <= n; }           },
    {"minLength",
     [](Value v,              double n) { return !v.isString() || v.toString().toUcs4().size() >= n; }},
};

// These explain, or are read together with another keyword.
bool isNoRule(const QString &keyword)
{
    // "then" and "else" are compiled along with "if", and a definition only when a "$ref" leads to
    // it.
    static const QStringList keywords{"$comment", "$defs",    "$id",   "$schema", "description",
                                      "else",     "readOnly", "title", "then"};
    return keywords.contains(keyword) || keyword.startsWith("x-");
}

// Turns a schema into one function.
class Compiler
{
public:
    explicit Compiler(const QJsonObject &definitions) : m_definitions(definitions) {}

    Rule compile(Value schema)
    {
        // A schema can also be plain true or false. A missing one, such as an absent "else", is
        // undefined and counts as true.
        if (!schema.isObject())
            return always(schema.toBool(true));
        const QJsonObject object = schema.toObject();
        std::vector<Rule> rules;
        for (const QString &keyword : object.keys()) {
            if (!isNoRule(keyword))
                rules.push_back(compileKeyword(keyword, object));
        }
        return allOf(std::move(rules));
    }

    bool isComplete = true; // every keyword and reference was known

private:
    Rule compileKeyword(const QString &keyword, const QJsonObject &schema)
    {
        const QJsonValue argument = schema[keyword];
        if (keyword == "$ref")
            return reference(argument.toString());
        if (keyword == "type")
            return ofType(argument);
        if (keyword == "const" || keyword == "enum")
            return oneOfValues(keyword == "enum" ? argument.toArray() : QJsonArray() << argument);
        if (keyword == "required")
            return withMembers(argument.toVariant().toStringList());
        if (keyword == "properties")
            return properties(argument.toObject());
        // Needs its neighbour "properties", because the rule is only for members that are not
        // named there.
        if (keyword == "additionalProperties")
            return otherProperties(schema["properties"].toObject(), compile(argument));
        if (keyword == "items")
            return items(compile(argument));
        if (keyword == "allOf")
            return allOf(compileEach(argument.toArray()));
        if (keyword == "if")
            return condition(compile(argument), compile(schema["then"]), compile(schema["else"]));
        return bound(keyword, argument.toDouble());
    }

    std::vector<Rule> compileEach(const QJsonArray &schemas)
    {
        std::vector<Rule> rules;
        for (const QJsonValue schema : schemas)
            rules.push_back(compile(schema));
        return rules;
    }

    Rule reference(const QString &pointer)
    {
        // Takes what follows the second slash: "#/$defs/pipe" gives "pipe". An unknown name still
        // compiles, to a rule that accepts everything, but by then isComplete is false and the
        // constructor drops the result.
        const QString name = pointer.section('/', 2);
        isComplete &= pointer.startsWith("#/$defs/") && m_definitions.contains(name);
        // The name is entered only after its definition has been compiled, which is why
        // definitions must not lead back to themselves. Later references get a copy of the
        // finished rule.
        if (!m_compiled.contains(name))
            m_compiled[name] = compile(m_definitions[name]);
        return m_compiled[name];
    }

    Rule bound(const QString &keyword, double limit)
    {
        for (const auto &[known, holds] : bounds) {
            if (keyword == known)
                return [holds = holds, limit](Value value) { return holds(value, limit); };
        }
        isComplete = false;
        return always(false);
    }

    // A named member may be absent; that is for "required" to refuse. Values that are no objects
    // give an empty one here and pass.
    Rule properties(const QJsonObject &schemas)
    {
        std::vector<std::pair<QString, Rule>> rules;
        for (const QString &name : schemas.keys())
            rules.emplace_back(name, compile(schemas[name]));
        return [rules = std::move(rules)](Value value) {
            return std::ranges::all_of(rules, [object = value.toObject()](const auto &named) {
                const QJsonValue member = object[named.first];
                return member.isUndefined() || named.second(member);
            });
        };
    }

    // With "a" named, the document {"a": 1, "b": 2} has only the 2 checked against the rule.
    static Rule otherProperties(const QJsonObject &named, const Rule &rule)
    {
        return [named, rule](Value value) {
            const QJsonObject object = value.toObject();
            return std::ranges::all_of(object.keys(), [&](const QString &name) {
                return named.contains(name) || rule(object[name]);
            });
        };
    }

    static Rule items(Rule rule)
    {
        return [rule = std::move(rule)](Value value) {
            const QJsonArray array = value.toArray();
            // The algorithm takes its predicate by value; passing a reference saves copying the
            // nested rule.
            return std::all_of(array.begin(), array.end(), std::cref(rule));
        };
    }

    static Rule condition(Rule test, Rule then, Rule otherwise)
    {
        return [test = std::move(test), then = std::move(then), otherwise = std::move(otherwise)](
                   Value value) { return test(value) ? then(value) : otherwise(value); };
    }

    const QJsonObject m_definitions;
    std::map<QString, Rule> m_compiled; // the definitions that were referred to
};

} // namespace

QuickSchema::QuickSchema(const QJsonObject &schema)
{
    Compiler compiler(schema["$defs"].toObject());
    m_rule = compiler.compile(schema);
    if (!compiler.isComplete)
        m_rule = always(false);
}
