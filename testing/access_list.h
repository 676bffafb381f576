#pragma once

#include <QFile>

#include <sys/xattr.h>

// The access control list of a file; a folder has another for the files that are made in it.
constexpr char ownList[] = "system.posix_acl_access", newFilesList[] = "system.posix_acl_default";

// Lets one more user read and write, and the group do nothing. False if the disk keeps no lists.
inline bool putAccessList(const QString &path, const char *kind = ownList)
{
    const QByteArray list = QByteArray::fromHex("02000000 01000600ffffffff 0200060039300000 "
                                                "04000000ffffffff 10000600ffffffff "
                                                "20000000ffffffff");
    return setxattr(QFile::encodeName(path), kind, list, list.size(), 0) == 0;
}

// Empty for a file without one.
inline QByteArray accessListOf(const QString &path)
{
    char list[100];
    const ssize_t size = getxattr(QFile::encodeName(path), ownList, list, sizeof list);
    return size > 0 ? QByteArray(list, size) : QByteArray();
}
