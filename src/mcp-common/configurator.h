#pragma once

#include "core/result.h"

#include <QStringList>
#include <QVector>

class QProcess;

// How the editor runs zentrix-mcp-config, which alone touches the files of AI clients, and reads
// its reports. Failures are sentences for the user.

// Empty when the program is not there. In an AppImage it is the AppImage, whose launcher must be
// told by configuratorArguments() which program is meant.
QString findConfigurator();
QStringList configuratorArguments(const QStringList &arguments);
// Fails only if the program is missing. That it could not be started is told by `process`.
Result<> startConfigurator(QProcess &process, const QStringList &arguments);
// The report of a finished run. A failed run gives what it has printed, or else `silentFailure`.
Result<QByteArray> configuratorOutput(QProcess &process,
                                      const QString &silentFailure = "zentrix-mcp-config failed");

enum class ToolStatus { NotDetected, Unconfigured, Outdated, Configured };
QString toolStatusWord(ToolStatus status); // as the reports say it

// One AI client.
struct ConfiguratorToolEntry {
    QString id, name, website;
    ToolStatus status = ToolStatus::NotDetected;
    QString configPath;
    QStringList configPaths;
    QString error;
    bool restartToApply = false;

    bool isLinked() const
    {
        return status == ToolStatus::Configured || status == ToolStatus::Outdated;
    }
};

struct ConfiguratorToolsReply {
    QVector<ConfiguratorToolEntry> tools; // by name
    QStringList failures; // a sentence for each tool that could not be checked or changed
    int ignoredCount = 0; // entries that are malformed, beyond the limit, or tell of an error
};

// The member that holds a tool's status: in the report of a check, and of an install or uninstall.
constexpr char checkStateKey[] = "mcp_state", changeStateKey[] = "status";
Result<ConfiguratorToolsReply> parseToolsReply(const QByteArray &report, const char *stateKey);

// What a user enters into a client by hand.
struct ConfiguratorManualReply {
    QString mcpCommand;
    QStringList mcpArguments;
    QString auguryCommand;
    QStringList auguryArguments;
    QStringList passthroughEnvironment; // names of variables that zentrix-augury needs
    QString help;
};

Result<ConfiguratorManualReply> parseManualReply(const QByteArray &report);
// The limit holds for the start, and again for the run.
Result<ConfiguratorManualReply> loadManualInstructionsBlocking(int limitMs);
