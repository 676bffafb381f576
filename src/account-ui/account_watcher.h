#pragma once

#include "account/config.h"

#include <QFileSystemWatcher>

// Tells when any program writes to the account's database. Reading it makes and removes files in
// its folder too, but does not count: a reader that woke up for that would never rest.
class AccountWatcher : public QObject
{
    Q_OBJECT

public:
    explicit AccountWatcher(const zxaccount::Config &config);

    bool isWatching() const { return !m_watcher.directories().isEmpty(); }
    bool hasChanged() const { return stamp() != m_seen; }
    void markSeen(); // before reading

signals:
    void changed();

private:
    void watchLog();
    void onFilesTouched();
    QList<qint64> stamp() const;

    const QString m_folder, m_database, m_writeAheadLog;
    QFileSystemWatcher m_watcher;
    QList<qint64> m_seen;
};
