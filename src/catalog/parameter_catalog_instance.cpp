// The catalog of the program.

#include "base/pages.h"
#include "catalog/database_files.h"

#include <QFutureWatcher>
#include <QStandardPaths>
#include <QtConcurrent>

using CatalogPtr = std::shared_ptr<const ParameterCatalog>;

namespace {

CatalogPtr programCatalog;
std::optional<QFuture<CatalogPtr>> opening; // until instance() takes it over

// Starts the work once; further callers share the same future. The paths are worked out on the
// calling thread, and only the opening runs in the pool. Nothing locks `opening`, so calls must
// come from one thread.
const QFuture<CatalogPtr> &openNewest()
{
    if (!opening)
        opening = QtConcurrent::run(
            [shipped = shippedFile("ccnrpn.db"), updates = ParameterCatalog::updateFolder()] {
                return CatalogPtr(openNewestDatabase(shipped, updates));
            });
    return *opening;
}

} // namespace

const ParameterCatalog &ParameterCatalog::instance()
{
    if (!programCatalog) {
        // Blocks until the worker is done, or returns at once if openAhead was called early
        // enough.
        programCatalog = openNewest().result();
        opening.reset();
    }
    return *programCatalog;
}

void ParameterCatalog::openAhead(QObject &receiver, const std::function<void()> &onOpened)
{
    if (programCatalog)
        return onOpened();
    // As a child of the receiver the watcher goes with it, and the callback with the watcher. The
    // opening itself carries on, and instance() can still take its result.
    auto *const watcher = new QFutureWatcher<CatalogPtr>(&receiver);
    QObject::connect(watcher, &QFutureWatcherBase::finished, &receiver, onOpened);
    QObject::connect(watcher, &QFutureWatcherBase::finished, watcher, &QObject::deleteLater);
    // Set after the connections, so that a future that is already finished is still noticed.
    watcher->setFuture(openNewest());
}

Result<> ParameterCatalog::loadFromPath(const QString &path)
{
    return openFile(path).map(&replaceInstance);
}

Result<CatalogPtr> ParameterCatalog::openFile(const QString &path)
{
    // Leaves the catalog of the program alone until replaceInstance is called.
    auto catalog = std::make_shared<const ParameterCatalog>(path);
    if (!catalog->m_error.isEmpty())
        return failed(QObject::tr("Cannot load parameter database %1: %2")
                          .arg(catalog->m_path, catalog->m_error));
    return catalog;
}

void ParameterCatalog::replaceInstance(const CatalogPtr &catalog) { programCatalog = catalog; }

QString ParameterCatalog::updateFolder()
{
    return QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation) + "/ccnrpn";
}
