#include "model/files/preset_file.h"

#include "core/replace_file.h"
#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_names.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/files/preset_stream.h"

#include <QBuffer>
#include <QDir>

namespace {

bool isJsonName(const QString &path) { return path.endsWith(".json", Qt::CaseInsensitive); }

struct JsonContext {
    explicit JsonContext(const PipelineModel &document)
        : names(document), pipes(names, nullptr, document.getParameterCatalog())
    {}

    const SyncedPipeNameProvider names;
    const DetachedPipeContext pipes;
};

} // namespace

std::optional<PresetContent> PresetFile::read(const QString &path)
{
    QFile file(path);
    if (file.open(QIODevice::ReadOnly))
        return read(file, isJsonName(path));
    m_error = tr("File %1 couldn't be opened for reading!").arg(QDir::toNativeSeparators(path));
    return {};
}

std::optional<PresetContent> PresetFile::read(QIODevice &device)
{
    constexpr int blanksBefore = 1024;
    return read(device, device.peek(blanksBefore).trimmed().startsWith('{'));
}

std::optional<PresetContent> PresetFile::read(QIODevice &device, bool isJson)
{
    m_warnings.clear();
    m_error.clear();
    PresetJsonError problem;
    std::optional<PresetContent> preset =
        isJson ? readPresetJson(device, JsonContext(m_document).pipes, {}, &problem, &m_warnings)
               : readPreset(device);
    if (!preset)
        m_error = (tr("Preset couldn't be loaded!") + '\n' + problem.text).trimmed();
    return preset;
}

bool PresetFile::write(const QString &path, const PresetContent &preset)
{
    m_warnings.clear();
    m_error.clear();
    const QString name = QDir::toNativeSeparators(path);
    QString problem;
    const auto saved = replaceFile(path, [&](QIODevice &file) {
        return isJsonName(path) ? writeJson(file, preset, problem) : writePreset(file, preset);
    });
    if (saved)
        return true;
    m_error = saved.error().step == FileFailure::Opening
                  ? tr("File %1 couldn't be opened for writing!").arg(name)
                  : tr("File %1 couldn't be saved! %2")
                        .arg(name, problem.isEmpty() ? saved.error().reason : problem);
    return false;
}

// A document can hold what the form cannot express, so the text is read back first.
bool PresetFile::writeJson(QIODevice &device, const PresetContent &preset, QString &problem)
{
    const JsonContext context(m_document);
    QBuffer text;
    text.open(QIODevice::ReadWrite);
    if (!writePresetJson(text, preset, context.pipes, &problem, &m_warnings))
        return false;
    text.seek(0);
    PresetJsonError refusal;
    if (!readPresetJson(text, context.pipes, {}, &refusal)) {
        problem = refusal.text;
        return false;
    }
    return device.write(text.data()) == text.size();
}
