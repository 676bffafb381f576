/*
 * Reads members leniently and remembers the first problem: a bad member yields an empty or zero
 * value, so a handler can read on and ask for the refusal once. The same comparison of revisions
 * serves before an edit to detect a conflict and after it to prove a change.
 */
#include "automation/edit_request.h"

#include "base/finish_editing.h"
#include "model/document/pipeline_model.h"

int apiRevision(const PipelineModel &document) { return static_cast<int>(document.getVersion()); }

// The revision is read on construction, so a bad expectedRevision is reported ahead of any other
// member.
EditRequest::EditRequest(const PipelineModel &document, const QJsonObject &body,
                         const QStringList &identifying)
    : m_document(document), m_body(body), m_identifying(identifying),
      m_expectedRevision(number("expectedRevision"))
{}

int EditRequest::number(const QString &key)
{
    const std::optional<int> number = apiReadNonNegativeInt(m_body.value(key));
    require(number.has_value(), notNonNegativeText(key));
    m_body[key] = number.value_or(0); // A refusal repeats a number, even if a text came.
    return number.value_or(0);
}

bool EditRequest::flag(const QString &key)
{
    return member(key, QJsonValue::Bool, "a boolean").toBool();
}

QString EditRequest::text(const QString &key)
{
    return member(key, QJsonValue::String, "a string").toString();
}

QJsonArray EditRequest::array(const QString &key)
{
    return member(key, QJsonValue::Array, "an array").toArray();
}

QJsonObject EditRequest::object(const QString &key)
{
    return member(key, QJsonValue::Object, "an object").toObject();
}

QJsonValue EditRequest::member(const QString &key, QJsonValue::Type type, const char *typeName)
{
    const QJsonValue value = m_body.value(key);
    // An absent member has the type Undefined and is refused like one of a wrong type.
    require(value.type() == type, QString("%1 must be %2.").arg(key, typeName));
    return value;
}

void EditRequest::require(bool holds, const QString &otherwise)
{
    if (!holds && m_problem.isEmpty())
        m_problem = otherwise;
}

std::optional<ApiReply> EditRequest::refusal() const
{
    // Comes first because a bad expectedRevision was replaced by 0 and must not be compared.
    if (!m_problem.isEmpty())
        return badRequest(m_problem);
    if (!isRevisionPast())
        return {};
    return refuse("Revision mismatch.", HttpStatus::Conflict)
        .with("expectedRevision", m_expectedRevision);
}

std::optional<ApiReply> EditRequest::refusalAfterTyping(bool changesDescription) const
{
    // If the client expects revision 7 and the typing makes it 8, the refusal below reports a
    // conflict.
    takeOverTyping(changesDescription);
    return refusal();
}

ApiReply EditRequest::refuse(const QString &text, HttpStatus status) const
{
    ApiReply reply = apiError(status, text).with("revision", apiRevision(m_document));
    for (const QString &key : m_identifying)
        reply.body[key] = m_body[key];
    return reply;
}

ApiReply EditRequest::succeed(const QJsonObject &members) const
{
    return apiOk(members).with("revision", apiRevision(m_document));
}

bool EditRequest::isRevisionPast() const
{
    // Any difference counts, so a number ahead of the document's is refused as well.
    return m_document.getVersion() != static_cast<std::size_t>(m_expectedRevision);
}
