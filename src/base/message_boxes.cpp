#include "base/message_boxes.h"

namespace {

int run(QMessageBox &&box, QMessageBox::StandardButton preferred = QMessageBox::Ok)
{
    box.setTextFormat(Qt::PlainText);
    box.setDefaultButton(preferred);
    return box.exec();
}

} // namespace

void showError(QWidget *parent, const QString &text)
{
    run(QMessageBox(QMessageBox::Critical, QObject::tr("Error"), text, QMessageBox::Ok, parent));
}

void showWarning(QWidget *parent, const QString &title, const QString &text)
{
    run(QMessageBox(QMessageBox::Warning, title, text, QMessageBox::Ok, parent));
}

bool askYesOrNo(QWidget *parent, const QString &title, const QString &text,
                QMessageBox::StandardButton preferred)
{
    return run(QMessageBox(QMessageBox::Question, title, text, QMessageBox::Yes | QMessageBox::No,
                           parent),
               preferred) == QMessageBox::Yes;
}
