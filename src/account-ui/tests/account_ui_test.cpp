/*
 * Tests the account's interface as a whole, with real windows and operations against a test
 * account and its service. Editor plays one run of the program, so building a second one plays a
 * restart or another window. Desktop stands in for the browser and collects the pages, and
 * HeldRoute stops the service in the middle of an operation. Results come from other threads and
 * timers, so most checks wait with EVENTUALLY. A plain check is used where the result must already
 * be there.
 */
#include "account-ui/account_ui.h"

#include "account-ui/computer_name_dialog.h"
#include "account/account_store.h"
#include "account/augury_context.h"
#include "browser-launch/launch_platform.h"
#include "testing/eventually.h"
#include "testing/modal_dialog.h"
#include "testing/services/test_account.h"

#include <QDialogButtonBox>
#include <QJsonArray>
#include <QLineEdit>
#include <QMainWindow>
#include <QMenuBar>
#include <QProgressDialog>
#include <QSignalSpy>
#include <QTest>
#include <QToolBar>
#include <QToolButton>

using namespace zxaccount;

namespace {

// A desktop whose browser only notes the pages. The test decides whether the user goes on.
struct Desktop : zxbrowser::Platform {
    zxbrowser::Native createNativeContext(QWindow *, zxbrowser::PlatformKind) override
    {
        return {};
    }
    void prepareLaunch(QObject *, const zxbrowser::Native &, const zxbrowser::Ready &) override {}
    void launchNative(QObject *, const QUrl &, const zxbrowser::Native &, const QString &,
                      const zxbrowser::Callback &) override
    {}

    // A false answer plays a desktop without a browser, upon which the interface cancels the
    // sign-in.
    bool openDefault(const QUrl &url) override
    {
        pages += url.toString(QUrl::FullyEncoded);
        return hasBrowser;
    }

    QStringList pages;
    bool hasBrowser = true;
};

// Holds the answers of a route back until it is opened or goes.
class HeldRoute
{
public:
    HeldRoute(AccountService &service, const QString &route)
    {
        // The handler shares the future and blocks in wait, so the request stays unanswered while
        // the promise lives.
        service.intercept(route, [open = m_open.get_future().share()](auto &) { open.wait(); });
    }

    // Assigning a new promise abandons the old one. That makes its future ready, with an error
    // that wait doesn't throw, and the handler goes on. The destructor has the same effect.
    void open() { m_open = {}; }

private:
    std::promise<void> m_open;
};

// A window with nothing but the account. It notes and closes every box that only tells something.
struct Editor {
    explicit Editor(TestAccount &account)
    {
        window.resize(800, 600);
        window.show();
        reader.callOnTimeout([this] { readMessage(); });
        reader.start(5);
        // The pointer has no owner: it refers to the account's secrets and never deletes them.
        ui.open(account.config, {std::shared_ptr<void>(), &account.secrets});
    }

    void readMessage()
    {
        auto *const box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
        // Questions with Yes and No have no Ok button, so they are left to answerDialog.
        if (box && box->isActiveWindow() && box->button(QMessageBox::Ok)) {
            messages += box->windowTitle() + ": " + box->text();
            box->button(QMessageBox::Ok)->click();
        }
    }

    QAction &entry(const QString &command) const
    {
        const QList<QAction *> actions = window.findChildren<QAction *>();
        // The command must be one that the menu has, since the result is used without a check for
        // the end.
        return **std::ranges::find(actions, QVariant(command), &QAction::data);
    }

    AccountOperations &operations() const { return *ui.findChild<AccountOperations *>(); }
    bool isIdle() const { return !operations().isBusy(); }
    bool isSignedIn() const { return ui.sceneReport()["statusText"] == "Signed in"; }
    bool offersSignIn() const { return ui.sceneReport()["signInVisible"].toBool(); }
    QStringList menu() const { return ui.sceneReport()["accountMenu"].toVariant().toStringList(); }
    QToolButton &button() const { return *window.findChild<QToolButton *>("accountSignInButton"); }
    QProgressDialog *progress() const { return window.findChild<QProgressDialog *>(); }

    void chooseWhenIdle(const QString &command) const
    {
        EVENTUALLY(isIdle());
        entry(command).trigger();
    }

    void signOut(QMessageBox::StandardButton answer) const
    {
        // Arranged beforehand, because the trigger below returns only after the question has been
        // answered.
        answerDialog(
            [answer](QWidget &box) { static_cast<QMessageBox &>(box).button(answer)->click(); });
        entry("logout").trigger();
    }

    void rename(const QString &name) const
    {
        // The answer must be ready before the entry is chosen, as the dialog runs an event loop of
        // its own.
        answerDialog([name](QWidget &dialog) {
            QTest::keyClicks(dialog.focusWidget(), name); // over the old name, which is selected
            QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
        });
        chooseWhenIdle("rename");
    }

    // Declared first and so destroyed last: the tool bar and the interface refer to it.
    QMainWindow window;
    QToolBar &bar = *window.addToolBar("Tools");
    AccountUi ui{window, bar, *bar.addAction("Last")};
    QTimer reader;
    QStringList messages;
};

} // namespace

class AccountUiTest : public QObject
{
    Q_OBJECT

    void beginSignIn(const Editor &editor)
    {
        m_desktop.pages.clear();
        // Both are needed: the button may already be visible while an operation still runs, and
        // the click would then be dropped.
        EVENTUALLY(editor.offersSignIn() && editor.isIdle());
        editor.button().click();
        // The sign-in now waits for the user, whom a test plays with a ScriptedBrowser.
        EVENTUALLY(!m_desktop.pages.isEmpty());
    }

    // The launcher is given a pointer to it, so it lives as long as the test object and not just
    // for one test.
    Desktop m_desktop;

private slots:
    void init()
    {
        // Qt calls init before each test function and each row of its data, so no pages carry
        // over.
        m_desktop = {};
        zxbrowser::setLaunchOverrides(&m_desktop, 0, 0, {});
    }

    // Follows a sign-in through a slow cancel, a second attempt and a restart.
    void signsInAfterACancelAndStaysSignedIn()
    {
        TestAccount account;
        account.service.setUserName("Ada & <b>Co");
        std::optional<Editor> editor(account);
        beginSignIn(*editor);
        QCOMPARE(editor->menu(), QStringList{"&Sign In"});
        QCOMPARE(editor->progress()->labelText(), "Waiting for browser sign-in…");

        // With the answer held back, the sign-in can't end, and the time of cancelling can be
        // looked at.
        HeldRoute cancel(account.service, "cancel");
        editor->progress()->close();
        // The first close hides the dialog, and a zero timer shows it again without modality,
        // hence the wait.
        EVENTUALLY(editor->progress()->isVisible());
        QCOMPARE(editor->progress()->labelText(), "Cancelling sign-in…");
        QVERIFY(!QApplication::activeModalWidget());
        // The second close puts it away for good, although the sign-in is still ending.
        editor->progress()->close();
        QVERIFY(!editor->progress()->isVisible());
        editor->button().click(); // the next sign-in has to wait
        // The click has brought the old dialog back instead of starting another sign-in.
        QVERIFY(editor->progress()->isVisible() && !QApplication::activeModalWidget());
        cancel.open();
        EVENTUALLY(!editor->progress());
        QVERIFY(!editor->isSignedIn());

        beginSignIn(*editor);
        ScriptedBrowser browser;
        browser.open(m_desktop.pages.first());
        EVENTUALLY(editor->isSignedIn() && !editor->progress());
        // This route is reached last in the chain: the sign-in owes a start-up, and the start-up
        // is followed by the credentials.
        EVENTUALLY(account.service.routes().contains("augury-credentials"));
        QVERIFY(!editor->offersSignIn());
        QCOMPARE(editor->messages, QStringList());

        // The old editor is destroyed before the new one is built, as in a restart.
        editor.emplace(account);
        EVENTUALLY(editor->isSignedIn());
        const QString computer = defaultComputerName(QSysInfo::machineHostName());
        // The doubled & is the menu's way to show one, the tag stays plain text, and the empty
        // entry is the separator.
        QCOMPARE(editor->menu(),
                 QStringList({"Signed in as: Ada && <b>Co", "This computer: " + computer,
                              "&Manage Account", "", "&Sign Out"}));
    }

    void endsSignInQuietlyWithoutABrowser()
    {
        TestAccount account;
        const Editor editor(account);
        m_desktop.hasBrowser = false;
        beginSignIn(editor);
        EVENTUALLY(!editor.progress());
        QVERIFY(account.service.routes().contains("cancel"));
        // The error has the code "cancelled", which is not reported to the user.
        QCOMPARE(editor.messages, QStringList());
    }

    void tellsWhyASignInFailed()
    {
        TestAccount account;
        const Editor editor(account);
        // The service plays a user who refuses in the browser. Unlike a cancel, this has to be
        // told.
        account.service.userDeclines = true;
        beginSignIn(editor);
        ScriptedBrowser browser;
        browser.open(m_desktop.pages.first());
        EVENTUALLY(!editor.messages.isEmpty());
        QCOMPARE(editor.messages, QStringList{"Vornik Account: Browser sign-in was declined."});
        QVERIFY(editor.offersSignIn());
    }

    void leavesASignInToItsWindowAndEndsItWithThatWindow()
    {
        TestAccount account;
        std::optional<Editor> first(account);
        beginSignIn(*first);
        // The modal box is looked up for the whole application, so the first editor's reader could
        // take the message meant for the second.
        first->reader.stop();
        const Editor second(account);
        EVENTUALLY(second.offersSignIn());
        second.button().click();
        // No wait is needed: the click returns only after the box has been read and closed.
        QVERIFY(second.messages.value(0).startsWith("Sign In: Sign-in is already in progress"));
        QVERIFY(!second.progress());

        first.reset();
        // Destroying the editor waits for its worker, so the service has heard of the cancel by
        // now.
        QVERIFY(account.service.routes().contains("cancel"));
        QCOMPARE(account.snapshot()["signInPending"], false);
    }

    void renamesTheComputer()
    {
        TestAccount account;
        QVERIFY(account.signIn());
        const Editor editor(account);
        EVENTUALLY(editor.isSignedIn());
        // The blanks around the name are typed on purpose, and the dialog trims them.
        editor.rename("  Stage left ");
        EVENTUALLY(editor.menu().contains("This computer: Stage left"));
        QCOMPARE(account.service.installation().name, "Stage left");

        // Offline the rename fails. The user gets a message, and the menu keeps the name that the
        // service knows.
        account.service.isOnline = false;
        editor.rename("Attic");
        EVENTUALLY(!editor.messages.isEmpty());
        QVERIFY(editor.menu().contains("This computer: Stage left"));
    }

    // A sign-out has to work without the service, which is told later.
    void signsOutOffline()
    {
        TestAccount account;
        QVERIFY(account.signIn());
        account.service.isOnline = false;
        std::optional<Editor> editor(account);
        EVENTUALLY(editor->isSignedIn() && editor->isIdle());
        editor->signOut(QMessageBox::No);
        EVENTUALLY(editor->isIdle());
        QVERIFY(editor->isSignedIn());
        editor->signOut(QMessageBox::Yes);
        EVENTUALLY(editor->offersSignIn());
        QCOMPARE(editor->messages, QStringList());
        // The sign-out is complete on this side, and what the service still has to hear is stored.
        QCOMPARE(account.snapshot()["serverLogoutPending"], true);

        // The stored sign-out must also hold in the next run.
        editor.emplace(account);
        EVENTUALLY(editor->offersSignIn());
    }

    void signsOutAfterTheOperationThatIsInTheWay_data()
    {
        QTest::addColumn<bool>("isClosedMeanwhile");
        QTest::newRow("in the same run") << false;
        QTest::newRow("closed meanwhile") << true;
    }

    // The sign-out is requested while the credentials are being set up, so it can't start at once.
    // It must take effect either after that operation or, if the program is closed first, through
    // what wrapUp stores.
    void signsOutAfterTheOperationThatIsInTheWay()
    {
        QFETCH(bool, isClosedMeanwhile);
        TestAccount account;
        QVERIFY(account.signIn());
        // Declared before the held route and so destroyed after it. Otherwise a failing check
        // would leave the editor waiting for an answer that is still held.
        std::optional<Editor> editor;
        HeldRoute credentials(account.service, "augury-credentials");
        editor.emplace(account);
        EVENTUALLY(account.service.routes().contains("augury-credentials"));
        // The start-up has signed the user in, and the operation after it hangs at the held route.
        QVERIFY(editor->isSignedIn() && !editor->isIdle());
        editor->signOut(QMessageBox::Yes);
        if (isClosedMeanwhile)
            editor->ui.wrapUp();
        // Only after wrapUp, so that the operation can't end before the sign-out is stored, and
        // before the new editor, because destroying the old one waits for the worker.
        credentials.open();
        if (isClosedMeanwhile)
            editor.emplace(account);
        EVENTUALLY(editor->offersSignIn());
        // The service has dropped the installation too, so the sign-out was more than a local one.
        QCOMPARE(account.service.liveInstallations(), 0);
    }

    void opensTheAccountPageAndChecksIn()
    {
        TestAccount account;
        QVERIFY(account.signIn());
        const Editor editor(account);
        EVENTUALLY(editor.isSignedIn());
        editor.entry("manage").trigger();
        // The check-in is carried by a poll and shows up in the stored state.
        EVENTUALLY(account.snapshot().contains("accountFollowupDue"));
        EVENTUALLY(m_desktop.pages ==
                   QStringList{account.service.origin() + "/account/auth/login"});

        // The follow-up is due, long before the next regular synchronisation.
        account.service.renameInstallation("From the web");
        // The change is stored only when no operation is running that could get in its way.
        EVENTUALLY(editor.isIdle());
        // One second after the start of 1970 is long past, so the next poll that sees it
        // synchronises.
        account.store({
            {"accountFollowupAt", 1}
        });
        EVENTUALLY(editor.menu().contains("This computer: From the web"));
    }

    void followsOtherProgramsAndTheKeyring()
    {
        TestAccount account;
        const Editor editor(account);
        EVENTUALLY(editor.offersSignIn() && editor.isIdle());
        // Signs in past the editor, as another program would. The editor learns of it through the
        // database alone.
        QVERIFY(account.signIn());
        EVENTUALLY(editor.isSignedIn());

        account.secrets.isAvailable = false;
        // Tried repeatedly, because a poll is refused within a second of the one before.
        EVENTUALLY(editor.operations().start({AccountOperations::Poll})); // as once a minute
        EVENTUALLY(editor.button().toolTip() == sentence::keyringUnavailable);
        QVERIFY(!editor.isSignedIn() && !editor.offersSignIn());
        QSignalSpy polls(&editor.operations(), &AccountOperations::busyChanged);
        // An operation gives two signals, one at its start and one at its end, so six stand for
        // three polls.
        EVENTUALLY(polls.size() >= 6 && editor.isIdle());
        // Without a snapshot the editor looks again at the short interval, because no file change
        // tells that the keyring has been unlocked.
        QCOMPARE(editor.operations().findChild<QTimer *>()->interval(), 2000);
        account.secrets.isAvailable = true;
        EVENTUALLY(editor.isSignedIn() && editor.isIdle());

        QVERIFY(account.client.setupAuguryCredentials());
        QVERIFY(invalidateAuguryInstallation(account.client,
                                             loadAuguryState(account.client).value(), true));
        // Only looks at the notice. Taking it here would leave nothing for the editor to show.
        const QString notice = takeAuguryNotice(account.config, false);
        EVENTUALLY(!editor.messages.isEmpty());
        QCOMPARE(editor.messages, QStringList{"Account sign-out: " + notice});
        QVERIFY(editor.offersSignIn());
        // Showing the notice has also removed it, so it comes up once.
        QCOMPARE(takeAuguryNotice(account.config, false), "");
    }

    // Neither its own reading nor another window's wakes it, but each write does.
    void restsUntilTheAccountChanges()
    {
        // Half the regular interval of 60 s, so that waiting for that synchronisation is not
        // enough to pass.
        constexpr int beforeTheNextSync = 30'000;
        TestAccount account;
        const Editor editor(account), other(account);
        QSignalSpy operations(&editor.operations(), &AccountOperations::busyChanged);
        // Three quiet seconds are longer than the 2 s interval, so an editor that kept polling
        // would be noticed.
        const auto rests = [&] { return !operations.wait(3000) && editor.isIdle(); };
        QVERIFY(QTest::qWaitFor(rests, beforeTheNextSync));

        // In a new folder, because the old one was put aside
        QVERIFY(QDir().rename(account.config.stateDir, account.folder.filePath("old")));
        // Launching a poll creates the folder again and sets the watches anew. Without it the
        // watch would have gone with the old folder.
        EVENTUALLY(editor.operations().start({AccountOperations::Poll}));
        EVENTUALLY(editor.isIdle());
        QVERIFY(QTest::qWaitFor(rests, beforeTheNextSync));
        QVERIFY(account.signIn());
        QTRY_VERIFY_WITH_TIMEOUT(editor.isSignedIn(), beforeTheNextSync);
        // Right after a poll, and by a program that keeps the database open
        AccountStore store(account.config);
        QVERIFY(store.readGeneration());
        QVERIFY(QTest::qWaitFor(rests, beforeTheNextSync));
        // Three quiet seconds have just passed, so the poll is not refused as too early.
        QVERIFY(editor.operations().start({AccountOperations::Poll}));
        EVENTUALLY(editor.isIdle());
        // The store is still open, so this write may show in the write-ahead log alone.
        QVERIFY(store.invalidateContext());
        QTRY_VERIFY_WITH_TIMEOUT(editor.offersSignIn(), beforeTheNextSync);
    }

    void savesOnlyAFitName_data()
    {
        QTest::addColumn<QString>("typed");
        QTest::addColumn<QString>("kept");
        QTest::addColumn<bool>("canSave");
        const QString long119(119, 'x');
        QTest::newRow("another") << "Stage"
                                 << "Stage" << true;
        // Trimmed, this is the current name, so there is nothing to save.
        QTest::newRow("the same, with blanks") << " Studio "
                                               << " Studio " << false;
        QTest::newRow("blanks") << "  "
                                << "  " << false;
        // The trimmed name would do, but the raw text holds a control character.
        QTest::newRow("tab") << "Stage\t"
                             << "Stage\t" << false;
        // The ä takes two bytes and would bring the text to 121. It is dropped whole, along with
        // what follows, and not cut in half.
        QTest::newRow("cut before a character") << long119 + "äbc" << long119 << true;
    }

    void savesOnlyAFitName()
    {
        QFETCH(QString, typed);
        ComputerNameDialog dialog("Studio", nullptr);
        dialog.show();
        const QPushButton *save =
            dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok);
        // The name is unchanged at first, so Save is off. The width is the smallest that the
        // dialog asks for.
        QVERIFY(!save->isEnabled() && dialog.width() >= 440);
        // The old name is selected, so the insertion replaces it.
        dialog.findChild<QLineEdit *>()->insert(typed);
        QTEST(dialog.textValue(), "kept");
        QTEST(save->isEnabled(), "canSave");
    }

    void namesTheComputerAfterItsHost()
    {
        // Blanks and the line break at the ends go, and so does the control character in the
        // middle.
        QCOMPARE(defaultComputerName(" stu\adio\n"), "studio · Linux");
        // Nothing is left of this host name, so the fixed name is used, without a suffix.
        QCOMPARE(defaultComputerName("\a"), "Linux computer");
        // 55 letters of two bytes and the suffix of 9 make 119 bytes. One more letter would make
        // 121, which is over the limit.
        QCOMPARE(defaultComputerName(QString("ä").repeated(60)),
                 QString("ä").repeated(55) + " · Linux");
    }
};

QTEST_MAIN(AccountUiTest)
#include "account_ui_test.moc"
