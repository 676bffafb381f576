#include "model/document/pipeline_model.h"

#include "model/document/document_services.h"
#include "model/document/undo_commands.h"
#include "model/files/preset_json_equivalence.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/files/preset_stream.h"

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonDocument>

namespace {

// An empty name in `added` leaves the present one.
PortNames mergedNames(const PortNames &present, const PortNames &added)
{
    PortNames names = present;
    for (const PortDir direction : {PortDir::Input, PortDir::Output}) {
        for (int port = 0; port < 16; ++port) {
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

bool isSamePreset(const PresetContent &preset, const PresetContent &other)
{
    return preset.description == other.description && preset.portNames == other.portNames &&
           preset.comments == other.comments && toBytes(preset.store) == toBytes(other.store);
}

} // namespace

InsertResult PipelineModel::insertPreset(const PipelineModel &source, const QModelIndex &target)
{
    if (!isEditKindAllowed(AddEdit))
        return InsertResult::NotAllowed;
    const MidiPipelineTableModel &from = source.m_table;
    if (freePipeSlots() < source.m_store.usedCount() - 1)
        return InsertResult::NoRoom;

    int lostMappings = 0;
    bool lostComments = false;
    m_undoStack.beginMacro({});
    int row = target.isValid() ? target.row() : m_table.getRowCount();
    for (int sourceRow = 0; sourceRow < from.getRowCount(); ++sourceRow) {
        if (from.getRowType(sourceRow) == MidiPipelineTableModel::CommentRow) {
            if (addComment(index(row, 0), from.getComment(sourceRow), false))
                ++row;
            else
                lostComments = true;
            continue;
        }
        for (int column = 0; column < from.getColumnCount(sourceRow); ++column) {
            const pipe_id_t id = from.getPipeIdAt({sourceRow, column});
            int lost = 0;
            addNewPipe({source.m_store.pipe(id), source.m_store.mappingsOfPipe(id), {}},
                       index(row, column), false, &lost);
            lostMappings += lost;
        }
        ++row;
    }
    addPortNames(*this, source);
    m_undoStack.endMacro();
    if (lostComments && documentServices().warn)
        documentServices().warn(tr("Warning!"), commentsExceedCapacity);
    return lostMappings > 0 ? InsertResult::MappingsLost : InsertResult::Done;
}

InsertResult PipelineModel::insertPresetFrom(IModelDataProvider &provider, const QString &title,
                                             int row, QIODevice &device)
{
    const bool atEnd = row < 0 || row >= m_table.getRowCount();
    const std::shared_ptr<PipelineModel> preset =
        provider.loadForInsertion({atEnd, title, freePipeSlots(), m_store.freeCount()}, device);
    const InsertResult result =
        preset ? insertPreset(*preset, index(row, 0)) : InsertResult::NothingLoaded;
    provider.showResult(result);
    return result;
}

InsertResult PipelineModel::insertPresetFromFile(IModelDataProvider &provider, int row)
{
    const QString name = provider.askFileName();
    if (name.isEmpty())
        return InsertResult::NothingLoaded;
    QFile file(name);
    if (!file.open(QIODevice::ReadOnly)) {
        if (documentServices().reportError)
            documentServices().reportError(
                tr("Error"),
                tr("File %1 couldn't be opened for reading!").arg(QDir::toNativeSeparators(name)));
        return InsertResult::NothingLoaded;
    }
    return insertPresetFrom(provider, QFileInfo(name).completeBaseName(), row, file);
}

bool PipelineModel::replacePresetWithJson(QIODevice &json, const IPipeNameProvider &names,
                                          const ILiveDeviceInfo *device, QString *error,
                                          QStringList *warnings)
{
    PresetJsonError problem;
    std::optional<PresetContent> preset =
        readPresetJson(json, DetachedPipeContext(names, device, getParameterCatalog()),
                       {.pipes = pipeCapacity(),
                        .mappings = m_store.MidiMappings::capacity(),
                        .commentBytes = getAnnotationCapacity()},
                       &problem, warnings);
    if (!preset) {
        if (error)
            *error = problem.text;
        return false;
    }
    preset->portNames[DeviceNames] = getPortNames(DeviceNames);
    if (isSamePreset(*preset, content()))
        return true;
    beginUndoStep();
    m_undoStack.push(new ReplacePresetCommand(*this, *preset));
    endUndoStep();
    return true;
}

bool PipelineModel::replacePresetCheckingEquivalence(QIODevice &json,
                                                     const IPipeNameProvider &names,
                                                     const ILiveDeviceInfo *device,
                                                     bool &equivalent, QString *error)
{
    equivalent = false;
    const auto refuse = [error](const QString &problem) {
        if (error)
            *error = problem;
        return false;
    };
    QJsonObject present;
    const QString problem = exportPresetJson(
        content(), DetachedPipeContext(names, device, getParameterCatalog()), present);
    if (!problem.isEmpty())
        return refuse(problem);

    QByteArray text = json.readAll();
    QJsonParseError parseError;
    const QJsonDocument incoming = QJsonDocument::fromJson(text, &parseError);
    if (parseError.error != QJsonParseError::NoError)
        return refuse(QStringLiteral("Failed to parse preset JSON for equivalence check: %1")
                          .arg(parseError.errorString()));
    if (!incoming.isObject())
        return refuse("Preset JSON for equivalence check must be an object.");

    equivalent = areEquivalentPresets(present, incoming.object());
    if (!equivalent)
        return true;
    QBuffer buffer(&text);
    buffer.open(QBuffer::ReadOnly);
    return replacePresetWithJson(buffer, names, device, error);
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
    tellComments();
    replaceDescription(preset.description);
}

void PipelineModel::replacePreset(const PresetContent &preset)
{
    PresetContent adopted = preset;
    adopted.portNames = m_portNames;
    load(adopted);
    applyPortNames(PresetNames, preset.portNames[PresetNames]);
}

// Cells that the new preset does not have.
void PipelineModel::dropStalePersistentIndexes()
{
    const QModelIndexList persistent = persistentIndexList();
    for (const QModelIndex &old : persistent) {
        if (!hasIndex(old.row(), old.column()))
            changePersistentIndex(old, {});
    }
}
