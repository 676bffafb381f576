#pragma once

#include "model/document/preset_content.h"

#include <QCoreApplication>
#include <QStringList>

#include <optional>

class PipelineModel;
class QIODevice;

// Reads and writes presets in both forms: JSON when the file's name ends in ".json", else binary.
// What comes in between is told in sentences for the user.
class PresetFile
{
    Q_DECLARE_TR_FUNCTIONS(PresetFile)

public:
    // JSON calls ports and synthesizers as `document` does.
    explicit PresetFile(const PipelineModel &document) : m_document(document) {}

    std::optional<PresetContent> read(const QString &path);
    std::optional<PresetContent> read(QIODevice &device); // JSON when it begins with a brace
    // The old file stays when the new one cannot be written whole or could not be opened again.
    bool write(const QString &path, const PresetContent &preset);

    // Of the last call
    const QString &error() const { return m_error; }
    const QStringList &warnings() const { return m_warnings; }

private:
    std::optional<PresetContent> read(QIODevice &device, bool isJson);
    bool writeJson(QIODevice &device, const PresetContent &preset, QString &problem);

    const PipelineModel &m_document;
    QString m_error;
    QStringList m_warnings;
};
