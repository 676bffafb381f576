#pragma once

#include <QApplication>
#include <QTimer>

#include <functional>

// Answers the next dialog or menu that waits for the user. Call it before what opens the dialog.
inline void answerDialog(const std::function<void(QWidget &dialog)> &answer)
{
    QTimer::singleShot(0, qApp, [answer] {
        QWidget *const menu = QApplication::activePopupWidget();
        QWidget *const dialog = menu ? menu : QApplication::activeModalWidget();
        if (dialog)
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
