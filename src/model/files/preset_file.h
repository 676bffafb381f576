#pragma once

#include "model/files/preset_json_import.h"

#include <QCoreApplication>

struct SavedPreset {
    QByteArray bytes; // of the file
    QStringList warnings;
};

// Reads and writes presets in both forms: JSON when the file's name ends in ".json", else binary.
// A failure is a sentence for the user.
class PresetFile
{
    Q_DECLARE_TR_FUNCTIONS(PresetFile)

public:
    // JSON calls ports and synthesizers as `context` does, which must outlive this object.
    explicit PresetFile(const IPipeContext &context) : m_context(context) {}

    Result<LoadedPreset> read(const QString &path) const;
    Result<LoadedPreset> parse(const QByteArray &bytes) const; // JSON when they begin with a brace
    // The old file stays when the new one cannot be written whole or could not be opened again.
    Result<SavedPreset> write(const QString &path, const PresetContent &preset) const;

private:
    Result<LoadedPreset> parseJson(const QByteArray &text) const;
    static Result<LoadedPreset> parseBinary(QByteArray bytes);

    const IPipeContext &m_context;
};
