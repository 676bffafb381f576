#include "base/settings.h"

#include <QDataStream>
#include <QFileInfo>
#include <QTemporaryFile>

#include <cerrno>

#include <unistd.h>

namespace {

constexpr int longestEscape = 5; // of one byte in the file
constexpr int spareRoom = 16384; // for the key and the lock file

// Tries it out: free space tells nothing of a quota.
bool hasRoomForChange(const QString &path, const QVariant &value)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << value;
    const QByteArray filler(QFileInfo(path).size() + longestEscape * bytes.size() + spareRoom, ' ');
    QTemporaryFile trial(path);
    return trial.open() && trial.write(filler) == filler.size() && trial.flush();
}

} // namespace

std::shared_ptr<QSettings> createSettings() { return std::make_shared<QSettings>(); }

// When the disk fills up, QSettings puts a cut or empty file in place of the old one and reports
// success. Every switch would be back at its default, also the one that forbids usage data.
void storeSetting(const char *key, const QVariant &value)
{
    const std::shared_ptr<QSettings> settings = createSettings();
    if (!QFile::exists(settings->fileName()) || hasRoomForChange(settings->fileName(), value))
        settings->setValue(key, value);
}

bool isAllowed(const Setting<bool> &permission)
{
    QFile file(createSettings()->fileName());
    // In a folder that can't be entered, QFile::exists() finds nothing either.
    const bool isMissing = access(QFile::encodeName(file.fileName()), F_OK) != 0 && errno == ENOENT;
    return (isMissing || file.open(QFile::ReadOnly)) && permission.value();
}
