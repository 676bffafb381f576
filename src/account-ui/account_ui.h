#pragma once

#include "account-ui/account_operations.h"
#include "browser-launch/browser_launcher.h"

#include <QPointer>

class QAction;
class QLabel;
class QMainWindow;
class QMenu;
class QProgressDialog;
class QToolBar;
class QToolButton;

// The user's account in the window: the Account menu, the Sign In button, the status, and the
// dialogs behind them.
class AccountUi : public QObject
{
    Q_OBJECT

public:
    // The Sign In button goes into the tool bar, in front of `before`.
    AccountUi(QMainWindow &window, QToolBar &toolBar, QAction &before);
    ~AccountUi() override;

    // Once the window is up. Until then the account is not known, and nobody can sign in.
    void open(const zxaccount::Config &config, std::shared_ptr<zxaccount::SecretStore> secrets);
    void wrapUp() { m_operations.wrapUp(); }

    void signIn();
    void manageAccount();

    // Prepared states for pictures: account_scenes.cpp. Once a scene is set, no operation runs.
    QWidget *applySceneState(const QString &scene); // gives the widget that shows it
    QJsonObject sceneReport() const;                // what button, status and menu show

signals:
    void contextHelpRequested();

private:
    void createMenu();
    void connectParts();
    void updateStatus();
    void updateMenu();
    void onMenuTriggered(const QAction *action);
    void renameComputer();
    void signOut();
    void showNotice();
    void inform(const QString &title, const QString &text) const;
    QWidget *dialogParent() const;

    QProgressDialog *showSignInProgress(const QString &text);
    void openSignInPage(const QString &url);
    void cancelSignIn();
    void onSignInEnded();

    QWidget *showKeyringScene();
    QWidget *showSignedInScene();

    QMainWindow &m_window;
    zxaccount::StateModel m_state{this};
    AccountOperations m_operations{m_state, this};

    QToolButton *m_signInButton;
    QAction *m_signInTool; // the button's place in the tool bar
    QLabel *m_status;
    QMenu *m_menu;
    QAction *m_signedInAs, *m_thisComputer, *m_signIn;

    // Of the running sign-in
    QPointer<QProgressDialog> m_progressDialog;
    zxbrowser::Context m_launchContext;
};
