#pragma once

#include "core/result.h"

#include <QIODevice>

#include <functional>

struct FileFailure {
    enum Step { Opening, Writing } step;
    QString reason; // the system's words
};

enum class FileReaders { AsBefore, OwnerOnly };

// Replaces or creates a file whole. After a failure, a full disk included, the old file stands as
// it was.
Result<void, FileFailure> replaceFile(const QString &path, const QByteArray &bytes,
                                      FileReaders readers = FileReaders::AsBefore);
// The same for content that is made piece by piece; `write` gives up by returning false.
Result<void, FileFailure> replaceFile(const QString &path,
                                      const std::function<bool(QIODevice &)> &write,
                                      FileReaders readers = FileReaders::AsBefore);
