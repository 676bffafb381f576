/*
 * Runs the main window against a simulated device, a web host and a collector of usage events, and
 * checks the dialogs shown, the state of the device and the events sent. World sets this up once,
 * and start() opens a window in it; calling start() again acts as the next launch, with settings,
 * host and device as they were left. A test changes the feed, calls publish() to sign and offer
 * it, triggers actions and reads the titles and messages with takeSeen(), which also empties the
 * list. Usage events are read only after the window that recorded them is gone.
 */
#include "app/main_window.h"
#include "base/editor_window.h"
#include "base/usage.h"
#include "model/pipes/edit_values.h"
#include "model/pipes/kind_table.h"
#include "product.h"
#include "services/services.h"
#include "testing/attentive_user.h"
#include "testing/eventually.h"
#include "testing/files.h"
#include "testing/firmware_image.h"
#include "testing/full_disk.h"
#include "testing/services/collector.h"
#include "testing/services/web_host.h"
#include "testing/simulator/simulated_device.h"
#include "testing/user_folders.h"

#include <QCryptographicHash>
#include <QDesktopServices>
#include <QJsonDocument>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QTemporaryDir>
#include <QTest>

using Fault = SimulatedDevice::Fault;

namespace {

// Milliseconds. It only bounds a wait that would never succeed, as the waits return as soon as
// their condition holds.
constexpr int patience = 60'000;
constexpr char firmwareOffer[] = "Firmware Update Available";
// The period runs from 2001 to 2999, so the message is current whenever the tests run. Its version
// 7 comes back in the msg_shown event.
constexpr char announcement[] = R"({"version": 7, "start": "2001-01-01T00:00:00Z", "title": "Hello",
                                    "end": "2999-01-01T00:00:00Z", "contents": "<p>News</p>"})";
// The lead "new" is what flashedLead() returns after a successful flash, which tells this image
// from the one before.
const QByteArray firmware = firmwareFile("new", imageOf(1000));

// The editor, its user, a device with two presets, and the maker's services. These offer the
// firmware 1.17.1.
struct World {
    World()
    {
        forgetEarlierRuns();
        QSettings().setValue("aiToolsEnabled", false); // their check would end at any time
        device.with([](SimulatedMemory &memory) {
            // What the device reports once it has been flashed. Before that it reports 1.16.9, so
            // the published 1.17.1 counts as an update.
            memory.flashedFirmware = {1, 17, 1};
            for (const int slot : {0, 1}) {
                memory.stored(slot).store.setPipe(1, *pipeFromTypeName("Input"));
                memory.stored(slot).store.setPortHead(0, 1);
                memory.stored(slot).name = slot == 0 ? "First" : "Second";
            }
            memory.values[BoxComValue::LastStoredPreset] = 1;
            // Preset 0 is the one being played although preset 1 was stored last. After an update
            // "First" has to be back, so the two must differ.
            memory.load(0);
        });
        host.put("/new.vfw", {firmware});
        // The hash belongs to exactly these bytes. A host file that differs by one byte is refused
        // after the download.
        feed.firmware = {"1.17.1", false, host.url("/new.vfw"),
                         QCryptographicHash::hash(firmware, QCryptographicHash::Sha256).toHex()};
        publish();
        user.duringProgress = [](QProgressDialog &progress) {
            // A progress dialog without a button offers no way to cancel, so closing it must not
            // stop the work. Every test with such a dialog checks this along the way.
            if (!progress.findChild<QPushButton *>())
                progress.close(); // in vain
        };
    }

    // The host keeps the signed bytes of the last call, so a change of the feed takes effect only
    // after calling this again.
    void publish() { host.put(WebHost::feedPath, {signedFeed(feed.json(), keys)}); }

    // Gives what the user gets to see.
    QStringList start()
    {
        // emplace destroys the previous window before it makes the new one, which is how a second
        // start() becomes a restart.
        window.emplace().show();
        const PublicKey key{keys.publicKey()};
        ServiceAddresses addresses;
        addresses.feed = {host.url(""), key, signedFeed(builtIn.json(), keys)};
        addresses.collector = {collector.origin(), key};
        window->startServices(addresses);
        QEventLoop untilChecked;
        // The loop can only end once the check nested in it has returned, so the 50 ms are a
        // minimum and not a limit for the check.
        QTimer::singleShot(50, &untilChecked, &QEventLoop::quit); // the check runs inside the loop
        untilChecked.exec();
        return user.takeSeen();
    }
    QStringList choose(const char *name)
    {
        // trigger() returns after the dialogs it opened have been answered by the simulated user,
        // so what was seen is complete for commands that work synchronously. Others need
        // EVENTUALLY.
        action(name).trigger();
        return user.takeSeen();
    }
    QAction &action(const char *name) { return *window->findChild<QAction *>(name); }
    Workbench &bench() { return window->workbench(); }

    QByteArray flashedLead()
    {
        return device.with([](const SimulatedMemory &memory) { return memory.flashLead; });
    }
    // As JSON, from the last such event that has reached the collector.
    QString properties(const QString &event, const QString &without = "sn")
    {
        // Without such an event lastIndexOf gives -1 and value() an empty object, so the result is
        // "{}". One test uses this to show that nothing was sent. QJsonObject sorts its keys, so
        // expected strings list them alphabetically.
        QJsonObject found =
            collector.events().value(collector.eventNames().lastIndexOf(event))["z"].toObject();
        found.remove(without);
        return QJsonDocument(found).toJson(QJsonDocument::Compact);
    }

    static inline const KeyPair keys;
    // The feed with the higher wversion decides about versions. With 42 the built-in one normally
    // loses to the host's, and it knows no firmware newer than the device's.
    FeedContent feed, builtIn{.wversion = 42, .firmware = {"1.16.9"}};
    WebHost host;
    Collector collector{keys};
    SimulatedDevice device;
    AttentiveUser user;
    std::optional<FullDisk> fullDisk;
    // Declared last and so destroyed first, while the device, the collector and the user are still
    // there for whatever the window does at its end.
    std::optional<MainWindow> window;
};

using Mishap = std::function<void(World &)>;

} // namespace

// Lets a test table carry a function as a column.
Q_DECLARE_METATYPE(Mishap)

class ServicesInWindowTest : public QObject
{
    Q_OBJECT

public slots:
    // setUrlHandler calls this by name, so it has to stay a slot with this signature. It stands in
    // for the browser, and m_duringLaunch for what happens while that starts.
    void openUrl(const QUrl &url)
    {
        m_openedUrls << url.toString();
        m_duringLaunch();
    }

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void tellsNewsOnce();
    void tellsNewsOnceOnAFullDisk();
    void offersNoUpdateToWhoTypes();
    void answersAtOnceToACommandByKeys();
    void tellsOnceToWhoConnectsFirst_data();
    void tellsOnceToWhoConnectsFirst();
    void tellsOnceToWhoConnectsDuringTheCheck();
    void unusableFeedChangesNothing_data();
    void unusableFeedChangesNothing();
    void newerBuiltInFeedWins();
    void showsTheNewsOfARememberedFirmware();
    void closesForANewEditor();
    void updatesTheFirmwareOnce();
    void cancelsTheDownloadOfAFirmware();
    void offersARequiredUpdate();
    void tellsOnceThatAnUpdateFailed_data();
    void tellsOnceThatAnUpdateFailed();
    void flashesAFile_data();
    void flashesAFile();
    void sendsNothingOnceSwitchedOff();

private:
    QStringList m_openedUrls;
    std::function<void()> m_duringLaunch = [] {};
};

void ServicesInWindowTest::tellsNewsOnce()
{
    World world;
    world.feed.message = announcement;
    world.publish();
    QCOMPARE(world.start(), QStringList({"Hello", "What's New?"}));
    QCOMPARE(world.start(), QStringList());
    QCOMPARE(world.properties("msg_shown"), R"({"f":true,"v":7})");

    world.choose("actionAutomaticUpdateCheck");
    // Counted before the restart, to show that with the automatic check off the host isn't asked
    // at all.
    const std::size_t requests = world.host.requests().size();
    QCOMPARE(world.start(), QStringList());
    QCOMPARE(world.host.requests().size(), requests);
    QVERIFY(world.action("actionLatestMessage").isVisible());
    QCOMPARE(world.choose("actionLatestMessage"), {"Hello"});
    // The device has 1.16.9 and the feed 1.17.1, but with the automatic check off connecting
    // offers nothing. The check by hand in the next line still does.
    QCOMPARE(world.choose("actionConnect"), QStringList());
    QCOMPARE(world.choose("actionCheckForUpdates"), {firmwareOffer});
    world.bench().sync().disconnectPorts(); // as a lost link: the device's entry stays
    // With a device connected this entry would show the firmware offer. Without a link it has to
    // fall back to the news of the editor.
    QCOMPARE(world.choose("actionWhatsNew"), {"What's New?"});
}

// Nothing remembers there that the user has read them.
void ServicesInWindowTest::tellsNewsOnceOnAFullDisk()
{
    World world;
    // This start still has room on the disk and uses up "What's New?", so only the message is left
    // for the one below.
    world.start();
    world.feed.message = announcement;
    world.publish();
    world.fullDisk.emplace(100);
    QCOMPARE(world.start(), {"Hello"});
}

// Their next Enter would close the offer unread.
void ServicesInWindowTest::offersNoUpdateToWhoTypes()
{
    World world;
    world.start();
    world.feed.editor = {"99.0.0", false, "download://new-editor"};
    world.publish();
    // Belongs to no window of World, so typing has to be noticed in the whole application.
    QPlainTextEdit description;
    QTest::keyClick(&description, Qt::Key_A);
    QTest::mouseClick(description.viewport(), Qt::LeftButton); // and types on there
    QCOMPARE(world.start(), QStringList());
    EVENTUALLY(world.user.takeSeen() == QStringList("Editor Update Available"));
}

// The letter of a menu's entry is no text.
void ServicesInWindowTest::answersAtOnceToACommandByKeys()
{
    World world;
    world.start();
    QMenu menu;
    menu.addAction(&world.action("actionCheckForUpdates"));
    menu.popup({});
    QTest::keyClick(&menu, Qt::Key_C);
    // Read without waiting: the key chose a command, so it must not hold the answer back as typing
    // does.
    QCOMPARE(world.user.takeSeen().size(), 1);
}

void ServicesInWindowTest::tellsOnceToWhoConnectsFirst_data()
{
    QTest::addColumn<QByteArray>("firmware");
    QTest::addColumn<QString>("news");
    QTest::newRow("new firmware") << QByteArray("1.17.1") << QString(firmwareOffer);
    // The same version as the device's, so there is no update and the news of the editor takes its
    // place.
    QTest::newRow("none") << QByteArray("1.16.9") << QString("What's New?");
}

void ServicesInWindowTest::tellsOnceToWhoConnectsFirst()
{
    QFETCH(QByteArray, firmware);
    QFETCH(QString, news);
    World world;
    world.feed.firmware.version = firmware;
    world.publish();
    // Keeps the user busy for as long as the test wants. The start and the connection then both
    // have something to tell, and only one dialog may come once the drag ends.
    setPipeDragActive(true); // Who types is busy only for a moment.
    QCOMPARE(world.start(), QStringList());
    QCOMPARE(world.choose("actionConnect"), QStringList());
    setPipeDragActive(false);
    EVENTUALLY(world.user.takeSeen() == QStringList(news));
    QTest::qWait(1000); // longer than whoever waits for the user
    QCOMPARE(world.user.takeSeen(), QStringList());
}

void ServicesInWindowTest::tellsOnceToWhoConnectsDuringTheCheck()
{
    World world;
    world.start();
    world.feed.message = announcement;
    world.publish();
    const QAction &check = world.action("actionCheckForUpdates");
    // The action is disabled while a check runs, which marks the moment to connect. The timer
    // postpones the trigger to the event loop, so it runs inside the check and not inside the
    // signal.
    connect(&check, &QAction::changed, &check, [&] {
        if (!check.isEnabled())
            QTimer::singleShot(0, &world.action("actionConnect"), &QAction::trigger);
    });
    world.window->findChild<UpdateCheck *>()->runStartupUpdateCheck();
    QTest::qWait(1000); // longer than whoever waits for the user
    QCOMPARE(world.user.takeSeen(), QStringList({firmwareOffer, "Hello"}));
}

void ServicesInWindowTest::unusableFeedChangesNothing_data()
{
    QTest::addColumn<int>("status");
    QTest::addColumn<QString>("message");
    // The transfer itself succeeds, so only the signature can give the feed away.
    QTest::newRow("forged") << 200 << "Checking for updates failed, please check manually at <a";
    QTest::newRow("server down") << 503 << "The network request failed with error 503!";
}

void ServicesInWindowTest::unusableFeedChangesNothing()
{
    QFETCH(int, status);
    QFETCH(QString, message);
    World world;
    world.start();
    // If it were accepted it would show: 99 beats the wversion from before, and 9.0.0 would be
    // offered as a new editor. The fresh key pair makes its signature invalid.
    const FeedContent forged{.wversion = 99, .editor = {"9.0.0"}};
    world.host.put(WebHost::feedPath, {signedFeed(forged.json(), KeyPair()), status});

    // Compares only the beginning, as the rest of the text contains an address.
    QCOMPARE(world.choose("actionCheckForUpdates").join('|').left(message.size()), message);
    QCOMPARE(world.choose("actionWhatsNew"), {"What's New?"});
    QCOMPARE(world.start(), QStringList());
    QCOMPARE(world.choose("actionConnect"), {firmwareOffer}); // by the feed from before
}

void ServicesInWindowTest::newerBuiltInFeedWins()
{
    World world;
    world.builtIn.wversion = world.feed.wversion + 1;
    world.feed.message = announcement;
    world.publish();
    // The message exists only in the host's feed and is shown although that feed is older.
    // Versions come from the built-in feed with its 1.16.9, so connecting offers nothing below.
    QCOMPARE(world.start(), QStringList({"Hello", "What's New?"}));
    QVERIFY(world.action("actionLatestMessage").isVisible());
    QCOMPARE(world.choose("actionConnect"), QStringList());
    QCOMPARE(world.choose("actionCheckForUpdates"),
             {QString("The Editor version %1 is the latest available!").arg(product::version)});

    // Both feeds now have the same wversion, since the built-in one was set to one more. A tie
    // goes to the host's feed, so 1.17.1 is offered.
    ++world.feed.wversion;
    world.publish();
    QCOMPARE(world.choose("actionCheckForUpdates"), {firmwareOffer});
}

void ServicesInWindowTest::showsTheNewsOfARememberedFirmware()
{
    World world;
    const auto askForNews = [&world] {
        // Calls the slot by its name, so renaming it breaks this at run time and not when
        // compiling.
        QMetaObject::invokeMethod(world.window->findChild<UpdateCheck *>(), "showWhatsNew",
                                  Q_ARG(WhatsNewScenario, WhatsNewScenario::FirmwareChanged));
        return world.user.takeSeen();
    };
    world.start();
    world.choose("actionConnect");
    QCOMPARE(askForNews(), {firmwareOffer});
    // Only the remembered version changes between the two questions; the device and the feed stay
    // as they are.
    QSettings().setValue("version3/firmwareVersion", "1.16.0");
    QCOMPARE(askForNews(), QStringList());
}

void ServicesInWindowTest::closesForANewEditor()
{
    World world;
    world.feed.editor = {"99.0.0", false, "download://new-editor"};
    world.publish();
    QCOMPARE(world.start(), {"Editor Update Available"});

    // A text stays in the list after use, so this button is pressed again whenever the offer comes
    // up below.
    world.user.buttons << "Download Latest Editor";
    // No handler is set for the scheme yet, so starting the browser fails. The window must then
    // stay open and usable.
    QCOMPARE(world.choose("actionWhatsNew"), {"Editor Update Available"});
    const QStringList failure{
        "No browser could be started. You can download the new editor at download://new-editor"};
    EVENTUALLY(world.user.takeSeen() == failure);
    QVERIFY(world.window->isVisible() && world.window->isEnabled());

    QDesktopServices::setUrlHandler("download", this, "openUrl");
    world.window->document().setDescription("Not saved");
    const QStringList questions{"Editor Update Available", "Unsaved Changes"};
    // No button for the second question is in the list yet, so it is dismissed. The window must
    // stay and the address must not be opened.
    QCOMPARE(world.choose("actionCheckForUpdates"), questions);
    QVERIFY(world.window->isVisible());
    QCOMPARE(m_openedUrls, QStringList());

    world.user.buttons << "Discard"
                       << "Close without Saving";
    QCOMPARE(world.choose("actionWhatsNew"), questions);
    QTRY_VERIFY_WITH_TIMEOUT(!world.window->isVisible(), patience);
    QCOMPARE(world.user.takeSeen(), QStringList());
    QCOMPARE(m_openedUrls, {"download://new-editor"});

    // An AI client may change the preset before the browser has the address, and an impatient user
    // close the window.
    m_duringLaunch = [&world] {
        world.window->document().setDescription("Patched");
        world.window->close();
    };
    // Replaces the list, which takes away "Discard". The question about unsaved changes is thus
    // dismissed, and the window must survive although it was about to close.
    world.user.buttons = QStringList("Download Latest Editor");
    QStringList seen = world.start();
    // Adds up over the attempts, because the two dialogs may be seen in different rounds and
    // takeSeen() empties the list each time.
    EVENTUALLY((seen += world.user.takeSeen()) == questions);
    QVERIFY(world.window->isVisible());
    QDesktopServices::unsetUrlHandler("download");
}

void ServicesInWindowTest::updatesTheFirmwareOnce()
{
    World world;
    world.start();
    world.user.buttons << "Update Firmware";
    // The whole update runs within this call: backup, flash and restore. The offer is the only
    // thing to see, so success brings no further dialog.
    QCOMPARE(world.choose("actionConnect"), {firmwareOffer});
    QCOMPARE(world.flashedLead(), "new");
    QVERIFY(world.bench().isInStep());
    QCOMPARE(world.window->document().getDescription(), "First"); // not the one restored last
    QCOMPARE(world.bench().sync().presetName(1), "Second");
    QCOMPARE(world.choose("actionWhatsNew"), {"What's New?"});
    world.choose("actionDisconnect");
    // Ends the session, which adds the exit event that the list below expects last.
    world.window.reset();

    QCOMPARE(world.collector.eventNames().join(' '),
             "launch on_initialized wn_shown wn_closed connect wn_shown wn_closed fw_up_start "
             "fw_up_done wn_started wn_shown wn_closed disconnect exit");
    // Only the names are compared, as the values depend on the machine.
    QCOMPARE(world.collector.events().first()["z"].toObject().keys().join(' '),
             "ba bca cca kt kv osv1 osv2 osv3 osvt p pt pv t u v");
    QCOMPARE(world.properties("connect"), R"({"hw":"1.01","m":2,"p":0,"r":0,"sw":"1.16.9"})");
    QCOMPARE(world.properties("fw_up_start"),
             R"({"fn":")" + world.feed.firmware.url +
                 R"(","hw":"1.01","ov":"1.17.1","sw":"1.16.9","t":0})");
    // The version has changed from 1.16.9 at the start event to 1.17.1 here, so it was read again
    // after the flash.
    QCOMPARE(world.properties("fw_up_done"),
             R"({"er":0,"hw":"1.01","lc":0,"lt":"Success!","st":2,"sw":"1.17.1","t":0})");
    QCOMPARE(world.properties("wn_started"), R"({"s":5,"v":""})");
    QCOMPARE(world.properties("disconnect", {}),
             R"({"sn":"njNvAdT3_IWe59b3x8Df2nfnPZA3BiHCUVSRo2wEtAY"})");
}

void ServicesInWindowTest::cancelsTheDownloadOfAFirmware()
{
    World world;
    // The host never replies, so the download can't finish first and only closing the dialog ends
    // it.
    world.host.put("/new.vfw", {.isAnswered = false});
    world.user.duringProgress = [](QProgressDialog &progress) { progress.close(); };
    world.start();
    world.user.buttons << "Update Firmware";
    QCOMPARE(world.choose("actionConnect"), {firmwareOffer});
    QVERIFY(world.bench().isInStep());
    world.window.reset();
    QCOMPARE(world.properties("fw_up_done"),
             R"({"er":7,"hw":"1.01","lc":0,"lt":"","st":0,"sw":"1.16.9","t":0})");
}

void ServicesInWindowTest::offersARequiredUpdate()
{
    const auto setRevision = [](World &world, quint32 revision) {
        world.device.with([=](SimulatedMemory &memory) {
            memory.values[BoxComValue::FormatRevision] = revision;
        });
    };
    World world;
    setRevision(world, 5);
    world.start();
    // Revision 5 is too old for editing. The offer comes up, and if it is declined no device may
    // count as connected.
    QCOMPARE(world.choose("actionConnect"), {"Firmware Update Required!"});
    QVERIFY(!world.bench().currentDevice().serial.isValid());

    // The link that was to make the backup must not stay for editing.
    world.user.buttons << "Update Firmware";
    world.fullDisk.emplace(100);
    // The two dialogs are the offer and the failure of the backup, for which the disk has no room.
    QCOMPARE(world.choose("actionConnect").size(), 2);
    world.fullDisk.reset();
    QCOMPARE(world.bench().sync().status(), DeviceStatus::Disconnected);

    // Plays the part of the new firmware, which brings the revision that the editor can work with.
    // Without it the device would still report 5 after the flash and be turned down again.
    connect(&world.bench().sync(), &ZentrixSync::statusChanged, [&](DeviceStatus status) {
        if (status == DeviceStatus::FirmwareUpgrade)
            setRevision(world, 6);
    });
    QCOMPARE(world.choose("actionConnect"), {"Firmware Update Required!"});
    QVERIFY(world.bench().isInStep());
    QCOMPARE(formatVersionTriple(world.bench().currentDevice().firmwareVersion), "1.17.1");
}

void ServicesInWindowTest::tellsOnceThatAnUpdateFailed_data()
{
    QTest::addColumn<Mishap>("mishap");
    QTest::addColumn<QString>("message"); // a part of it
    QTest::addColumn<bool>("staysInStep");
    QTest::addColumn<int>("backups");

    // Returns the row with its first column filled, so that each call appends the other three in
    // the order declared above.
    const auto row = [](const char *name, const Mishap &mishap) -> QTestData & {
        return QTest::newRow(name) << mishap;
    };
    row("no such file",
        [](World &w) {
            w.host.put("/new.vfw", {"", 404});
        })
        << "Firmware download failed with error 404!" << true << 0;
    row("other file", [](World &w) { w.host.put("/new.vfw", {firmware + '!'}); })
        << "Firmware validity check failed with error 1!" << true << 0;
    row("other device since the offer",
        [](World &w) {
            // Postponed until an event loop runs, which is when the offer is already open. The
            // offer is then for a device that is no longer the current one.
            QTimer::singleShot(0, &w.bench(), [&w] { w.bench().renewCurrentDevice({}); });
        })
        << "Zentrix has changed meanwhile." << true << 0;
    row("disk full", [](World &w) { w.fullDisk.emplace(100); })
        << ".zxd!<br/><br/>Error code: 2" << true << 0;
    row("cable pulled during the download",
        [](World &w) {
            w.user.duringProgress = [&w](QProgressDialog &) {
                w.device.unplug();
                // The download doesn't use the serial port, so the pulled cable is noticed only
                // when something is asked of the device.
                w.bench().sync().requestValue(BoxComValue::Model); // as the next poll does
            };
        })
        << "serial port!<br/><br/>Error code: -1" << false << 0;
    row("cable pulled during the backup",
        [](World &w) {
            // Strikes at the second preset, when the backup has begun. The half-written file must
            // not stay, hence 0 backups.
            w.device.fail(request::readValue(BoxComValue::IsPresetStored, 1), Fault::Unplugged);
        })
        << ".zxd!<br/><br/>Error code: 2" << false << 0;
    // The backup is complete by now and has to be kept, as it holds the only copy of the presets.
    row("cable pulled during the erase",
        [](World &w) { w.device.fail(Opcode::FirmwareErase, Fault::Unplugged); })
        << "new version!<br/><br/>Error code: 7" << false << 1;
    row("cable pulled during the restore",
        [](World &w) { w.device.fail(Opcode::WritePipe, Fault::Unplugged); })
        << "error mask: 1c<br/><br/>Error code: 7180" << false << 1;
}

void ServicesInWindowTest::tellsOnceThatAnUpdateFailed()
{
    QFETCH(Mishap, mishap);
    QFETCH(QString, message);
    QFETCH(bool, staysInStep);
    World world;
    world.start();
    world.choose("actionConnect");
    // Comes after connecting, so that the failure hits the update and not the link that the offer
    // needs.
    mishap(world);
    world.user.buttons << "Update Firmware";
    world.action("actionWhatsNew").trigger();
    world.fullDisk.reset();
    // Lets a dialog that is still queued appear, so that a second report of the same failure would
    // be counted below.
    QCoreApplication::processEvents();

    const QStringList seen = world.user.takeSeen();
    QCOMPARE(seen.size(), 2);
    QVERIFY2(seen[1].contains(message), qPrintable(seen[1]));
    // A kept backup is of use only if the user learns its name from the message.
    for (const QString &backup : backupFiles())
        QVERIFY2(seen[1].contains(backup), qPrintable(seen[1]));
    QCOMPARE(world.bench().sync().status(),
             staysInStep ? DeviceStatus::InStep : DeviceStatus::Disconnected);
    QTEST(backupFiles().size(), "backups");
    world.window.reset();
    QVERIFY(!world.properties("fw_up_done").contains(dataFolder().path())); // names the user
}

void ServicesInWindowTest::flashesAFile_data()
{
    QTest::addColumn<bool>("isInBootloader");
    QTest::addColumn<QByteArray>("file");
    QTest::addColumn<QString>("message");
    QTest::addColumn<QString>("done"); // the usage event

    QTest::newRow("with a backup")
        << false << firmware << ""
        << R"({"er":-1,"hw":"1.01","lc":0,"lt":"Success!","st":8,"sw":"1.17.1","t":1})";
    // The start event is sent for this file too, but no end event follows, which properties()
    // shows as "{}".
    QTest::newRow("no firmware") << false << QByteArray("text")
                                 << "Invalid or unsupported firmware file."
                                 << "{}";
    QTest::newRow("in the bootloader")
        << true << firmware << ""
        << R"({"er":-1,"hw":"0.00","lc":0,"lt":"no-flasher","st":8,"sw":"0.0.0","t":2})";
    QTest::newRow("too large for the bootloader")
        << true << firmwareFile("new", imageOf(20'000))
        << "Unexpected error occured while flashing the firmware, code -1, stage 0!"
        << R"({"er":-1,"hw":"1.01","lc":0,"lt":"no-flasher","st":0,"sw":"1.1.0","t":2})";
}

void ServicesInWindowTest::flashesAFile()
{
    QFETCH(bool, isInBootloader);
    QFETCH(QByteArray, file);
    QFETCH(QString, message);
    World world;
    world.device.with([isInBootloader](SimulatedMemory &memory) {
        memory.mode = isInBootloader ? BoxComMode::Bootloader : BoxComMode::Application;
        // Differs from the lead in the file, so the test can tell an untouched device from a
        // flashed one.
        memory.flashLead = "old";
    });
    const QTemporaryDir folder;
    world.user.file = folder.filePath("new.vfw");
    putFile(world.user.file, file);
    world.start();
    QVERIFY(!world.action("actionFlashFirmware").isEnabled());
    world.choose("actionConnect");

    world.user.buttons << "Yes";
    QStringList seen = world.choose("actionFlashFirmware");
    // In the bootloader a notice comes first, and takeFirst() removes it before the comparison.
    // Otherwise it isn't evaluated, so the list stays whole.
    QVERIFY(!isInBootloader || seen.takeFirst().startsWith("Starting memory flash operation"));
    // A success shows nothing, and joining an empty list gives the empty message of those rows.
    QCOMPARE(seen.join('|'), message);
    QCOMPARE(world.flashedLead(), message.isEmpty() ? "new" : "old");
    // A device in the bootloader can't hand over its presets, and a refused file never gets as far
    // as the backup.
    QCOMPARE(backupFiles().size(), !isInBootloader && message.isEmpty() ? 1 : 0);
    world.window.reset();
    QVERIFY(world.properties("fw_up_start").startsWith(R"({"fn":"new.vfw",)"));
    QTEST(world.properties("fw_up_done"), "done");
}

void ServicesInWindowTest::sendsNothingOnceSwitchedOff()
{
    World world;
    // The device's own version, so connecting offers nothing and the only dialog to wait for is
    // the one about the lost link.
    world.feed.firmware.version = "1.16.9";
    world.publish();
    world.start();
    world.choose("actionConnect");
    world.device.unplug();
    QVERIFY(QTest::qWaitFor([&world] { return !world.user.takeSeen().isEmpty(); }, patience));

    world.choose("actionSendAnonymousTelemetry");
    world.choose("actionWhatsNew");
    // The choice has to survive a restart, and this second session must leave no launch event.
    world.start();
    QVERIFY(!world.action("actionSendAnonymousTelemetry").isChecked());
    world.window.reset();
    recordUsage("too_late"); // must not reach the store that is gone
    // The switching off itself is the last thing reported. The news opened afterwards, the second
    // launch and both exits are absent.
    QCOMPARE(world.collector.eventNames().join(' '),
             "launch on_initialized wn_shown wn_closed connect sync_error setting_change");
    QCOMPARE(world.properties("sync_error"),
             R"({"e":"The connection to Zentrix was lost! Error: -1","f":false,"r":-1,"s":0})");
    QCOMPARE(world.properties("setting_change"), R"({"t":false})");
}

QTEST_MAIN(ServicesInWindowTest)
#include "services_in_window_test.moc"
