/*
 * Asks for a path, lets the caller write text through a stream into the replacement of that file,
 * and reports a failure by the step at which it happened.
 */
#include "views/dialogs/export_file.h"

#include "base/message_boxes.h"
#include "core/replace_file.h"

#include <QDir>
#include <QFileDialog>
#include <QTextStream>

void exportFile(QWidget *parent, const QString &title, const QString &filter, const QString &ending,
                const std::function<void(QTextStream &)> &write)
{
    QFileDialog dialog(parent, title, {}, filter);
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    dialog.setDefaultSuffix(ending);
    if (dialog.exec() != QDialog::Accepted)
        return;
    const QString path = dialog.selectedFiles().first();
    const auto written = replaceFile(path, [&write](QIODevice &file) {
        QTextStream stream(&file);
        write(stream);
        // The stream buffers its text, so a failed write may show in its status only after the
        // flush. The result tells replaceFile whether the text is complete.
        stream.flush();
        return stream.status() == QTextStream::Ok;
    });
    if (written)
        return;
    const QString text = written.error().step == FileFailure::Opening
                             ? QObject::tr("File %1 couldn't be opened for writing!")
                             : QObject::tr("File %1 couldn't be written!");
    showError(parent, text.arg(QDir::toNativeSeparators(path)));
}
