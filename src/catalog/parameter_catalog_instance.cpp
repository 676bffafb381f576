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

Result<> ParameterCatalog::loadFromPath(const QString &path)
{
    auto catalog = std::make_unique<const ParameterCatalog>(path);
    if (!catalog->m_error.isEmpty())
        return failed(QObject::tr("Cannot load parameter database %1: %2")
                          .arg(catalog->m_path, catalog->m_error));
    programCatalog = std::move(catalog);
    return {};
}

QString ParameterCatalog::updateFolder()
{
    return QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation) + "/ccnrpn";
}
