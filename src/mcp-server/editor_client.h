#pragma once

#include "core/result.h"
#include "mcp-common/discovery_record.h"

#include <QJsonObject>

#include <chrono>
#include <functional>
#include <vector>

// The client of the editor's local API. Each call finds the editor anew and has a connection of its
// own: any thread may call, and an editor that has restarted is found at once.

enum HttpMethod { Get, Post };

// For routes that neither scan for devices nor wait for one.
constexpr std::chrono::seconds briefTimeout{5};

struct EditorRequest {
    HttpMethod method;
    QByteArray path; // with its query
    QJsonObject body = {};
    std::chrono::seconds readTimeout{60};
};

// The members that a caller relies on.
struct ReplyShape {
    struct Member {
        const char *key;
        std::function<bool(const QJsonValue &)> fits;
    };
    const char *name; // as in "Editor returned invalid port names payload."
    std::vector<Member> members;
};

inline bool isTrue(const QJsonValue &value) { return value.toBool(); }
inline bool isPresent(const QJsonValue &value) { return !value.isUndefined(); }

struct EditorCallResult {
    bool editorAvailable = false;
    bool ok = false; // the reply has the shape asked for; without a shape, its member "ok"
    EditorDiscoveryRecord editor = {};
    QJsonObject payload = {}; // for the AI client: the reply, or what went wrong
    QString error = {};       // why no reply came that can be used
};

EditorCallResult callEditor(const EditorRequest &request,
                            const std::optional<ReplyShape> &shape = {});

// The two halves of callEditor(): the advertised editor, if it answers, and a request to it.
Result<EditorDiscoveryRecord, EditorCallResult> findEditor();
EditorCallResult sendToEditor(const EditorDiscoveryRecord &editor, const EditorRequest &request,
                              const std::optional<ReplyShape> &shape = {});

using Query = std::vector<std::pair<QByteArray, QString>>;

// The path with a query of those items whose values are not empty.
QByteArray withQuery(const QByteArray &path, const Query &items);

// What an AI client may know of the editor: neither its token nor its owner id.
QJsonObject buildDiscoveryView(const EditorDiscoveryRecord &editor);
