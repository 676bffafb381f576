/*
 * Puts the account's widgets into fixed states for pictures and reads back what they show. A scene
 * first blocks the operations, so that no late result can overwrite it, then hands a made-up
 * snapshot to the state model, whose signals update button, status and menu as usual. sceneReport
 * depends on no scene and describes a live window just as well.
 */
#include "account-ui/account_ui.h"

#include <QJsonArray>
#include <QLabel>
#include <QMainWindow>
#include <QMenuBar>
#include <QMessageBox>
#include <QProgressDialog>
#include <QStatusBar>
#include <QToolButton>

namespace {

// Nothing else keeps or deletes a scene's dialog, so closing it has to.
QWidget *deletedOnClose(QWidget *dialog)
{
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    return dialog;
}

} // namespace

QWidget *AccountUi::applySceneState(const QString &scene)
{
    m_operations.block();
    m_window.statusBar()->clearMessage();
    if (scene == "account-keyring-unavailable")
        return showKeyringScene();

    // The common ground of the three scenes below. Any other name ends in the signed-in scene.
    m_state.applyState({qMakePair(QString("signedIn"), QJsonValue(false))}, {});
    if (scene == "account-signed-out")
        return &m_window;
    if (scene == "account-signing-in")
        return deletedOnClose(showSignInProgress(tr("Waiting for browser sign-in…")));
    if (scene == "account-cancelling")
        return deletedOnClose(showSignInProgress(tr("Cancelling sign-in…")));
    return showSignedInScene();
}

QWidget *AccountUi::showKeyringScene()
{
    m_state.applyState({}, {});
    auto *const box = new QMessageBox(QMessageBox::Information, tr("Account status"),
                                      zxaccount::sentence::keyringUnavailable,
                                      QMessageBox::Retry | QMessageBox::Cancel, &m_window);
    box->setWindowModality(Qt::WindowModal);
    // Shown rather than executed, so that the caller gets the widget at once.
    box->show();
    return deletedOnClose(box);
}

QWidget *AccountUi::showSignedInScene()
{
    const QJsonObject snapshot{
        {"signedIn",         true       },
        {"name",             "Test User"},
        {"installationName", "Studio"   },
    };
    m_state.applyState(snapshot, {});
    const QMenuBar *const bar = m_window.menuBar();
    m_menu->popup(bar->mapToGlobal(bar->actionGeometry(m_menu->menuAction()).bottomLeft()));
    return m_menu;
}

QJsonObject AccountUi::sceneReport() const
{
    QJsonArray entries;
    // Hidden entries are left out, while a visible separator appears as an empty text.
    for (const QAction *const entry : m_menu->actions()) {
        if (entry->isVisible())
            entries += entry->text();
    }
    return {
        {"signInVisible", m_signInButton->isVisible()},
        {"signInText",    m_signInButton->text()     },
        {"statusText",    m_status->text()           },
        {"accountMenu",   entries                    },
    };
}
