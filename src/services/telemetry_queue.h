#pragma once

#include "sqlite/database.h"

#include <QFile>

#include <mutex>
#include <optional>
#include <vector>

// The database in which encrypted events wait for their upload, each with the wrapped key of the
// run that recorded it. For any thread, once it is open.
//
// One editor has the file. The others, which may have sending switched off, keep their queues in
// memory, and lose what has not gone out when they end.
class TelemetryQueue
{
public:
    struct Row {
        qint64 id;
        QByteArray key, event;
    };
    enum class EarlierEvents { Keep, Discard };

    // Makes the file where there is none, and enters the key of this run.
    bool open(const QString &path, const QByteArray &wrappedKey, EarlierEvents earlier);

    void add(const QByteArray &event);
    std::optional<std::vector<Row>> oldest(int count); // run by run
    bool remove(const std::vector<qint64> &ids);       // all or none
    void clear();
    // Keeps other runs from taking the key of this one for a leftover.
    void touchKey();
    // Removes keys that are of no more use, and events that have lost theirs.
    void cleanup();

private:
    QFile m_lock;       // the system gives it up when the program ends, however it ends
    std::mutex m_mutex; // guards the database
    sqlite::Database m_database;
    qint64 m_keyId = 0;
};
