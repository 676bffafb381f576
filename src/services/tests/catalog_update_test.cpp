/*
 * Serves catalogs from a test web host and checks what CatalogUpdate does with them. Editor wires
 * the update to a window, a menu and a simulated user; its updateFrom() publishes a page, triggers
 * the menu action and hands back the messages the user saw. Pages carry their release date in the
 * Last-Modified header, and the name of product 1 tells which catalog is installed. A test
 * installs an "Earlier" catalog first where the outcome depends on what was there before. The
 * results are then read from the catalog itself, the messages, the signal and the recorded usage
 * events.
 */
#include "services/catalog_update.h"

#include "catalog/parameter_catalog.h"
#include "catalog/release_note.h"
#include "testing/attentive_user.h"
#include "testing/files.h"
#include "testing/recorded_usage.h"
#include "testing/services/web_host.h"
#include "testing/shipped_database.h"
#include "testing/user_folders.h"
#include "views/commands.h"
#include "workbench/workbench.h"

#include <QMainWindow>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>

Q_DECLARE_METATYPE(WebHost::Page)

namespace {

// Newer than the shipped catalog, but not in the future.
const QDateTime newer = QDateTime::currentDateTimeUtc(), earlier = newer.addSecs(-1);

// The format spells out GMT as quoted text and converts nothing, so `date` has to be in UTC
// already. The C locale keeps the day and month names English on a computer set to another
// language.
WebHost::Page released(const QByteArray &file, const QDateTime &date)
{
    WebHost::Page page{file};
    const QString format = "ddd, dd MMM yyyy hh:mm:ss 'GMT'";
    page.headers.emplace("Last-Modified", QLocale::c().toString(date, format).toStdString());
    return page;
}

// Builds a real catalog that differs from the shipped one in a single name. That name goes into
// the SQL text as it is, so it must hold no single quote. The bytes are read before the temporary
// folder disappears at the return.
WebHost::Page catalogWith(const QByteArray &product, const QDateTime &date)
{
    const QTemporaryDir folder;
    copyShippedDatabase(folder.filePath("new.db"),
                        "UPDATE products SET name='" + product + "' WHERE id=1");
    return released(fileBytes(folder.filePath("new.db")), date);
}

QString firstProduct() { return ParameterCatalog::instance().productNames(1).value().name; }

struct Editor {
    Editor()
    {
        commands.addMenu("menu_Help", "Help");
        // The lambda reads isTelemetryOn each time it is asked, so a test can switch telemetry
        // between two updates of the same Editor.
        catalog.emplace(ServiceHost{window, bench, commands, {}, {}},
                        [this] { return isTelemetryOn; });
        catalog->setLocation(QUrl(host.url("/ccnrpn.db")));
    }

    // The messages are taken as soon as trigger() returns, so this relies on the whole update,
    // dialogs included, running inside that call.
    QStringList updateFrom(const WebHost::Page &page)
    {
        host.put("/ccnrpn.db", page);
        commands.action("actionUpdateParameterDatabase").trigger();
        return user.takeSeen();
    }

    WebHost host;
    QMainWindow window;
    Workbench bench;
    Commands commands{window};
    // Declared after the window, the workbench and the commands it is given, so it is destroyed
    // before them.
    std::optional<CatalogUpdate> catalog;
    AttentiveUser user;
    bool isTelemetryOn = true;
};

} // namespace

class CatalogUpdateTest : public QObject
{
    Q_OBJECT

private slots:
    void followsAnEarlierUpdate_data();
    void followsAnEarlierUpdate();
    void survivesWrongClocks_data();
    void survivesWrongClocks();
    void checksBesideTheWindow();
};

void CatalogUpdateTest::followsAnEarlierUpdate_data()
{
    QTest::addColumn<WebHost::Page>("page");
    QTest::addColumn<QString>("message"); // its beginning
    QTest::addColumn<QString>("outcome");
    QTest::addColumn<int>("error");
    QTest::addColumn<QDateTime>("release");

    QTest::newRow("newer") << catalogWith("New", newer) << "CC NRPN definitions have been updated."
                           << "updated" << 0 << newer;
    // Dated exactly like the installed catalog but with another product name, so an installation
    // that should not happen would show up as "New".
    QTest::newRow("the same") << catalogWith("New", earlier)
                              << "Your CC NRPN definitions are already up to date."
                              << "up_to_date" << 0 << earlier;
    // The date is newer, so the page passes the comparison of dates and fails only when it is to
    // be installed. The release date is still reported.
    QTest::newRow("no database") << released("<html>", newer)
                                 << "The database update could not be installed."
                                 << "install_failed" << 0 << newer;
    // This page has no Last-Modified header, so the reported date is empty, while the HTTP status
    // is passed on as the error.
    QTest::newRow("not found") << WebHost::Page{"", 404}
                               << "The database download failed (error 404)."
                               << "download_failed" << 404 << QDateTime();
    // An empty message stands for no message at all: cancelling is not followed by a notice.
    QTest::newRow("cancelled") << WebHost::Page{.isAnswered = false} << ""
                               << "canceled" << 0 << QDateTime();
}

// Installs "Earlier" with telemetry off, then offers the page of the row with telemetry on. The
// usage counts below therefore concern the second update alone.
void CatalogUpdateTest::followsAnEarlierUpdate()
{
    QFETCH(WebHost::Page, page);
    QFETCH(QString, message);
    QFETCH(QString, outcome);
    forgetEarlierRuns();
    const RecordedUsage usage;
    Editor editor;
    editor.isTelemetryOn = false;
    editor.updateFrom(catalogWith("Earlier", earlier));
    QCOMPARE(firstProduct(), "Earlier");

    editor.isTelemetryOn = true;
    // A host that gives no answer would leave the download waiting, so the simulated user presses
    // the button of the progress dialog.
    if (!page.isAnswered)
        editor.user.duringProgress = [](QProgressDialog &progress) {
            progress.findChild<QPushButton *>()->click();
        };
    // Created after the first update, so its signal is not counted.
    const QSignalSpy changes(&*editor.catalog, &CatalogUpdate::catalogChanged);
    const QStringList messages = editor.updateFrom(page);
    QCOMPARE(messages.size(), message.isEmpty() ? 0 : 1);
    QCOMPARE(messages.value(0).left(message.size()), message);
    QCOMPARE(firstProduct(), outcome == "updated" ? "New" : "Earlier");
    QCOMPARE(changes.size(), outcome == "updated" ? 1 : 0);

    QCOMPARE(usage.named("ccnrpn_up_done").size(), 1);
    const QVariantMap done = usage.named("ccnrpn_up_done").first();
    QVERIFY(!done["a"].toUuid().isNull());
    // The start event has to carry the same id as the done event, which joins the two, and the
    // date of the catalog that was installed before, not that of the offered one.
    const QVariantMap start{
        {"a",  done["a"]                    },
        {"cr", earlier.toString(Qt::ISODate)}
    };
    QCOMPARE(usage.named("ccnrpn_up_start"), {start});
    QCOMPARE(done["r"].toString(), outcome);
    QTEST(done["er"].toInt(), "error");
    QFETCH(QDateTime, release);
    // For a row without a release date both sides are empty strings.
    QCOMPARE(done["dr"].toString(), release.toString(Qt::ISODate));
}

void CatalogUpdateTest::survivesWrongClocks_data()
{
    QTest::addColumn<QDateTime>("installed");
    QTest::addColumn<QDateTime>("released");
    QTest::newRow("the server's is ahead") << earlier << newer.addYears(9);
    // Both dates lie ahead of this computer's clock. Keeping the current time as the release date
    // would make the new catalog look a year older than the installed one.
    QTest::newRow("this computer's is behind") << newer.addYears(1) << newer.addYears(2);
}

void CatalogUpdateTest::survivesWrongClocks()
{
    QFETCH(QDateTime, installed);
    QFETCH(QDateTime, released);
    forgetEarlierRuns();
    Editor editor;
    editor.updateFrom(catalogWith("Earlier", earlier));
    // Asks for the path each time, because the second update may leave the catalog in a different
    // file.
    const auto installedFile = [] { return ParameterCatalog::instance().databasePath(); };
    // Overwrites the date noted for the installed file, which makes it look as if it came from a
    // release of that day.
    QVERIFY(writeReleaseNote(installedFile(), installed));

    editor.updateFrom(catalogWith("New", released));
    QCOMPARE(firstProduct(), "New");
    const QDateTime kept = readDatabaseReleaseDate(installedFile());
    QVERIFY(kept > installed); // or the next start would open the earlier one
    QVERIFY(kept < released);  // or no later update would be taken
}

// Until a stranger's file is refused, many seconds can pass.
void CatalogUpdateTest::checksBesideTheWindow()
{
    forgetEarlierRuns();
    Editor editor;
    bool isAlive = false;
    // A dialog without a button means that the download is over and the check has begun. Seeing it
    // in that state even once is enough, hence the |=.
    editor.user.duringProgress = [&isAlive](const QProgressDialog &progress) {
        isAlive |= !progress.findChild<QPushButton *>(); // The download could be cancelled.
    };
    editor.updateFrom(catalogWith("New", newer));
    QVERIFY(isAlive);
}

QTEST_MAIN(CatalogUpdateTest)
#include "catalog_update_test.moc"
