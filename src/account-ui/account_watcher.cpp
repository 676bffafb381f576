#include "account-ui/account_watcher.h"

#include "account/account_database.h"

#include <QDateTime>
#include <QDir>

AccountWatcher::AccountWatcher(const zxaccount::Config &config)
    : m_folder(config.stateDir), m_database(zxaccount::accountDatabasePath(config)),
      m_writeAheadLog(m_database + "-wal")
{
    connect(&m_watcher, &QFileSystemWatcher::directoryChanged, this,
            &AccountWatcher::onFilesTouched);
    connect(&m_watcher, &QFileSystemWatcher::fileChanged, this, &AccountWatcher::onFilesTouched);
}

void AccountWatcher::markSeen()
{
    // Anew each time: a watch goes along with a folder that is moved away, and nothing tells.
    for (const QString &path : m_watcher.directories() + m_watcher.files())
        m_watcher.removePath(path);
    if (QDir().mkpath(m_folder))
        m_watcher.addPath(m_folder);
    watchLog();
    m_seen = stamp();
}

// While a program keeps the database open, its writes change nothing but the log's contents.
void AccountWatcher::watchLog()
{
    if (isWatching() && m_watcher.files().isEmpty())
        m_watcher.addPath(m_writeAheadLog);
}

void AccountWatcher::onFilesTouched()
{
    watchLog();
    if (hasChanged())
        emit changed();
}

// Empty files do not count: a mere reader makes a write-ahead log too, but leaves it empty.
QList<qint64> AccountWatcher::stamp() const
{
    QList<qint64> stamp;
    for (const QFileInfo &file : {QFileInfo(m_database), QFileInfo(m_writeAheadLog)}) {
        if (file.size() > 0)
            stamp << file.size() << file.lastModified().toMSecsSinceEpoch();
    }
    return stamp;
}
