#pragma once

#include "testing/files.h"

#include <QCoreApplication>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QTemporaryDir>

// An empty home in which the real program runs, with no variable but those named here.
class ConfiguratorHome : public QTemporaryDir
{
public:
    struct Output {
        int status;
        QString out, errors;
    };

    // "~" in a value stands for the home.
    QMap<QString, QString> variables{std::pair("HOME", "~")};

    static QString program()
    {
        return QDir::cleanPath(QCoreApplication::applicationDirPath() +
                               "/../bin/zentrix-mcp-config");
    }

    Output run(const QStringList &arguments) const
    {
        QProcessEnvironment environment;
        environment.insert("LC_ALL", "C"); // an empty environment would be inherited
        for (const QString &name : variables.keys())
            environment.insert(name, QString(variables[name]).replace('~', path()));
        QProcess process;
        process.setProcessEnvironment(environment);
        process.start(program(), arguments);
        const bool ended =
            process.waitForFinished() && process.exitStatus() == QProcess::NormalExit;
        return {ended ? process.exitCode() : -1, process.readAllStandardOutput(),
                process.readAllStandardError()};
    }

    QJsonArray tools(const QStringList &arguments) const
    {
        return QJsonDocument::fromJson(run(arguments).out.toUtf8())["tools"].toArray();
    }

    // The state that an operation reports for a tool, or its error.
    QString outcome(const QString &operation, const QString &tool) const
    {
        const QJsonValue entry = tools({operation, "--tool", tool}).at(0);
        const QString state = entry[operation == "check" ? "mcp_state" : "status"].toString();
        return state == "error" ? entry["error"].toString() : state;
    }

    QFileInfoList backups(const QString &tool) const
    {
        const QDir folder(filePath(".local/share/Vornik/Zentrix Editor/mcp-backups/" + tool));
        return folder.entryInfoList(QDir::Files, QDir::Name);
    }
};
