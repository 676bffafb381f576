/*
 * Asks the user for file names and for leave to overwrite files. Opening and saving share one path
 * for both kinds of file: the dialog starts in the last folder used, and the folder of the chosen
 * file is stored for the next time. An empty name means that the user cancelled. For files that
 * may change on disk, the caller keeps a checksum() of the content it knows and passes it to
 * mayReplaceChanged() before writing.
 */
#include "app/file_names.h"

#include "base/message_boxes.h"
#include "base/settings.h"
#include "core/read_file.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFileDialog>
#include <QStandardPaths>

namespace {

struct FileKind {
    const char *filter;
    QStringList endings; // the first is added to names without one

    bool isNameOf(const QString &file) const
    {
        return std::any_of(endings.begin(), endings.end(), [&file](const QString &ending) {
            return file.endsWith(ending, Qt::CaseInsensitive);
        });
    }
};
const FileKind presets{
    QT_TRANSLATE_NOOP("QObject", "Zentrix Presets (*.zxp *.json)"), {".zxp", ".json"}
};
const FileKind deviceData{QT_TRANSLATE_NOOP("QObject", "Zentrix Device Data (*.zxd)"), {".zxd"}};

const Setting<QString> lastFolder{"default_directory"};

QString startFolder()
{
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    // The stored folder may have been removed since, so each candidate is tested, and the home
    // directory is the last resort.
    for (const QString &folder : {lastFolder.value(), documents}) {
        if (QFileInfo(folder).isDir())
            return folder;
    }
    return QDir::homePath();
}

QString remembered(const QString &file)
{
    // A cancelled dialog leaves the stored folder as it was.
    if (!file.isEmpty())
        lastFolder.set(QFileInfo(file).absolutePath());
    return file;
}

bool mayReplace(QWidget *parent, const QString &file)
{
    if (!QFileInfo::exists(file))
        return true;
    const QString question = QObject::tr("%1 already exists.\nDo you want to replace it?")
                                 .arg(QDir::toNativeSeparators(file));
    return askYesOrNo(parent, QObject::tr("Save As"), question, QMessageBox::No);
}

QString askToOpen(const FileKind &kind, QWidget *parent)
{
    return remembered(QFileDialog::getOpenFileName(parent, QObject::tr("Open"), startFolder(),
                                                   QObject::tr(kind.filter)));
}

QString askToSave(const FileKind &kind, const QString &proposal, QWidget *parent)
{
    const QString start = QDir(startFolder()).filePath(proposal);
    QString file = QFileDialog::getSaveFileName(parent, QObject::tr("Save As"), start,
                                                QObject::tr(kind.filter));
    if (file.isEmpty())
        return {};
    // The dialog has asked about the name as it was typed.
    if (!kind.isNameOf(file)) {
        // For presets "a" becomes "a.zxp" and "a.txt" becomes "a.txt.zxp", while "a.JSON" stays.
        // The longer name may belong to another file, which needs a question of its own.
        file += kind.endings.first();
        if (!mayReplace(parent, file))
            return {};
    }
    return remembered(file);
}

} // namespace

bool isPresetName(const QString &file) { return presets.isNameOf(file); }

QString askPresetToOpen(QWidget *parent) { return askToOpen(presets, parent); }

QString askPresetToSave(QWidget *parent, const QString &proposal)
{
    return askToSave(presets, proposal, parent);
}

QString askDeviceDataToOpen(QWidget *parent) { return askToOpen(deviceData, parent); }

QString askDeviceDataToSave(QWidget *parent) { return askToSave(deviceData, {}, parent); }

QByteArray checksum(const QByteArray &bytes)
{
    return QCryptographicHash::hash(bytes, QCryptographicHash::Sha256);
}

// Returns true at once if the file is gone or still has the known content. After a Yes, the
// content just read becomes the known one and the file is read again. With A known and B on disk
// the user is asked once; if C has appeared during the question, a second time.
bool mayReplaceChanged(QWidget *parent, const QString &file, QByteArray known)
{
    const QString question =
        QObject::tr("%1 has changed since it was opened or saved here.\nDo you want to replace it?")
            .arg(QDir::toNativeSeparators(file));
    // It may change again while the user is asked.
    while (QFileInfo::exists(file)) {
        // A file that cannot be read counts as empty, so the user is asked unless the known
        // content was empty too.
        const QByteArray present = checksum(readChosenFile(file).value_or(QByteArray()));
        if (present == known)
            break;
        if (!askYesOrNo(parent, QObject::tr("Save"), question, QMessageBox::No))
            return false;
        known = present;
    }
    return true;
}
