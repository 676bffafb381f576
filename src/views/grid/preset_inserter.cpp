/*
 * Brings a preset from a file, from bytes or from a slot of the device into the open document. The
 * three ways differ in how they get a PresetContent and its title; they meet in insertContent(),
 * which lets the provider show the preset and then edits the document. Dialogs and messages run in
 * between, so the place is passed as a persistent index that follows changes of the document. Each
 * step that yields nothing ends the insertion with NothingLoaded before the document is edited.
 */
#include "views/grid/preset_inserter.h"

#include "base/message_boxes.h"
#include "core/read_file.h"
#include "model/document/document_context.h"

#include <QFileInfo>

using enum InsertResult;

InsertResult PresetInserter::insertPresetFromFile(const QPersistentModelIndex &row) const
{
    const QString path = m_provider.askFileName();
    if (path.isEmpty())
        return NothingLoaded;
    const Result<QByteArray> file = readChosenFile(path);
    if (!file)
        showError(m_parent, file.error());
    // The title is the file name up to its last dot: "a.b.txt" gives "a.b".
    return file ? insertPresetFrom(QFileInfo(path).completeBaseName(), row, *file) : NothingLoaded;
}

InsertResult PresetInserter::insertPresetFrom(const QString &title,
                                              const QPersistentModelIndex &row,
                                              const QByteArray &file,
                                              const Description &description) const
{
    const std::optional<PresetContent> preset =
        reportLoading(PresetFile(DocumentContext(m_document)).parse(file), m_parent);
    return preset ? insertContent(title, row, *preset, description) : NothingLoaded;
}

// A failed download has no message here: the lost link has its own.
InsertResult PresetInserter::insertStoredPreset(const QPersistentModelIndex &row, int slot) const
{
    ISync &device = m_document.getSync();
    // The shift binds more tightly than the `&`. With mask 4, slot 2 gives 4 >> 2 & 1 = 1 and is
    // stored, while slot 1 gives 2 & 1 = 0.
    if (!(device.storedPresetMask() >> slot & 1))
        return NothingLoaded;
    const ISync::Download pipes = device.download(slot);
    if (!pipes)
        return NothingLoaded;
    PresetContent preset(**pipes);
    preset.description = device.presetName(slot);
    preset.comments = device.downloadAnnotations(slot);
    // Read last, they also fail when the link was lost at the other texts.
    if (!device.downloadPresetPortNames(preset.portNames[PresetNames], slot))
        return NothingLoaded;
    // The slot gives only the names of the preset. Those of the device are the same as in the open
    // document and are taken from there.
    preset.portNames[DeviceNames] = m_document.getPortNames(DeviceNames);
    return insertContent(tr("Preset %1").arg(slot + 1), row, preset);
}

InsertResult PresetInserter::insertContent(const QString &title, const QPersistentModelIndex &row,
                                           const PresetContent &preset,
                                           const Description &description) const
{
    // The place below the last row counts as the end too: with 3 rows, this is row 3.
    const bool atEnd = !row.isValid() || row.row() >= m_document.table().getRowCount();
    const MidiMappings &mappings = m_document.getMappings();
    const std::shared_ptr<PipelineModel> chosen = m_provider.loadForInsertion(
        {atEnd, title, m_document.freePipeSlots(), mappings.freeCount(), description}, preset);
    if (!chosen)
        return NothingLoaded;

    // `row` may have moved or become invalid while the preset was shown. It is passed on as it is
    // now, not as it was when `atEnd` was set.
    const Result<EditLosses> losses = m_document.insertPreset(*chosen, row);
    const auto warn = [this](const QString &text) { showWarning(m_parent, tr("Warning!"), text); };
    if (!losses) {
        warn(losses.error());
        // The error is only a text, so the document is asked which of the two reasons applies.
        return m_document.isEditKindAllowed(PipelineModel::AddEdit) ? NoRoom : NotAllowed;
    }
    if (losses->comments > 0)
        warn(PipelineModel::commentsExceedCapacity);
    if (losses->mappings > 0)
        warn(tr("The pipelines were inserted, but not all mapped parameters could be imported, as "
                "their count reached the limit of %1 in a preset.")
                 .arg(mappings.maxMappings()));
    // Lost comments are told to the user but still count as Done. If mappings were lost as well,
    // both warnings come, one after the other.
    return losses->mappings > 0 ? MappingsLost : Done;
}

std::optional<PresetContent> reportLoading(const Result<LoadedPreset> &loaded, QWidget *parent)
{
    if (!loaded) {
        showError(parent, loaded.error());
        return {};
    }
    showProductWarnings(loaded->warnings, parent);
    return loaded->preset;
}

void showProductWarnings(const QStringList &warnings, QWidget *parent)
{
    if (!warnings.isEmpty())
        showWarning(parent, PresetInserter::tr("Product association warnings"),
                    warnings.join('\n'));
}
