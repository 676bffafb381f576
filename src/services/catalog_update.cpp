/*
 * Runs one menu command from start to finish: it asks for a catalog newer than the installed one,
 * installs and opens what arrives, and then replaces the catalog in use. download() yields a
 * response or nothing, takeOver() turns that into an Outcome, and updateParameterDatabase()
 * reports the Outcome as a usage event and, if it has a message, in a box. The release date of the
 * installed file links the steps: it goes into the request and limits the date that the new file
 * is kept with.
 */
#include "services/catalog_update.h"

#include "base/usage.h"
#include "catalog/database_files.h"
#include "services/web_get_task.h"
#include "views/browser/parameter_picker_model.h"
#include "views/commands.h"
#include "views/dialogs/progress_dialog.h"

#include <QElapsedTimer>
#include <QEventLoop>
#include <QFutureWatcher>
#include <QMessageBox>
#include <QUuid>
#include <QtConcurrent>

namespace {

constexpr std::size_t maxSize = 64 * 1024 * 1024;
constexpr std::chrono::hours longestDownload(1); // it can be cancelled

QString title() { return CatalogUpdate::tr("Update CC NRPN Database"); }

// An invalid date leaves the key out of the event instead of sending an empty text.
void addRelease(QVariantMap &event, const char *key, const QDateTime &release)
{
    if (release.isValid())
        event[key] = release.toUTC().toString(Qt::ISODate);
}

// The date that a new file is kept with. One that lies ahead would hide all later files. But where
// the clock is behind, its time would hide the new file itself behind the one that it replaces.
QDateTime soundRelease(const QDateTime &released, const QDateTime &replaced)
{
    // With the clock at noon, a release dated tomorrow is kept as noon. With the clock a year
    // behind the replaced file, the limit is that file's date plus one second, so the new file
    // still comes after it. A release below the limit keeps its own date.
    return std::min(released, std::max(QDateTime::currentDateTimeUtc(), replaced.addSecs(1)));
}

// Handles events until another thread has done the work.
template <typename Work> auto doElsewhere(const Work &work)
{
    QFutureWatcher<std::invoke_result_t<Work>> watcher;
    QEventLoop loop;
    // Connected before the watcher gets its future, so that work which is done at once still ends
    // the loop.
    QObject::connect(&watcher, &QFutureWatcherBase::finished, &loop, &QEventLoop::quit);
    watcher.setFuture(QtConcurrent::run(work));
    loop.exec();
    return watcher.result(); // waits for it if the loop has ended with the program
}

} // namespace

// How one attempt has ended. An empty message means that no box is shown, as after a cancel. After
// a failed download `error` is the status of the response; otherwise it stays 0.
struct CatalogUpdate::Outcome {
    const char *name; // as usage events tell it
    QMessageBox::Icon icon = QMessageBox::NoIcon;
    QString message = {};
    int error = 0;
};

CatalogUpdate::CatalogUpdate(const ServiceHost &host, std::function<bool()> isTelemetryOn)
    : m_host(host), m_isTelemetryOn(std::move(isTelemetryOn))
{
    host.commands.add(host.commands.addMenu("menu_Tools", tr("&Tools"), "menu_Help"),
                      {"actionUpdateParameterDatabase", tr("Update CC NRPN Database..."), "",
                       [this] { updateParameterDatabase(); }});
}

void CatalogUpdate::updateParameterDatabase()
{
    // The closing event needs telemetry to be on both now and at the end, so it is never recorded
    // without its start event.
    const bool wasTelemetryOn = m_isTelemetryOn();
    const QDateTime installed =
        readDatabaseReleaseDate(ParameterCatalog::instance().databasePath());
    QVariantMap event;
    event["a"] = QUuid::createUuid().toString(QUuid::WithoutBraces);
    addRelease(event, "cr", installed);
    if (wasTelemetryOn)
        recordUsage("ccnrpn_up_start", event);
    QElapsedTimer duration;
    duration.start();

    const std::optional<WebResponse> response = download(installed);
    const Outcome outcome = takeOver(response, installed);

    // Added to the map of the start event, so both events share the random id and the installed
    // release. The time is taken before the message box opens and does not include how long the
    // user reads it.
    event.insert({
        {"r",  outcome.name      },
        {"ms", duration.elapsed()},
        {"er", outcome.error     }
    });
    if (response && response->status == WebResponse::Success)
        addRelease(event, "dr", response->lastModified);
    if (wasTelemetryOn && m_isTelemetryOn())
        recordUsage("ccnrpn_up_done", event);
    if (!outcome.message.isEmpty())
        QMessageBox(outcome.icon, title(), outcome.message, QMessageBox::Ok, &m_host.window).exec();
}

// Nothing when the user cancels.
std::optional<WebResponse> CatalogUpdate::download(const QDateTime &installedRelease) const
{
    SizedProgressDialog progress(tr("Checking CC NRPN definitions..."), tr("Cancel"), 0, 100,
                                 &m_host.window, SizedProgressDialog::withoutCloseButton);
    progress.setWindowTitle(title());
    progress.setWindowModality(Qt::ApplicationModal);
    // By default the dialog resets and hides itself when the value reaches the maximum. It has to
    // stay until run() returns.
    progress.setAutoClose(false);
    progress.setAutoReset(false);
    progress.setValue(0);

    WebGetTask task(
        {.url = m_location, .modifiedSince = installedRelease, .catalogDownload = true});
    connect(&task, &WebGetTask::progressMaximumChanged, &progress, [&progress](int size) {
        progress.setLabelText(tr("Downloading CC NRPN definitions..."));
        progress.setMaximum(size);
    });
    connect(&task, &WebGetTask::progressChanged, &progress, &QProgressDialog::setValue);
    connect(&progress, &QProgressDialog::canceled, &task, &WebGetTask::cancel);
    progress.show();

    // The command is off while run() lasts, so that it cannot start a second update on top of this
    // one.
    QAction &command = m_host.commands.action("actionUpdateParameterDatabase");
    command.setEnabled(false);
    const std::optional<WebResponse> response = task.run({maxSize, longestDownload});
    command.setEnabled(true);
    return response;
}

CatalogUpdate::Outcome CatalogUpdate::takeOver(const std::optional<WebResponse> &response,
                                               const QDateTime &installedRelease)
{
    // The order of these checks counts: only a response that exists, has succeeded and brings
    // something new gets as far as the installation.
    if (!response)
        return {"canceled"};
    if (response->status != WebResponse::Success)
        return {"download_failed", QMessageBox::Warning,
                tr("The database download failed (error %1). Your current definitions have not "
                   "changed.")
                    .arg(response->status),
                response->status};
    if (response->notModified)
        return {"up_to_date", QMessageBox::Information,
                tr("Your CC NRPN definitions are already up to date.")};

    // A stranger's file can take many seconds until it is refused.
    BProgressDialog progress(tr("Checking CC NRPN definitions..."), {}, 0, 0, &m_host.window,
                             SizedProgressDialog::withoutCloseButton);
    progress.setWindowTitle(title());
    progress.setWindowModality(Qt::ApplicationModal);
    progress.show();
    bool isInstalled = false;
    // Installing and opening both happen on the other thread, and a failed installation skips the
    // opening. `isInstalled` then tells which of the two has failed. Writing it by reference works
    // because doElsewhere() returns only after the work is done.
    const auto catalog = doElsewhere([&] {
        const Result<QString> path = installDatabaseUpdate(
            response->body, soundRelease(response->lastModified, installedRelease),
            ParameterCatalog::updateFolder());
        isInstalled = path.has_value();
        return path.and_then(&ParameterCatalog::openFile);
    });
    progress.hide();
    if (!catalog)
        return {isInstalled ? "activation_failed" : "install_failed", QMessageBox::Warning,
                tr("The database update could not be installed. Your current definitions have not "
                   "changed.\n\n%1")
                    .arg(catalog.error())};
    // The picker is prepared from the new instance, so that must be in place first. The signal
    // comes last: its receivers find both ready.
    ParameterCatalog::replaceInstance(*catalog);
    ParameterPickerModel::prepare(ParameterCatalog::instance());
    emit catalogChanged();
    return {"updated", QMessageBox::Information, tr("CC NRPN definitions have been updated.")};
}
