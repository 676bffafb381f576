#pragma once

#include <QJsonArray>
#include <QJsonObject>
#include <QProcess>
#include <QTest>

QString mcpProgramPath();

// An AI client with an MCP server of its own. JSON is written with ' for ".
class McpClient
{
public:
    explicit McpClient(const QString &program = mcpProgramPath(),
                       const QStringList &arguments = {});
    ~McpClient() { finish(); }

    void write(const QByteArray &bytes); // as they are
    void send(const QByteArray &json);
    QJsonObject next(); // empty if no message comes
    bool finish();      // ends the input; true if the program then ends well
    bool hasMessage() const { return m_program.canReadLine(); }

    // These give the next message, whatever it is.
    QJsonObject request(const QByteArray &method, const QByteArray &params = "{}");
    QJsonObject call(const QByteArray &tool, const QByteArray &arguments = "{}");
    QJsonObject respond(const QJsonObject &question, const QByteArray &member);

    void initialize(const QByteArray &capabilities = "{'elicitation':{}}",
                    const QByteArray &version = "2025-11-25");
    QJsonObject read(const QByteArray &resource); // the content of zentrix-mcp://resource

private:
    QProcess m_program;
};

QJsonObject json(QByteArray text); // with ` for an apostrophe

// Compact text of those members of `actual`, at any depth, that `pattern` has too.
QByteArray membersLike(const QJsonValue &actual, const QJsonObject &pattern);

// The value has the members of the pattern; one that is 'absent' there, it must lack.
#define COMPARE_MEMBERS(actual, pattern)                                                           \
    QCOMPARE(membersLike(actual, json(pattern)), membersLike(json(pattern), json(pattern)))
