/*
 * Builds the presets of a model from files in a folder instead of from requests. The manifest and
 * the page are read and checked first; then each manifest entry is joined with its record on the
 * page, its detail file, its artwork and its preset file. The finished presets go to the model in
 * one call, followed by two application properties and the idle state. Errors travel upwards as
 * text, and the first one ends the loading.
 */
#include "sharing/presetgarden_snapshot_source.h"

#include "sharing/presentation.h"
#include "sharing/presetgarden_model.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

using namespace presetgarden;

namespace {

using Preset = PresetgardenModel::Preset;

Result<QByteArray> readSnapshotAsset(const QDir &folder, const QString &name)
{
    QFile file(folder.filePath(name));
    if (!file.open(QIODevice::ReadOnly))
        return failed("Cannot read snapshot asset: " + file.fileName());
    return file.readAll();
}

// The entry of the page, with the members of the detail file over it.
Result<PatchExtended> readRecord(const QDir &folder, const QJsonValue &entry,
                                 const QJsonArray &page)
{
    const int id = entry["id"].toInt();
    const auto listed = std::find_if(page.begin(), page.end(), [id](const QJsonValue &patch) {
        return patch["id"].toInt() == id;
    });
    if (listed == page.end())
        return failed("Snapshot patch is missing from its API page.");
    const Result<QByteArray> detailText = readSnapshotAsset(folder, entry["detail"].toString());
    if (!detailText)
        return failed(detailText.error());

    // Text that is no JSON object gives an empty object here, which the check for an empty detail
    // below refuses.
    const QJsonObject detail = QJsonDocument::fromJson(*detailText).object();
    QJsonObject merged = (*listed).toObject();
    // The detail file wins where both have a member: a page title "A" and a detail title "B" give
    // "B", while a link found only on the page stays. The parser below demands the fields of both
    // in one object.
    for (auto member = detail.begin(); member != detail.end(); ++member)
        merged.insert(member.key(), member.value());
    const Answer<PatchExtended> record = parsePatchExtended(QJsonDocument(merged).toJson());
    // The detail file may have replaced the id, so a differing id means that it belongs to another
    // preset.
    if (detail.isEmpty() || !record || record->id != id)
        return failed("Invalid snapshot patch fields.");
    return *record;
}

Result<Preset> readPreset(const QDir &folder, const QJsonValue &entry, const QJsonArray &page)
{
    Result<PatchExtended> record = readRecord(folder, entry, page);
    if (!record)
        return failed(record.error());
    const Result<QByteArray> artwork = readSnapshotAsset(folder, entry["artwork"].toString());
    const Result<QByteArray> file = readSnapshotAsset(folder, entry["preset"].toString());
    // Only a failed result has an error to ask for. When both have failed, the preset file's error
    // is reported.
    if (!artwork || !file)
        return failed(file ? artwork.error() : file.error());
    const QImage image = decodeArtwork(*artwork);
    if (image.isNull() || file->isEmpty())
        return failed("Invalid snapshot artwork/preset.");

    // The texts are converted before the record is used twice below: as the listed patch and as
    // the full details that a download in snapshot mode needs.
    makePlain(*record);
    record->content = htmlToPlainText(record->content);
    return Preset{*record, image, QPixmap::fromImage(makeThumbnail(image)), *record, *file};
}

// The presets before a faulty one are listed all the same.
Result<> listPresets(PresetgardenModel &model, const QDir &folder, const QJsonObject &manifest,
                     const QJsonArray &page)
{
    std::vector<Preset> presets;
    Result<> outcome;
    const QJsonArray entries = manifest["patches"].toArray();
    // A default Result counts as success, so the loop starts, and it ends after the first entry
    // that fails.
    for (int i = 0; outcome && i < entries.size(); ++i) {
        outcome = readPreset(folder, entries[i], page).map([&presets](const Preset &preset) {
            presets.push_back(preset);
        });
    }
    // Without a total in the manifest the size of the page stands in: a page of 5 gives a total of
    // 5.
    model.showSnapshot(std::move(presets), manifest["totalItems"].toInt(page.size()));
    return outcome;
}

} // namespace

Result<> PresetgardenSnapshotSource::load(PresetgardenModel &model, const QString &folder)
{
    if (!model.isInSnapshotMode())
        return failed("Snapshot loading requires UI test mode.");
    const Result<QByteArray> manifestText = readSnapshotAsset(folder, "snapshot.json");
    const Result<QByteArray> pageText = readSnapshotAsset(folder, "page.json");
    if (!manifestText || !pageText)
        return failed(pageText ? manifestText.error() : pageText.error());

    const QJsonObject manifest = QJsonDocument::fromJson(*manifestText).object();
    const QJsonArray page = QJsonDocument::fromJson(*pageText).array();
    const auto capturedAt = QDateTime::fromString(manifest["capturedAt"].toString(), Qt::ISODate);
    // A missing version reads as 0 and is refused like a wrong one. The manifest must have as many
    // entries as the page, since each entry looks up its record there by id.
    if (manifest["version"].toInt() != 1 || !capturedAt.isValid() || page.isEmpty() ||
        manifest["patches"].toArray().size() != page.size())
        return failed("Invalid Presetgarden snapshot manifest/page.");
    // On failure the model already shows the presets before the faulty one, but the properties and
    // the state below stay as they were.
    if (const Result<> listed = listPresets(model, folder, manifest, page); !listed)
        return listed;

    // Both properties are set before the state changes, so that whatever reacts to the change can
    // already read them.
    qApp->setProperty("editorUiFixtureNow", capturedAt);
    qApp->setProperty("editorUiSnapshot", manifest);
    model.setState(PresetgardenModel::STATE_IDLING);
    return {};
}
