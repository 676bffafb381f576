#pragma once

#include "model/document/pipeline_model.h"
#include "model/files/preset_file.h"

// What the window does for presets that are inserted into the open one.
class IModelDataProvider
{
public:
    struct Insertion {
        bool atEnd;
        QString title;
        int freePipeSlots, freeMappings;
    };

    virtual QString askFileName() = 0; // empty: cancelled
    // Shows the preset, and gives it as the user wants it inserted; null: cancelled.
    virtual std::shared_ptr<PipelineModel> loadForInsertion(const Insertion &insertion,
                                                            const PresetContent &preset) = 0;

protected:
    ~IModelDataProvider() = default;
};

// Inserts another preset into the document above `row`, or at its end for a row that it does not
// have, and tells the user what went wrong or was left out.
class PresetInserter
{
    Q_DECLARE_TR_FUNCTIONS(PresetInserter)

public:
    PresetInserter(PipelineModel &document, IModelDataProvider &provider, QWidget *parent)
        : m_document(document), m_provider(provider), m_parent(parent)
    {}

    // Each is true when the preset was inserted.
    bool insertPresetFromFile(int row) const;
    bool insertPresetFrom(const QString &title, int row, const QByteArray &file) const;
    bool insertStoredPreset(int row, int slot) const; // of the device
    bool insertContent(const QString &title, int row, const PresetContent &preset) const;

private:
    PipelineModel &m_document;
    IModelDataProvider &m_provider;
    QWidget *const m_parent; // of message boxes
};

// Shows the warnings of a preset that was read, or why it was not.
std::optional<PresetContent> reportLoading(const Result<LoadedPreset> &loaded, QWidget *parent);
void showProductWarnings(const QStringList &warnings, QWidget *parent); // if there are any
