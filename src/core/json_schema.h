#pragma once

#include "core/result.h"

#include <memory>

// Why a document was not accepted.
struct SchemaFailure {
    enum Step { Parsing, Compiling, Validating, BrokenRule } step;
    QString message;
    // Of a broken rule: its name, and the place in the document as a JSON pointer.
    QString keyword = {}, path = {};
};

// A compiled JSON Schema, of the draft that it names.
class JsonSchema
{
public:
    explicit JsonSchema(const QByteArray &schemaText);
    ~JsonSchema();

    Result<void, SchemaFailure> check(const QByteArray &json) const;

private:
    struct Compiled;
    std::unique_ptr<const Compiled> m_compiled; // null: the schema is no good
    QString m_compileError;
};
