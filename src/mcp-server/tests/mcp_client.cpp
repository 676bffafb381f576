/*
 * Runs the MCP program as a child process and exchanges JSON with it, one message a line. The
 * request helpers write through send() and then take whatever line next() finds, so a question
 * from the program can come back where a result was expected. cutDown() and membersLike() reduce
 * two JSON values to the same members, so that a test can compare them as text.
 */
#include "mcp-server/tests/mcp_client.h"

#include <QJsonDocument>

namespace {

QJsonValue cutDown(const QJsonValue &actual, const QJsonValue &pattern)
{
    // A missing member becomes the text 'absent', so a pattern can demand that it is missing.
    if (actual.isUndefined())
        return "absent";
    // An empty object in the pattern matches just an empty object, and arrays are compared whole.
    if (!actual.isObject() || pattern.toObject().isEmpty())
        return actual;
    QJsonObject members;
    for (const QString &key : pattern.toObject().keys())
        members.insert(key, cutDown(actual[key], pattern[key]));
    return members;
}

} // namespace

McpClient::McpClient(const QString &program, const QStringList &arguments)
{
    m_program.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    m_program.start(program, arguments);
}

void McpClient::write(const QByteArray &bytes)
{
    m_program.write(bytes);
    while (m_program.bytesToWrite() > 0 && m_program.waitForBytesWritten()) {
    }
}

void McpClient::send(const QByteArray &json) { write(QByteArray(json).replace('\'', '"') + '\n'); }

QJsonObject McpClient::next()
{
    // Ends with a full line, or when the wait fails by timeout or by the program's exit; parsing
    // no text then gives an empty object.
    while (!hasMessage() && m_program.waitForReadyRead()) {
    }
    return QJsonDocument::fromJson(m_program.readLine()).object();
}

bool McpClient::finish()
{
    m_program.closeWriteChannel();
    m_program.waitForFinished();
    return m_program.state() == QProcess::NotRunning &&
           m_program.exitStatus() == QProcess::NormalExit && m_program.exitCode() == 0;
}

QJsonObject McpClient::request(const QByteArray &method, const QByteArray &params)
{
    send("{'jsonrpc':'2.0','id':'request','method':'" + method + "','params':" + params + '}');
    return next();
}

QJsonObject McpClient::call(const QByteArray &tool, const QByteArray &arguments)
{
    return request("tools/call", "{'name':'zentrix_" + tool + "','arguments':" + arguments + '}');
}

QJsonObject McpClient::respond(const QJsonObject &question, const QByteArray &member)
{
    send("{'id':" + QByteArray::number(question["id"].toInt()) + ',' + member + '}');
    return next();
}

void McpClient::initialize(const QByteArray &capabilities, const QByteArray &version)
{
    request("initialize",
            "{'protocolVersion':'" + version + "','capabilities':" + capabilities + '}');
}

QJsonObject McpClient::read(const QByteArray &resource)
{
    const QJsonValue reply = request("resources/read", "{'uri':'zentrix-mcp://" + resource + "'}");
    return QJsonDocument::fromJson(reply["result"]["contents"][0]["text"].toString().toUtf8())
        .object();
}

QString mcpProgramPath() { return QCoreApplication::applicationDirPath() + "/../bin/zentrix-mcp"; }

QJsonObject json(QByteArray text)
{
    // The order matters: the other way round, a ` would end up as a quote too.
    const QJsonDocument document =
        QJsonDocument::fromJson(text.replace('\'', '"').replace('`', '\''));
    if (!document.isObject())
        qFatal("No JSON object: %s", text.constData());
    return document.object();
}

QByteArray membersLike(const QJsonValue &actual, const QJsonObject &pattern)
{
    // The array is needed because a QJsonDocument cannot hold a bare text or number.
    return QJsonDocument(QJsonArray{cutDown(actual, pattern)})
        .toJson(QJsonDocument::Compact)
        .replace('"', '\'');
}
