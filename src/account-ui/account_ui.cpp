/*
 * Connects the account's menu, button, status label and dialogs with the state model and the
 * operations. User actions become requests to AccountOperations, and its results come back through
 * the state model, whose change signal refreshes the widgets. A sign-in has state of its own, the
 * progress dialog and the browser's launch context, which last from signIn until onSignInEnded.
 * Several steps here open modal dialogs, during which timers and results still arrive, so the
 * order of the steps around them matters.
 */
#include "account-ui/account_ui.h"

#include "account-ui/computer_name_dialog.h"
#include "base/message_boxes.h"
#include "base/plain_tool_tip.h"
#include "views/dialogs/progress_dialog.h"

#include <QApplication>
#include <QLabel>
#include <QMainWindow>
#include <QMenuBar>
#include <QStatusBar>
#include <QTimer>
#include <QToolBar>
#include <QToolButton>

using zxaccount::StateModel;

namespace {

constexpr Qt::WindowFlags closeButtonOnly = Qt::Dialog | Qt::CustomizeWindowHint |
                                            Qt::WindowTitleHint | Qt::WindowSystemMenuHint |
                                            Qt::WindowCloseButtonHint;

// A function and not a constant, because a translation can be looked up only once the translators
// are installed.
QString accountTitle() { return AccountUi::tr("Vornik Account"); }

// In a menu a single & marks the next letter as a shortcut, so "Ada & Co" has to be passed as "Ada
// && Co" to be shown as it is.
QString withoutMnemonic(QString text) { return text.replace('&', "&&"); }

// The command is kept as the action's data. onMenuTriggered chooses by it, and so doesn't depend
// on translated texts.
QAction *addEntry(QMenu &menu, const QString &text, const char *command)
{
    QAction *const entry = menu.addAction(text);
    entry->setData(command);
    return entry;
}

} // namespace

AccountUi::AccountUi(QMainWindow &window, QToolBar &toolBar, QAction &before)
    : QObject(&window), m_window(window), m_signInButton(new QToolButton(&toolBar)),
      m_signInTool(toolBar.insertWidget(&before, m_signInButton)), m_status(new QLabel(&window)),
      m_menu(new QMenu(tr("&Account"), &window))
{
    setObjectName("zentrixAccountUi");
    m_signInButton->setObjectName("accountSignInButton");
    m_signInButton->setText(tr("Sign In"));
    m_signInButton->setToolButtonStyle(Qt::ToolButtonTextOnly);
    m_signInTool->setObjectName("actionAccountSignIn");

    m_status->setObjectName("zentrixAccountStatus");
    m_status->setAccessibleName(tr("Vornik Account status"));
    m_status->setTextFormat(Qt::PlainText);
    m_status->setMargin(2);

    // First, because the connections and the first update use the actions that it creates.
    createMenu();
    connectParts();
    updateMenu();
    updateStatus();
    // Only now that the label has its text: else the status bar's height would change later.
    window.statusBar()->insertWidget(0, m_status);
}

// The progress dialog belongs to the window and would outlive this object, and a late launch
// callback must find its context stale.
AccountUi::~AccountUi() { onSignInEnded(); }

void AccountUi::createMenu()
{
    m_menu->setObjectName("menuAccount");
    const QMenu *const help = m_window.findChild<QMenu *>("menu_Help");
    // Without a Help menu the null pointer puts the Account menu at the end.
    m_window.menuBar()->insertMenu(help ? help->menuAction() : nullptr, m_menu);

    // This and the submenu below stay without text until updateMenu fills in the names.
    m_signedInAs = m_menu->addAction(QString());
    m_signedInAs->setEnabled(false);
    QMenu *const computer = m_menu->addMenu(QString());
    m_thisComputer = computer->menuAction();
    addEntry(*computer, tr("Rename…"), "rename");
    addEntry(*m_menu, tr("&Manage Account"), "manage");
    m_menu->addSeparator();
    addEntry(*m_menu, tr("&Sign Out"), "logout");
    m_signIn = addEntry(*m_menu, tr("&Sign In"), "login");

    for (const QMenu *const menu : {m_menu, computer})
        connect(menu, &QMenu::aboutToShow, this, &AccountUi::contextHelpRequested);
    // Rename sits in the submenu, but Qt reports its trigger through the parent menu as well, so
    // one connection is enough.
    connect(m_menu, &QMenu::triggered, this, &AccountUi::onMenuTriggered);
}

void AccountUi::connectParts()
{
    connect(m_signInButton, &QToolButton::clicked, this, &AccountUi::signIn);
    connect(&m_state, &StateModel::stateChanged, this, &AccountUi::updateStatus);
    connect(&m_state, &StateModel::stateChanged, this, &AccountUi::updateMenu);
    // While an operation runs, a rename would be dropped, so the submenu that offers it is
    // disabled.
    connect(&m_operations, &AccountOperations::busyChanged, m_thisComputer, &QAction::setDisabled);
    connect(&m_operations, &AccountOperations::signInPageKnown, this, &AccountUi::openSignInPage);
    connect(&m_operations, &AccountOperations::signInEnded, this, &AccountUi::onSignInEnded);
    connect(&m_operations, &AccountOperations::noticeWaiting, this, &AccountUi::showNotice);
    connect(&m_operations, &AccountOperations::operationFailed, this,
            [this](const QString &message) { inform(accountTitle(), message); });
}

void AccountUi::open(const zxaccount::Config &config,
                     std::shared_ptr<zxaccount::SecretStore> secrets)
{
    // In this mode the operations stay blocked, as they are from the beginning, and no account
    // file is touched.
    if (!qApp->property("editorUiTestMode").toBool())
        m_operations.open(config, std::move(secrets));
}

void AccountUi::updateStatus()
{
    const QString error = m_state.error();
    // Signed out is not the opposite of signed in: without the keyring neither holds, and the
    // button stays hidden.
    m_signInTool->setVisible(m_state.signedOut());
    m_signInButton->setToolTip(error.isEmpty() ? accountTitle() : plainToolTip(error));
    m_status->setText(m_state.signedIn() ? tr("Signed in") : tr("Signed out"));
}

void AccountUi::updateMenu()
{
    m_signedInAs->setText(tr("Signed in as: %1").arg(withoutMnemonic(m_state.displayName())));
    m_thisComputer->setText(
        tr("This computer: %1").arg(withoutMnemonic(m_state.installationName())));
    // The separator goes with the signed-in entries, so a signed-out user sees Sign In alone.
    for (QAction *const entry : m_menu->actions())
        entry->setVisible(entry == m_signIn ? !m_state.signedIn() : m_state.signedIn());
}

void AccountUi::onMenuTriggered(const QAction *action)
{
    emit contextHelpRequested();
    const QString command = action->data().toString();
    if (command == "login")
        signIn();
    else if (command == "rename")
        renameComputer();
    else if (command == "manage")
        manageAccount();
    else if (command == "logout")
        signOut();
}

void AccountUi::renameComputer()
{
    // The pause below only keeps new operations from starting. One that already runs could still
    // change the state under the dialog.
    if (m_operations.isBusy() || !m_state.signedIn())
        return;
    // No poll may change the state under the dialog, or be in the way when the user saves.
    m_operations.setPaused(true);
    ComputerNameDialog dialog(m_state.installationName(), dialogParent());
    const bool isSaved = dialog.exec() == QDialog::Accepted;
    // Ended before the request, which would be refused during a pause. No event is handled in
    // between, so no poll can slip in first.
    m_operations.setPaused(false);
    if (isSaved)
        m_operations.start({AccountOperations::Rename, dialog.name(), m_state.generation(),
                            m_state.nameRevision()});
}

void AccountUi::manageAccount()
{
    emit contextHelpRequested();
    if (!m_state.signedIn())
        return signIn();
    // The address is resolved as a relative one: the path /account/ gives /account/auth/login,
    // whereas /account without the last slash would give /auth/login.
    zxbrowser::openUrl(QUrl(m_operations.config().accountPageUrl).resolved(QUrl("auth/login")));
    m_operations.scheduleCheckIn();
}

void AccountUi::signOut()
{
    // If an operation is under way, the request is remembered and carried out after it.
    if (askYesOrNo(&m_window, tr("Sign Out"), tr("Are you sure you want to sign out?"),
                   QMessageBox::Yes))
        m_operations.start({AccountOperations::SignOut});
}

void AccountUi::showNotice()
{
    // Nothing is lost by leaving: the notice has not been taken, and the signal comes again with a
    // later poll.
    if (QApplication::activeModalWidget())
        return;
    if (const QString notice = m_operations.takeNotice(); !notice.isEmpty())
        showWarning(&m_window, tr("Account sign-out"), notice);
}

void AccountUi::inform(const QString &title, const QString &text) const
{
    QMessageBox box(QMessageBox::Information, title, text, QMessageBox::Ok, dialogParent(),
                    closeButtonOnly);
    runPlainBox(box); // the words may be a service's
}

// The window, or the modal dialog that blocks it.
QWidget *AccountUi::dialogParent() const
{
    QWidget *const modal = QApplication::activeModalWidget();
    // A modal dialog counts only if its chain of parents leads to this window. One that belongs to
    // another window must not become the parent.
    for (const QWidget *owner = modal; owner; owner = owner->parentWidget()) {
        if (owner == &m_window)
            return modal;
    }
    return &m_window;
}

void AccountUi::signIn()
{
    emit contextHelpRequested();
    // A sign-in that runs here, even one that is being cancelled, is brought to the front instead
    // of starting a second one.
    if (m_progressDialog) {
        m_progressDialog->show();
        m_progressDialog->raise();
        return m_progressDialog->activateWindow();
    }
    // There is no progress dialog here, so the pending sign-in belongs to another window.
    if (m_state.signingIn())
        return inform(tr("Sign In"),
                      tr("Sign-in is already in progress in another Zentrix Editor window. "
                         "Return to that window to continue or cancel."));
    const QString computerName = defaultComputerName(QSysInfo::machineHostName());
    // The dialog is created only after a successful start. If another operation is in the way, the
    // click has no effect, and no dialog is left without a sign-in to close it.
    if (m_state.signedIn() || !m_operations.start({AccountOperations::SignIn, computerName}))
        return;

    // Before the dialog is there: the launch belongs to the window that the user has clicked in.
    m_launchContext = zxbrowser::Context::forWindow(dialogParent()->windowHandle());
    m_progressDialog = showSignInProgress(tr("Preparing sign-in…"));
    // On Cancel the dialog would hide itself. Qt has made that connection by name, and only the
    // same form undoes it.
    disconnect(m_progressDialog, SIGNAL(canceled()), m_progressDialog, SLOT(cancel()));
    connect(m_progressDialog, &QProgressDialog::canceled, this, &AccountUi::cancelSignIn);
    connect(&m_operations, &AccountOperations::signInProgressed, m_progressDialog,
            &QProgressDialog::setLabelText);
}

QProgressDialog *AccountUi::showSignInProgress(const QString &text)
{
    auto *const dialog =
        new SizedProgressDialog(text, tr("Cancel"), 0, 0, dialogParent(), closeButtonOnly);
    dialog->setWindowTitle(accountTitle());
    dialog->setWindowModality(Qt::WindowModal);
    // The dialog must stay until onSignInEnded takes it away, so it may neither close nor reset by
    // itself.
    dialog->setAutoClose(false);
    dialog->setAutoReset(false);
    dialog->show();
    return dialog;
}

void AccountUi::openSignInPage(const QString &url)
{
    // The context is stale once its sign-in is over, and so before this object goes.
    const auto onLaunched = [this, context = m_launchContext](zxbrowser::Result result) {
        using enum zxbrowser::Result;
        // If no page could be opened, nobody can finish the sign-in, so it is cancelled. A stale
        // context means that this has already happened or that the sign-in is over.
        if (!context.isStale() && (result == Failed || result == Cancelled))
            cancelSignIn();
    };
    zxbrowser::openUrlWhenShown(url, m_progressDialog, m_launchContext, onLaunched);
}

void AccountUi::cancelSignIn()
{
    emit contextHelpRequested();
    // First, so that a launch result which arrives from now on doesn't cancel once more.
    m_launchContext.cancel();
    if (m_progressDialog) {
        // The services may take half a minute to answer, and the user works on meanwhile. Qt
        // changes the modality of hidden windows alone. A second cancel puts the dialog away.
        m_progressDialog->hide();
        // True on the first cancel only. By the second the dialog is non-modal, and it stays
        // hidden.
        if (m_progressDialog->isModal()) {
            m_progressDialog->setLabelText(tr("Cancelling sign-in…"));
            m_progressDialog->setWindowModality(Qt::NonModal);
            // Qt hides it again after a click on its close button.
            QTimer::singleShot(0, m_progressDialog, &QWidget::show);
        }
    }
    // The warning is no child of the progress dialog, which may go while the warning is shown.
    if (const Result<> cancelled = m_operations.cancelSignIn(); !cancelled)
        showWarning(m_progressDialog ? m_progressDialog->parentWidget() : &m_window,
                    tr("Sign-in cancellation"), cancelled.error());
}

void AccountUi::onSignInEnded()
{
    m_launchContext.cancel();
    // The member is cleared at once, so that signIn can make a new dialog. The old one is deleted
    // later, since one of its own signals may still be running. A second call finds nothing to do.
    if (QProgressDialog *const dialog = std::exchange(m_progressDialog, nullptr)) {
        dialog->hide();
        dialog->deleteLater();
    }
}
