#include "app/file_names.h"

#include "base/settings.h"

#include <QDir>
#include <QFileDialog>
#include <QMessageBox>
#include <QStandardPaths>

namespace {

constexpr char presetFilter[] = QT_TRANSLATE_NOOP("QObject", "Zentrix Presets (*.zxp *.json)");
const QStringList presetEndings{".zxp", ".json"};

const Setting<QString> lastFolder{"default_directory"};

QString startFolder()
{
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    for (const QString &folder : {lastFolder.value(), documents}) {
        if (QFileInfo(folder).isDir())
            return folder;
    }
    return QDir::homePath();
}

QString remembered(const QString &file)
{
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
    return QMessageBox::question(parent, QObject::tr("Save As"), question,
                                 QMessageBox::Yes | QMessageBox::No,
                                 QMessageBox::No) == QMessageBox::Yes;
}

} // namespace

bool isPresetName(const QString &file)
{
    return std::any_of(presetEndings.begin(), presetEndings.end(), [&file](const QString &ending) {
        return file.endsWith(ending, Qt::CaseInsensitive);
    });
}

QString askPresetToOpen(QWidget *parent)
{
    return remembered(QFileDialog::getOpenFileName(parent, QObject::tr("Open"), startFolder(),
                                                   QObject::tr(presetFilter)));
}

QString askPresetToSave(QWidget *parent, const QString &proposal)
{
    const QString start = QDir(startFolder()).filePath(proposal);
    QString file = QFileDialog::getSaveFileName(parent, QObject::tr("Save As"), start,
                                                QObject::tr(presetFilter));
    if (file.isEmpty())
        return {};
    // The dialog has asked about the name as it was typed.
    if (!isPresetName(file)) {
        file += presetEndings.first();
        if (!mayReplace(parent, file))
            return {};
    }
    return remembered(file);
}
