#include "core/replace_file.h"

#include <QSaveFile>

#include <cerrno>

namespace {

// Qt says "Unknown error" when the disk took a part of the bytes.
QString reasonOfFailure(const QSaveFile &file)
{
    const bool isFull = errno == ENOSPC || errno == EDQUOT || errno == EFBIG;
    return isFull ? qt_error_string(errno) : file.errorString();
}

} // namespace

Result<void, FileFailure> replaceFile(const QString &path, const QByteArray &bytes,
                                      FileReaders readers)
{
    const auto write = [&bytes](QIODevice &file) { return file.write(bytes) == bytes.size(); };
    return replaceFile(path, write, readers);
}

Result<void, FileFailure>
replaceFile(const QString &path, const std::function<bool(QIODevice &)> &write, FileReaders readers)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly) ||
        (readers == FileReaders::OwnerOnly &&
         !file.setPermissions(QFileDevice::ReadOwner | QFileDevice::WriteOwner)))
        return failed(FileFailure{FileFailure::Opening, file.errorString()});
    errno = 0;
    // commit() passes over a failure of its own last flush, and would put a cut file in place.
    if (!write(file) || !file.flush() || !file.commit())
        return failed(FileFailure{FileFailure::Writing, reasonOfFailure(file)});
    return {};
}
