#pragma once

#include "automation/api_values.h"

#include <QJsonArray>

class PipelineModel;

int apiRevision(const PipelineModel &document);

// The body of a request that may change the document. Its "expectedRevision" proves that the client
// edits what it has read. A handler reads all its members, then asks once for the refusal: the
// first member that was not as it must be.
class EditRequest
{
public:
    // Refusals repeat the `identifying` members, which say what the request is about.
    EditRequest(const PipelineModel &document, const QJsonObject &body,
                const QStringList &identifying = {});

    int number(const QString &key); // not negative
    bool flag(const QString &key);
    QString text(const QString &key);
    QJsonArray array(const QString &key);
    QJsonObject object(const QString &key);
    void require(bool holds, const QString &otherwise);

    // The reply to a bad member, else to another revision than the document's; none if all is well.
    std::optional<ApiReply> refusal() const;
    // Also refuses a target that the document does not have, once members and revision are good.
    template <typename Target> std::optional<ApiReply> refusal(const Result<Target> &target) const
    {
        if (const auto earlier = refusal())
            return earlier;
        return target ? std::nullopt : std::optional(refuse(target.error()));
    }
    // Takes over what a user has typed so far, which may be an edit and make another revision. So
    // it is asked last, right before the change: a request that is bad anyway changes nothing.
    std::optional<ApiReply> refusalAfterTyping(bool changesDescription) const;
    // The reply to a well-formed request that the document cannot fulfil.
    ApiReply refuse(const QString &text, HttpStatus status = HttpStatus::BadRequest) const;
    ApiReply succeed(const QJsonObject &members) const; // with the revision after the edit
    bool isRevisionPast() const; // The document has changed since the expected one.

private:
    QJsonValue member(const QString &key, QJsonValue::Type type, const char *typeName);

    const PipelineModel &m_document;
    QJsonObject m_body;
    const QStringList m_identifying;
    QString m_problem;
    const int m_expectedRevision; // last: reading it uses the members above
};
