/*
 * Compiles a schema once and checks any number of documents against it, turning exceptions and
 * violations into a SchemaFailure. A schema that fails to compile leaves only its error, which
 * each later check returns. Otherwise a document is parsed and validated up to the first
 * violation, which is narrowed down to its most telling detail and worded with help from the
 * schema's own text.
 */
#include "core/json_schema.h"

// The validator costs half a minute to compile: no other file includes it.
#include <jsoncons/json.hpp>
#include <jsoncons_ext/jsonschema/jsonschema.hpp>

namespace {

namespace jsonschema = jsoncons::jsonschema;
// Keeps the order of members, and so the order in which the rules are checked.
using Json = jsoncons::ojson;

// The deepest place in the document says the most.
const jsonschema::validation_message &mostSpecific(const jsonschema::validation_message &message)
{
    // Length of the pointer stands for depth: "/tracks/0" has 9 characters and beats "/tracks"
    // with 7.
    const auto depth = [](const jsonschema::validation_message &m) {
        return m.instance_location().string().size();
    };
    const jsonschema::validation_message *best = &message;
    for (const jsonschema::validation_message &detail : message.details()) {
        const jsonschema::validation_message &candidate = mostSpecific(detail);
        // On a tie the detail wins over the message that contains it, and a later detail over an
        // earlier one.
        if (depth(candidate) >= depth(*best))
            best = &candidate;
    }
    return *best;
}

// The validator's own message names only the wrong value or member, or not even that.
std::string explain(const jsonschema::validation_message &violation, const Json &schema)
{
    if (violation.keyword() == "false")
        return ": the values beside it rule it out.";
    const std::string rule = violation.schema_location().fragment();
    std::string sentence;
    // Builds one list: "sine" and "saw" become " Valid are: sine, saw", and the full stop comes at
    // the return. With no entries the sentence stays empty.
    const auto add = [&sentence](const std::string &valid) {
        sentence += (sentence.empty() ? " Valid are: " : ", ") + valid;
    };
    if (violation.keyword() == "enum") {
        for (const Json &value : jsoncons::jsonpointer::get(schema, rule).array_range())
            add(value.as<std::string>());
    } else if (violation.keyword() == "additionalProperties") {
        // Cuts off the keyword to reach the schema object around it:
        // "/properties/a/additionalProperties" gives "/properties/a". At the root an empty pointer
        // is left, which means the whole schema.
        const std::string parent = rule.substr(0, rule.rfind('/'));
        const Json &object = jsoncons::jsonpointer::get(schema, parent);
        if (object.contains("properties")) {
            for (const auto &member : object["properties"].object_range()) {
                // The mere presence of "readOnly" hides a member, whatever its value.
                if (!member.value().is_object() || !member.value().contains("readOnly"))
                    add(member.key());
            }
        }
    }
    return sentence.empty() ? sentence : sentence + '.';
}

SchemaFailure describe(const jsonschema::validation_message &violation, const Json &schema)
{
    const std::string message = violation.message() + explain(violation, schema);
    return {SchemaFailure::BrokenRule, QString::fromStdString(message),
            QString::fromStdString(violation.keyword()),
            QString::fromStdString(violation.instance_location().string())};
}

} // namespace

struct JsonSchema::Compiled {
    // Kept beside the compiled form because explain() looks up the broken rule in it.
    Json text;
    jsonschema::json_schema<Json> schema;
};

JsonSchema::JsonSchema(const QByteArray &schemaText)
{
    try {
        const Json text = Json::parse(schemaText.toStdString());
        m_compiled = std::make_unique<Compiled>(Compiled{text, jsonschema::make_json_schema(text)});
    } catch (const std::exception &exception) {
        m_compileError = exception.what();
    }
}

JsonSchema::~JsonSchema() = default;

Result<void, SchemaFailure> JsonSchema::check(const QByteArray &json) const
{
    if (!m_compiled)
        return failed(SchemaFailure{SchemaFailure::Compiling, m_compileError});
    // Tells the handler below which stage threw.
    SchemaFailure::Step step = SchemaFailure::Parsing;
    try {
        const Json document = Json::parse(json.toStdString());
        step = SchemaFailure::Validating;
        Result<void, SchemaFailure> result;
        m_compiled->schema.validate(document, [&](const jsonschema::validation_message &violation) {
            result = failed(describe(mostSpecific(violation), m_compiled->text));
            // Without this, a later violation would overwrite the first.
            return jsonschema::walk_result::abort;
        });
        return result;
    } catch (const std::exception &exception) {
        return failed(SchemaFailure{step, exception.what()});
    }
}
