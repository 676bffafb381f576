#include "mcp-common/configurator.h"

#include <QCoreApplication>
#include <QDir>
#include <QProcess>

namespace {

// Whether the variables of an AppImage are this program's own. Another one, such as a terminal,
// hands its variables on to the programs that are started in it.
bool runsFrom(const QString &appDir)
{
    const QString root = QFileInfo(appDir).canonicalFilePath();
    return !root.isEmpty() && QCoreApplication::applicationFilePath().startsWith(root + '/');
}

// The path of the AppImage that the editor runs from; empty if there is none.
QString appImage()
{
    const QString path = qEnvironmentVariable("APPIMAGE"), appDir = qEnvironmentVariable("APPDIR");
    const bool isOurs = appDir.isEmpty() || runsFrom(appDir);
    return isOurs && QFileInfo(path).isFile() ? path : QString();
}

} // namespace

QString findConfigurator()
{
    if (const QString image = appImage(); !image.isEmpty())
        return image;
    const QString beside = QCoreApplication::applicationDirPath();
    QStringList folders{beside, beside + "/../bin"};
    if (const QString appDir = qEnvironmentVariable("APPDIR"); !appDir.isEmpty())
        folders << appDir + "/usr/bin" << appDir;
    for (const QString &folder : std::as_const(folders)) {
        if (const QString path = folder + "/zentrix-mcp-config"; QFileInfo(path).isFile())
            return QDir::cleanPath(path);
    }
    return {};
}

QStringList configuratorArguments(const QStringList &arguments)
{
    return appImage().isEmpty() ? arguments : QStringList{"--mcp-config", "--"} + arguments;
}

Result<> startConfigurator(QProcess &process, const QStringList &arguments)
{
    const QString program = findConfigurator();
    if (program.isEmpty())
        return failed("zentrix-mcp-config was not found next to Zentrix Editor.");
    process.start(program, configuratorArguments(arguments));
    return {};
}

Result<QByteArray> configuratorOutput(QProcess &process, const QString &silentFailure)
{
    const QByteArray out = process.readAllStandardOutput(), errors = process.readAllStandardError();
    if (process.exitStatus() == QProcess::NormalExit && process.exitCode() == 0)
        return out;
    for (const QByteArray &words : {errors.trimmed(), out.trimmed()}) {
        if (!words.isEmpty())
            return failed(QString::fromUtf8(words));
    }
    return failed(silentFailure);
}

Result<ConfiguratorManualReply> loadManualInstructionsBlocking(int limitMs)
{
    QProcess process;
    if (const auto found = startConfigurator(process, {"manual"}); !found)
        return failed(found.error());
    if (!process.waitForStarted(limitMs))
        return failed("zentrix-mcp-config could not be started.");
    if (!process.waitForFinished(limitMs)) {
        process.kill();
        process.waitForFinished(limitMs);
        return failed("zentrix-mcp-config timed out while loading manual instructions.");
    }
    return configuratorOutput(process,
                              "zentrix-mcp-config failed while loading manual instructions.")
        .and_then(parseManualReply);
}
