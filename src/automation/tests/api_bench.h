/*
 * Gives the API tests a workbench to call handlers on and a short notation for JSON and presets. A
 * test passes text with single quotes, body() turns it into a request with the present revision,
 * and the handler works on the bench through the editor. COMPARE_REPLY then checks status and
 * body, where includes() lets a test name only the members it cares about. rows() renders the
 * document as text for comparison.
 */
#pragma once

#include "automation/api_editor.h"
#include "automation/edit_request.h"
#include "automation/preset_patch.h"
#include "model/pipes/pipe_json.h"
#include "testing/preset_rows.h"

#include <QJsonDocument>
#include <QtTest>

// JSON with ' in place of "; a ` stays a " inside of a text.
inline QByteArray jsonText(QByteArray text) { return text.replace('\'', '"').replace('`', "\\\""); }

// The brackets make an array of the text, as a JSON document takes no bare value everywhere;
// element 0 is then the value itself. So "42" or "null" can be given as well as an object.
inline QJsonValue json(const QByteArray &text)
{
    const QJsonDocument document = QJsonDocument::fromJson('[' + jsonText(text) + ']');
    // Ends the whole test program, since a text that doesn't parse is a mistake in the test and
    // not a failed expectation.
    if (document.isNull())
        qFatal("Not JSON: %s", text.constData());
    return document[0];
}

// Whether all that is expected is there; objects may have more members.
inline bool includes(const QJsonValue &value, const QJsonValue &expected)
{
    // Arrays need the same length and order, but their elements are compared by includes() again.
    // The isArray() check matters for an expected []: toArray() makes an empty array of other
    // values too, which would then match.
    if (expected.isArray())
        return std::ranges::equal(value.toArray().toVariantList(),
                                  expected.toArray().toVariantList(), includes,
                                  QJsonValue::fromVariant, QJsonValue::fromVariant) &&
               value.isArray();
    // Plain values must be equal in type as well: "3" doesn't match 3.
    if (!expected.isObject())
        return value == expected;
    // A missing member is undefined and differs even from an expected null. An expected {} has no
    // keys and so matches whatever is there, which tests use to skip an element of a list.
    return std::ranges::all_of(expected.toObject().keys(), [&](const QString &key) {
        return includes(value[key], expected[key]);
    });
}

// Binds the reply once, so a handler with side effects runs a single time although the result is
// used repeatedly. QVERIFY2 returns from the calling function on failure, hence this fits only
// functions that return void.
#define COMPARE_REPLY(reply, expectedStatus, members)                                              \
    do {                                                                                           \
        const auto &actual = reply;                                                                \
        QVERIFY2(static_cast<int>(actual.status) == expectedStatus &&                              \
                     includes(actual.body, json(members)),                                         \
                 QByteArray::number(static_cast<int>(actual.status)) + ' ' +                       \
                     QJsonDocument(actual.body).toJson(QJsonDocument::Compact));                   \
    } while (false)

// The handlers of the local API over a workbench.
struct ApiBench {
    explicit ApiBench(const QStringList &rows = {}) { addRows(document, rows); }

    // With the present revision, unless it names one.
    QJsonObject body(const QByteArray &text) const
    {
        // A test that wants a revision conflict names expectedRevision itself; that value is kept.
        QJsonObject body = json(text).toObject();
        if (!body.contains("expectedRevision"))
            body["expectedRevision"] = apiRevision(document);
        return body;
    }
    ApiReply call(ApiReply (*handler)(ApiEditor &, const QJsonObject &), const QByteArray &text)
    {
        return handler(editor, body(text));
    }
    ApiReply patch(const QByteArray &operations)
    {
        return call(apiApplyPresetPatch, "{'patch': [" + operations + "]}");
    }
    // As addRows takes them, with | between the rows.
    QString rows() const
    {
        // A row ends at its first cell with pipe id 0. A row without pipes is given as "# " and
        // its comment.
        QStringList rows;
        for (int row = 0; row < document.table().getRowCount(); ++row) {
            QStringList kinds;
            for (int column = 0; document.table().getPipeIdAt({row, column}) != 0; ++column)
                kinds << getPipeDisplayName(document.table().getPipeAt({row, column}));
            rows << (kinds.isEmpty() ? "# " + document.table().getComment(row) : kinds.join(" > "));
        }
        return rows.join(" | ");
    }

    // Must stay ahead of the members below: document, undo and editor refer to it and are
    // initialised in the order of declaration.
    Workbench bench;
    PipelineModel &document = bench.document();
    QUndoStack &undo = bench.undoStack();
    Cell selected;
    int announcements = 0;
    ApiEditor editor{bench, [this] { return document.index(selected); },
                     [this] { ++announcements; }};
};

// Random edits make mappings that no user can.
inline void unmapUnknownParameters(ApiBench &at)
{
    // Starts at 1 because id 0 stands for an empty cell.
    for (int id = 1; id < at.document.pipeCapacity(); ++id) {
        if (!at.document.getMappings().hasMappingsForPipe(id))
            continue;
        const auto mappable = paramKeyIndex(at.document.getPipeById(id), at.editor.pipeContext());
        for (const auto &[mapping, number, slot] : at.document.getMappings().mappingsOfPipe(id)) {
            if (!mappable.values().contains(mapping.parameter))
                at.document.unmapParameter(slot, number);
        }
    }
}
