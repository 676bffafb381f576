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

    // For a bad member, else for another revision than the document's.
    std::optional<ApiReply> refusal() const;
    // The same, else for a target that the document does not have.
    template <typename Target> std::optional<ApiReply> refusal(const Result<Target> &target) const
    {
        return target || refusal() ? refusal() : refuse(target.error());
    }
    // For what the request asks of the document, after its form was accepted.
    ApiReply refuse(const QString &text, HttpStatus status = HttpStatus::BadRequest) const;
    ApiReply succeed(const QJsonObject &members) const; // with the revision after the edit
    bool isRevisionPast() const; // The document has changed since the expected one.

private:
    QJsonValue member(const QString &key, QJsonValue::Type type, const char *typeName);

    const PipelineModel &m_document;
    QJsonObject m_body;
    const QStringList m_identifying;
    QString m_problem;
    const int m_expectedRevision;
};
