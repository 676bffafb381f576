#include "mcp-common/discovery_record.h"

#include "core/compact_json.h"
#include "core/replace_file.h"
#include "product.h"

#include <QDir>
#include <QStandardPaths>
#include <QTemporaryFile>

namespace {

QString defaultStateDirectory()
{
    QString base = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    if (base.isEmpty())
        base = QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation);
    return QDir(base).filePath(product::dataFolder + QString("/mcp"));
}

QByteArray toBytes(const EditorDiscoveryRecord &record)
{
    return compactJson(QJsonObject{
        {"authToken",   record.authToken                   },
        {"baseUrl",     record.baseUrl                     },
        {"ownerId",     record.ownerId                     },
        {"pid",         record.pid                         },
        {"updatedAtMs", QString::number(record.updatedAtMs)},
    });
}

} // namespace

QString mcpStateDirectory()
{
    const QString chosen = qEnvironmentVariable("ZENTRIX_MCP_STATE_DIR");
    const QString path = chosen.isEmpty() ? defaultStateDirectory() : QDir(chosen).absolutePath();
    QDir().mkpath(path); // a failure shows when a file in it is opened
    return path;
}

QString discoveryFilePath() { return QDir(mcpStateDirectory()).filePath("current-editor.json"); }

std::optional<EditorDiscoveryRecord> EditorDiscoveryRecord::load()
{
    QFile file(discoveryFilePath());
    if (!file.open(QIODevice::ReadOnly))
        return std::nullopt;
    const QJsonObject json = QJsonDocument::fromJson(file.readAll()).object();
    const EditorDiscoveryRecord record{
        .ownerId = json["ownerId"].toString(),
        .authToken = json["authToken"].toString(),
        .baseUrl = json["baseUrl"].toString(),
        .updatedAtMs = json["updatedAtMs"].toString().toLongLong(),
        .pid = json["pid"].toInt(),
    };
    return record.isValid() ? std::optional(record) : std::nullopt;
}

bool EditorDiscoveryRecord::save() const
{
    return isValid() &&
           replaceFile(discoveryFilePath(), toBytes(*this), FileReaders::OwnerOnly).has_value();
}

void EditorDiscoveryRecord::saveIfNone() const
{
    // Where a file needs a name from the start, as on NFS, each attempt changes the folder, and
    // whoever watches that would try again for ever.
    if (QFile::exists(discoveryFilePath()))
        return;
    const QByteArray bytes = toBytes(*this);
    QTemporaryFile file(discoveryFilePath() + ".XXXXXX"); // for its user alone
    if (file.open() && file.write(bytes) == bytes.size() && file.flush())
        file.setAutoRemove(!file.rename(discoveryFilePath()));
}

bool EditorDiscoveryRecord::isValid() const
{
    return !ownerId.isEmpty() && !authToken.isEmpty() && !baseUrl.isEmpty();
}

bool removeDiscoveryRecordIfOwned(const QString &ownerId)
{
    const auto record = EditorDiscoveryRecord::load();
    return !record || record->ownerId != ownerId || QFile::remove(discoveryFilePath());
}
