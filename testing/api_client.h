#pragma once

#include "mcp-common/discovery_record.h"

#include <QCoreApplication>
#include <QJsonDocument>
#include <QJsonObject>

#include <httplib.h>

#include <future>

// A client of the editor that is advertised when the client is made. The editor runs in this
// program, so the client waits in the event loop.
struct ApiClient {
    struct Reply {
        int status = 0; // 0: no answer
        QJsonObject body;
        httplib::Headers headers;

        QJsonValue operator[](const char *key) const { return body[key]; }
    };

    // Without a body it is a GET.
    std::future<Reply> begin(const QString &path, const QByteArray &body = {}) const
    {
        return std::async(std::launch::async, [editor = editor, path, body] {
            httplib::Client client(editor.baseUrl.toStdString());
            client.set_read_timeout(100);
            const httplib::Headers token{
                {"x-zentrix-auth", editor.authToken.toStdString()}
            };
            const std::string target =
                (path.startsWith('/') ? path : "/api/v1/" + path).toStdString();
            const httplib::Result result =
                body.isNull()
                    ? client.Get(target.c_str(), token)
                    : client.Post(target.c_str(), token, body.toStdString(), "application/json");
            if (!result)
                return Reply();
            const auto json = QJsonDocument::fromJson(QByteArray::fromStdString(result->body));
            return Reply{result->status, json.object(), result->headers};
        });
    }

    static Reply await(std::future<Reply> reply)
    {
        while (reply.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
            QCoreApplication::processEvents();
        return reply.get();
    }

    Reply call(const QString &path, const QByteArray &body = {}) const
    {
        return await(begin(path, body));
    }

    EditorDiscoveryRecord editor = EditorDiscoveryRecord::load().value_or(EditorDiscoveryRecord());
};
