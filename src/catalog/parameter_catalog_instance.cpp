// The catalog of the program.

#include "base/pages.h"
#include "catalog/database_files.h"

#include <QStandardPaths>

namespace {

std::unique_ptr<const ParameterCatalog> programCatalog;

} // namespace

const ParameterCatalog &ParameterCatalog::instance()
{
    if (!programCatalog)
        programCatalog = openNewestDatabase(shippedFile("ccnrpn.db"), updateFolder());
    return *programCatalog;
}

bool ParameterCatalog::loadFromPath(const QString &path, QString &error)
{
    auto catalog = std::make_unique<const ParameterCatalog>(path);
    if (!catalog->m_error.isEmpty()) {
        error = QObject::tr("Cannot load parameter database %1: %2")
                    .arg(catalog->m_path, catalog->m_error);
        return false;
    }
    programCatalog = std::move(catalog);
    return true;
}

QString ParameterCatalog::updateFolder()
{
    return QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation) + "/ccnrpn";
}
