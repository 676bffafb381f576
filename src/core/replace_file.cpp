#include "core/replace_file.h"

#include <QFile>
#include <QSaveFile>

#include <cerrno>
#include <climits>

#include <sys/xattr.h>

namespace {

// Qt says "Unknown error" when the disk took a part of the bytes.
QString reasonOfFailure(const QSaveFile &file)
{
    const bool isFull = errno == ENOSPC || errno == EDQUOT || errno == EFBIG;
    return isFull ? qt_error_string(errno) : file.errorString();
}

// QSaveFile copies the mode alone. Beside an access control list, the mode's group bits are the
// list's mask, and not what the group may do.
bool copyAccessList(const QString &path, const QSaveFile &file)
{
    constexpr char name[] = "system.posix_acl_access";
    char list[XATTR_SIZE_MAX];
    const ssize_t size = getxattr(QFile::encodeName(path), name, list, sizeof list);
    if (size > 0)
        return fsetxattr(file.handle(), name, list, size, 0) == 0;
    if (QFile::exists(path))
        fremovexattr(file.handle(), name); // that of the folder, whose users the mode would let in
    return true;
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
    const bool isOpen =
        file.open(QIODevice::WriteOnly) &&
        (readers == FileReaders::AsBefore
             ? copyAccessList(path, file)
             : file.setPermissions(QFileDevice::ReadOwner | QFileDevice::WriteOwner));
    if (!isOpen)
        return failed(FileFailure{FileFailure::Opening, file.errorString()});
    errno = 0;
    // commit() passes over a failure of its own last flush, and would put a cut file in place.
    if (!write(file) || !file.flush() || !file.commit())
        return failed(FileFailure{FileFailure::Writing, reasonOfFailure(file)});
    return {};
}
