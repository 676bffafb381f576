#include "model/files/preset_file.h"

#include "core/read_file.h"
#include "core/replace_file.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_stream.h"

#include <QBuffer>
#include <QDir>

namespace {

bool isJsonName(const QString &path) { return path.endsWith(".json", Qt::CaseInsensitive); }

bool looksLikeJson(const QByteArray &bytes)
{
    const QByteArray byteOrderMark = "\xEF\xBB\xBF";
    return bytes.mid(bytes.startsWith(byteOrderMark) ? byteOrderMark.size() : 0)
        .trimmed()
        .startsWith('{');
}

// A document can hold what JSON cannot express, so the text is read back before it is saved.
Result<ExportedPreset> exportReadably(const PresetContent &preset, const IPipeContext &context)
{
    const Result<ExportedPreset> exported = exportPresetJson(preset, context);
    if (!exported)
        return exported;
    if (const auto again = readPresetJson(exported->text(), context); !again)
        return failed(again.error().text);
    return exported;
}

} // namespace

Result<LoadedPreset> PresetFile::read(const QString &path) const
{
    const Result<QByteArray> bytes = readChosenFile(path);
    if (!bytes)
        return failed(bytes.error());
    return isJsonName(path) ? parseJson(*bytes) : parseBinary(*bytes);
}

Result<LoadedPreset> PresetFile::parse(const QByteArray &bytes) const
{
    return looksLikeJson(bytes) ? parseJson(bytes) : parseBinary(bytes);
}

Result<LoadedPreset> PresetFile::parseJson(const QByteArray &text) const
{
    const auto loaded = readPresetJson(text, m_context);
    if (!loaded)
        return failed(tr("Preset couldn't be loaded!") + '\n' + loaded.error().text);
    return *loaded;
}

Result<LoadedPreset> PresetFile::parseBinary(QByteArray bytes)
{
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    const std::optional<PresetContent> preset = readPreset(buffer);
    if (!preset)
        return failed(tr("Preset couldn't be loaded!"));
    return LoadedPreset{*preset, {}};
}

Result<QStringList> PresetFile::write(const QString &path, const PresetContent &preset) const
{
    const QString name = QDir::toNativeSeparators(path);
    const auto notSaved = [&name](const QString &reason) {
        return failed(tr("File %1 couldn't be saved! %2").arg(name, reason));
    };
    const auto exported = isJsonName(path) ? exportReadably(preset, m_context) : ExportedPreset();
    if (!exported)
        return notSaved(exported.error());
    const auto saved =
        isJsonName(path)
            ? replaceFile(path, exported->text())
            : replaceFile(path, [&preset](QIODevice &file) { return writePreset(file, preset); });
    if (saved)
        return exported->warnings;
    if (saved.error().step == FileFailure::Opening)
        return failed(tr("File %1 couldn't be opened for writing!").arg(name));
    return notSaved(saved.error().reason);
}
