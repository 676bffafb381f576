#pragma once

#include "model/document/pipeline_model.h"
#include "model/files/preset_file.h"

#include <QImage>

// What the window does for presets that are inserted into the open one.
class IModelDataProvider
{
public:
    // What is known of a shared preset, for a PGDescriptionBrowser.
    struct Description {
        QString html; // empty: the preset is no shared one
        QImage image;
    };

    struct Insertion {
        bool atEnd;
        QString title;
        int freePipeSlots, freeMappings;
        Description description = {};
    };

    virtual QString askFileName() = 0; // empty: cancelled
    // Shows the preset, and gives it as the user wants it inserted; null: cancelled.
    virtual std::shared_ptr<PipelineModel> loadForInsertion(const Insertion &insertion,
                                                            const PresetContent &preset) = 0;

protected:
    ~IModelDataProvider() = default;
};

// Usage events carry these as numbers.
enum class InsertResult { Done, NoRoom, MappingsLost, NotAllowed, NothingLoaded };

// Inserts another preset into the document above `row`, or at its end where that is invalid, and
// tells the user what went wrong or was left out. AI clients may move or remove the row meanwhile.
class PresetInserter
{
    Q_DECLARE_TR_FUNCTIONS(PresetInserter)

public:
    PresetInserter(PipelineModel &document, IModelDataProvider &provider, QWidget *parent)
        : m_document(document), m_provider(provider), m_parent(parent)
    {}

    using Description = IModelDataProvider::Description;

    InsertResult insertPresetFromFile(const QPersistentModelIndex &row) const;
    InsertResult insertPresetFrom(const QString &title, const QPersistentModelIndex &row,
                                  const QByteArray &file,
                                  const Description &description = {}) const;
    InsertResult insertStoredPreset(const QPersistentModelIndex &row,
                                    int slot) const; // of the device
    InsertResult insertContent(const QString &title, const QPersistentModelIndex &row,
                               const PresetContent &preset,
                               const Description &description = {}) const;

private:
    PipelineModel &m_document;
    IModelDataProvider &m_provider;
    QWidget *const m_parent; // of message boxes
};

// Shows the warnings of a preset that was read, or why it was not.
std::optional<PresetContent> reportLoading(const Result<LoadedPreset> &loaded, QWidget *parent);
void showProductWarnings(const QStringList &warnings, QWidget *parent); // if there are any
