/*
 * Loads and saves presets by choosing between a JSON and a binary converter and wording their
 * failures for the user. A path is judged by its name, while bare bytes are judged by their first
 * character. Saving converts the whole preset in memory first and only then replaces the file, so
 * a preset that cannot be converted leaves the disk untouched.
 */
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
    // The mark's three bytes are not whitespace, so trimmed() would leave them in front of the
    // brace.
    const QByteArray byteOrderMark = "\xEF\xBB\xBF";
    return bytes.mid(bytes.startsWith(byteOrderMark) ? byteOrderMark.size() : 0)
        .trimmed()
        .startsWith('{');
}

// A document can hold what JSON cannot express, so the text is read back before it is saved.
Result<SavedPreset> toJson(const PresetContent &preset, const IPipeContext &context)
{
    const Result<ExportedPreset> exported = exportPresetJson(preset, context);
    if (!exported)
        return failed(exported.error());
    const QByteArray text = exported->text();
    // Only success matters here; the preset that was read back is dropped, and its warnings with
    // it.
    if (const auto again = readPresetJson(text, context); !again)
        return failed(again.error().text);
    return SavedPreset{text, exported->warnings};
}

SavedPreset toBinary(const PresetContent &preset)
{
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    writePreset(buffer, preset);
    return {buffer.data(), {}};
}

} // namespace

Result<LoadedPreset> PresetFile::read(const QString &path) const
{
    const Result<QByteArray> bytes = readChosenFile(path);
    if (!bytes)
        return failed(bytes.error());
    Result<LoadedPreset> loaded = isJsonName(path) ? parseJson(*bytes) : parseBinary(*bytes);
    // The parsers do not fill in the raw bytes, so a result of parse() comes without them.
    if (loaded)
        loaded->bytes = *bytes;
    return loaded;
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
    // QBuffer needs a QByteArray it may modify, hence the parameter by value.
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    const std::optional<PresetContent> preset = readPreset(buffer);
    if (!preset)
        return failed(tr("Preset couldn't be loaded!"));
    return LoadedPreset{*preset, {}};
}

Result<SavedPreset> PresetFile::write(const QString &path, const PresetContent &preset) const
{
    const QString name = QDir::toNativeSeparators(path);
    const auto notSaved = [&name](const QString &reason) {
        return failed(tr("File %1 couldn't be saved! %2").arg(name, reason));
    };
    const Result<SavedPreset> made =
        isJsonName(path) ? toJson(preset, m_context) : toBinary(preset);
    if (!made)
        return notSaved(made.error());
    const auto saved = replaceFile(path, made->bytes);
    if (saved)
        return made;
    // A failure to open has a sentence of its own without the reason; failures in later steps pass
    // theirs on.
    if (saved.error().step == FileFailure::Opening)
        return failed(tr("File %1 couldn't be opened for writing!").arg(name));
    return notSaved(saved.error().reason);
}
