#include "core/read_file.h"

#include <QDir>
#include <QFileInfo>
#include <QObject>

namespace {

constexpr qint64 largestFile = 16 << 20;

} // namespace

Result<QByteArray> readChosenFile(const QString &path)
{
    const QString name = QDir::toNativeSeparators(path);
    QFile file(path);
    // Opening a pipe would wait for somebody to write into it.
    if (!QFileInfo(path).isFile() || !file.open(QIODevice::ReadOnly))
        return failed(QObject::tr("File %1 couldn't be opened for reading!").arg(name));
    if (file.size() > largestFile)
        return failed(QObject::tr("File %1 is too large!").arg(name));
    return file.read(largestFile);
}
