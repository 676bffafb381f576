#pragma once

#include <QApplication>
#include <QFileDialog>
#include <QMessageBox>
#include <QProgressDialog>
#include <QPushButton>
#include <QTimer>

#include <functional>

// Answers every modal dialog for as long as it lives, and remembers each.
class AttentiveUser
{
public:
    AttentiveUser()
    {
        m_timer.callOnTimeout([this] { look(); });
        m_timer.start(1);
    }

    // The texts of message boxes and the titles of other dialogs, since the last call.
    QStringList takeSeen() { return std::exchange(m_seen, {}); }

    QStringList buttons; // to press where a dialog has one, without "&"; else it is rejected
    QString file;        // to choose
    std::function<void(QProgressDialog &)> duringProgress = [](QProgressDialog &) {};

private:
    void look()
    {
        auto *const dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        // The choice of a device accepts the only one by itself.
        if (!dialog || dialog->inherits("ZentrixSelectDialog"))
            return;
        if (auto *const progress = qobject_cast<QProgressDialog *>(dialog))
            return duringProgress(*progress);
        if (auto *const files = qobject_cast<QFileDialog *>(dialog)) {
            files->selectFile(file);
            return dialog->accept();
        }
        const auto *const box = qobject_cast<QMessageBox *>(dialog);
        m_seen << (box ? box->text() : dialog->windowTitle());
        for (QPushButton *const button : dialog->findChildren<QPushButton *>()) {
            if (button->isVisible() && buttons.contains(button->text().remove('&')))
                return button->click();
        }
        dialog->reject();
    }

    QTimer m_timer;
    QStringList m_seen;
};
