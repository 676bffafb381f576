#pragma once

#include <QApplication>
#include <QFileDialog>
#include <QMessageBox>
#include <QPushButton>
#include <QTimer>

#include <functional>

// Answers the next dialog or menu that waits for the user. Call it before what opens the dialog.
// One that went before it became the active window would take the focus from its parent afterwards.
inline void answerDialog(const std::function<void(QWidget &dialog)> &answer)
{
    QTimer::singleShot(0, qApp, [answer] {
        QWidget *const menu = QApplication::activePopupWidget();
        QWidget *const dialog = menu ? menu : QApplication::activeModalWidget();
        if (dialog && (menu || dialog->isActiveWindow()))
            answer(*dialog);
        else
            answerDialog(answer);
    });
}

// Closes the dialog as well, unless the answer did: a failed check must not leave it waiting.
inline void answerAndClose(const std::function<void(QWidget &dialog)> &answer)
{
    answerDialog([answer](QWidget &dialog) {
        answer(dialog);
        dialog.close();
    });
}

// Runs what asks for a file and chooses that one, also in place of an old file. Gives the messages
// that follow.
inline QStringList chooseFile(const QString &path, const std::function<void()> &run)
{
    QStringList messages;
    QTimer answers;
    answers.callOnTimeout([&path, &messages] {
        QWidget *const asking = QApplication::activeModalWidget();
        if (auto *const files = qobject_cast<QFileDialog *>(asking)) {
            files->selectFile(path);
            QMetaObject::invokeMethod(files, "accept", Qt::QueuedConnection);
        } else if (auto *const box = qobject_cast<QMessageBox *>(asking)) {
            QAbstractButton *const replace = box->button(QMessageBox::Yes);
            if (!replace)
                messages << box->text();
            (replace ? replace : box->button(QMessageBox::Ok))->click();
        }
    });
    answers.start();
    run();
    return messages;
}
