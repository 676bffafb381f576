#include "model/document/pipeline_model.h"

#include "model/document/undo_commands.h"
#include "model/files/preset_json_equivalence.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/files/preset_stream.h"

#include <QJsonDocument>

namespace {

// An empty name in `added` leaves the present one.
PortNames mergedNames(const PortNames &present, const PortNames &added)
{
    PortNames names = present;
    for (const PortDir direction : {PortDir::Input, PortDir::Output}) {
        for (int port = 0; port < portCount; ++port) {
            if (!added.of(direction, port).isEmpty())
                names.of(direction, port) = added.of(direction, port);
        }
    }
    return names;
}

void addPortNames(PipelineModel &document, const PipelineModel &source)
{
    for (const PortNameSet set : {PresetNames, DeviceNames}) {
        const PortNames present = document.getPortNames(set);
        const PortNames names = mergedNames(present, source.getPortNames(set));
        if (names != present)
            document.setPortNames(set, names, set == PresetNames);
    }
}

QByteArray toBytes(const HeapPipes &store)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    writePresetStore(stream, store);
    return bytes;
}

// Stores are compared in their file form, which leaves out the numbers of slots and records.
bool isSamePreset(const PresetContent &preset, const PresetContent &other)
{
    return preset.description == other.description && preset.portNames == other.portNames &&
           preset.comments == other.comments && toBytes(preset.store) == toBytes(other.store);
}

} // namespace

Result<EditLosses> PipelineModel::insertPreset(const PipelineModel &source,
                                               const QModelIndex &target)
{
    if (!isEditKindAllowed(AddEdit))
        return failed(tr("Inserting pipelines is not allowed by policy."));
    const MidiPipelineTableModel &from = source.m_table;
    if (freePipeSlots() < source.m_store.usedCount() - 1)
        return failed(tr("The pipelines couldn't be inserted as the number of pipes in a preset "
                         "can't go beyond 255."));

    EditLosses losses;
    m_undoStack.beginMacro({});
    int row = target.isValid() ? target.row() : m_table.getRowCount();
    for (int sourceRow = 0; sourceRow < from.getRowCount(); ++sourceRow) {
        if (from.getRowType(sourceRow) == MidiPipelineTableModel::CommentRow) {
            if (addComment(index(row, 0), from.getComment(sourceRow), false))
                ++row;
            else
                ++losses.comments;
            continue;
        }
        for (int column = 0; column < from.getColumnCount(sourceRow); ++column) {
            const pipe_id_t id = from.getPipeIdAt({sourceRow, column});
            placePipe({source.m_store.pipe(id), source.m_store.mappingsOfPipe(id), {}},
                      index(row, column), false, losses);
        }
        ++row;
    }
    addPortNames(*this, source);
    m_undoStack.endMacro();
    return losses;
}

Result<QStringList> PipelineModel::replacePresetWithJson(const QByteArray &json,
                                                         const IPipeNameProvider &names,
                                                         const ILiveDeviceInfo *device)
{
    auto loaded = readPresetJson(json, DetachedPipeContext(names, device, getParameterCatalog()),
                                 {.pipes = pipeCapacity(),
                                  .mappings = m_store.MidiMappings::capacity(),
                                  .commentBytes = getAnnotationCapacity()});
    if (!loaded)
        return failed(loaded.error().text);
    loaded->preset.portNames[DeviceNames] = getPortNames(DeviceNames);
    if (!isSamePreset(loaded->preset, content())) {
        beginUndoStep();
        m_undoStack.push(new ReplacePresetCommand(*this, loaded->preset));
        endUndoStep();
    }
    return loaded->warnings;
}

Result<Equivalence> PipelineModel::replacePresetCheckingEquivalence(const QByteArray &json,
                                                                    const IPipeNameProvider &names,
                                                                    const ILiveDeviceInfo *device)
{
    const Result<ExportedPreset> present =
        exportPresetJson(content(), DetachedPipeContext(names, device, getParameterCatalog()));
    if (!present)
        return failed(present.error());
    QJsonParseError parseError;
    const QJsonDocument incoming = QJsonDocument::fromJson(json, &parseError);
    if (parseError.error != QJsonParseError::NoError)
        return failed(QStringLiteral("Failed to parse preset JSON for equivalence check: %1")
                          .arg(parseError.errorString()));
    if (!incoming.isObject())
        return failed("Preset JSON for equivalence check must be an object.");

    if (!areEquivalentPresets(present->json, incoming.object()))
        return Equivalence::Different;
    if (const Result<QStringList> replaced = replacePresetWithJson(json, names, device); !replaced)
        return failed(replaced.error());
    return Equivalence::Equivalent;
}

PresetContent PipelineModel::content() const
{
    PresetContent preset(m_store);
    preset.description = m_description;
    preset.portNames = {getPortNames(PresetNames), getPortNames(DeviceNames)};
    preset.comments = m_table.getAnnotations();
    return preset;
}

void PipelineModel::load(const PresetContent &preset)
{
    emit layoutAboutToBeChanged();
    beginUpdate();
    m_store.MidiMappings::clear();
    m_store.MidiPipes::clear();
    for (int id = 1; id < std::min(pipeCapacity(), preset.store.MidiPipes::capacity()); ++id) {
        if (preset.store.pipe(id).kind() != 0)
            m_store.setPipe(id, preset.store.pipe(id));
    }
    for (int list = 0; list < MidiPipes::listCount; ++list)
        m_store.setPortHead(list, preset.store.getPortHead(list));
    m_store.fillFrom(preset.store);
    m_portNames = preset.portNames;
    m_table.setAnnotations(preset.comments);
    m_store.endUpdate();
    dropStalePersistentIndexes();
    emit layoutChanged();
    sendCommentsToDevice();
    replaceDescription(preset.description);
}

void PipelineModel::replacePreset(const PresetContent &preset)
{
    PresetContent adopted = preset;
    adopted.portNames = m_portNames;
    load(adopted);
    applyPortNames(PresetNames, preset.portNames[PresetNames]);
}

// Invalidates the indexes of cells that the new preset does not have.
void PipelineModel::dropStalePersistentIndexes()
{
    const QModelIndexList persistent = persistentIndexList();
    for (const QModelIndex &old : persistent) {
        if (!hasIndex(old.row(), old.column()))
            changePersistentIndex(old, {});
    }
}
