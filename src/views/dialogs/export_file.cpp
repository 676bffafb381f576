#include "views/dialogs/export_file.h"

#include <QDir>
#include <QFileDialog>
#include <QMessageBox>
#include <QTextStream>

void exportFile(QWidget *parent, const QString &title, const QString &filter,
                const std::function<void(QTextStream &)> &write)
{
    const QString path = QFileDialog::getSaveFileName(parent, title, {}, filter);
    if (path.isEmpty())
        return;
    const auto complain = [parent, &path](const QString &text) {
        QMessageBox::critical(parent, QObject::tr("Error"),
                              text.arg(QDir::toNativeSeparators(path)));
    };
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly | QIODevice::Text))
        return complain(QObject::tr("File %1 couldn't be opened for writing!"));
    QTextStream stream(&file);
    write(stream);
    stream.flush();
    if (stream.status() != QTextStream::Ok)
        complain(QObject::tr("File %1 couldn't be written!"));
}
