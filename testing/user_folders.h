#pragma once

#include <QDir>
#include <QSettings>
#include <QStandardPaths>

// Where the program under test keeps its backups, its telemetry and its downloads.
inline QDir dataFolder()
{
    return QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation);
}

inline QStringList backupFiles()
{
    QStringList paths;
    for (const QString &name : dataFolder().entryList({"Zentrix Backup *"}))
        paths << dataFolder().filePath(name);
    return paths;
}

// As before the first start. The folders are named after the test program.
inline void forgetEarlierRuns()
{
    dataFolder().removeRecursively();
    QFile::remove(dataFolder().path()); // where a test has put a file in its way
    QSettings().clear();
}
