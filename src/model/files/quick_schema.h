#pragma once

#include <QJsonObject>

#include <functional>

// A JSON Schema that only says yes or no, many times as fast as JsonSchema, which also says why.
// It knows the keywords that the preset schema uses; a schema with any other accepts nothing.
class QuickSchema
{
public:
    // References lead into "$defs", and not in a circle.
    explicit QuickSchema(const QJsonObject &schema);

    bool accepts(const QJsonValue &document) const { return m_rule(document); }

private:
    std::function<bool(const QJsonValue &)> m_rule;
};
