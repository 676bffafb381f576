#pragma once

#include "catalog/parameter_catalog.h"
#include "catalog/release_note.h"

// The files that a catalog can be read from: the one that ships with the editor, and newer ones
// that were downloaded since. A downloaded file is named after the SHA-256 of its bytes, and is not
// used without a sound release note.

// The newest database that loads, else the shipped one with its error.
std::unique_ptr<const ParameterCatalog> openNewestDatabase(const QString &shippedDatabase,
                                                           const QString &updateFolder);

// Checks a downloaded database and keeps it in the folder. Gives its path.
Result<QString> installDatabaseUpdate(const QByteArray &bytes, const QDateTime &released,
                                      const QString &updateFolder);
