#pragma once

#include "core/result.h"
#include "engine/heap_pipes.h"
#include "model/document/i_pipe_properties_state_store.h"
#include "model/document/midi_control_block.h"
#include "model/i_parameter_catalog.h"
#include "model/i_sync.h"
#include "model/pipes/param_update.h"
#include "model/preset/midi_pipeline_table_model.h"
#include "model/preset/preset_content.h"

#include <QAbstractItemModel>
#include <QJsonObject>
#include <QUndoStack>

class QMimeData;
struct PipeDrag;

// What an edit had to leave out for want of room. The caller tells the user.
struct EditLosses {
    int mappings = 0, comments = 0;
};

// Whether an edit may close a loop through the virtual ports, which leaves its pipe broken.
enum class EditCheck { MayBreak, MustStaySound };

// The open preset: pipes, mappings, comments, port names and description, as an item model with a
// row per pipeline or comment and one more row at the end, where new ones are dropped. Every edit
// of a user is a step on the undo stack. It asks and shows nothing: an edit returns what was
// lost or refused. It belongs to the GUI thread.
class PipelineModel final : public QAbstractItemModel
{
    Q_OBJECT

public:
    enum Role {
        PipeStateRole = 256, // PipeState bits
        PipeBytesRole,       // the 12 bytes of the record
        PipeRecordRole,      // pipe_t
        PortPipeRole,        // true for inputs and outputs
        PipeIdRole,
        RemovableRole,
        ColumnCountRole,    // the number of pipes in the row; asked of column 0
        RowKindRole,        // MidiPipelineTableModel::RowKind
        ByteLimitRole = 265 // how long the comment of the row may be, in bytes of UTF-8
    };
    enum PipeState { Bypassed = 1, Broken = 2, Mapped = 4 };
    // Bits for setAllowedEdits: the preview of a preset, say, allows everything but adding.
    enum EditKind {
        MoveEdit = 0x01,
        RemoveEdit = 0x02,
        ParameterEdit = 0x04,
        AddEdit = 0x08,
        CommentEdit = 0x10
    };

    // `sync` and `undoStack` must outlive the document.
    PipelineModel(QUndoStack &undoStack, ISync &sync, QObject *parent = nullptr,
                  int pipeSlots = MidiPipes::maxSlots,
                  int mappingCapacity = MidiMappings::usualCapacity);
    PipelineModel(const PresetContent &preset, QUndoStack &undoStack, ISync &sync,
                  QObject *parent = nullptr);

    // Item model
    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override;
    QModelIndex index(Cell cell) const { return index(cell.row, cell.column); }
    QModelIndex parent(const QModelIndex &index) const override;
    using QObject::parent;
    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role = Qt::EditRole) override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;

    // Drag and drop
    Qt::DropActions supportedDragActions() const override;
    Qt::DropActions supportedDropActions() const override;
    QStringList mimeTypes() const override;
    QMimeData *mimeData(const QModelIndexList &indexes) const override;
    bool canDropMimeData(const QMimeData *data, Qt::DropAction action, int row, int column,
                         const QModelIndex &parent) const override;
    bool dropMimeData(const QMimeData *data, Qt::DropAction action, int row, int column,
                      const QModelIndex &parent) override;
    // As dropMimeData; with Shift, copied pipes bring their mappings. Empty when nothing was taken.
    std::optional<EditLosses> drop(const QMimeData &data, Qt::DropAction action, Cell target,
                                   Qt::KeyboardModifiers modifiers);
    // Whether a pipe that comes to this cell opens a pipeline of its own in place of joining one.
    bool startsPipeline(const pipe_t &pipe, Cell cell) const;
    // Removes the dragged pipes after another program took them, unless the modifiers ask for a
    // copy. That program may have been busy: when the preset has changed since the drop, other
    // pipes may stand in their place, and none is removed.
    void completeDragMove(const QMimeData &data, std::size_t versionAtDrop,
                          Qt::KeyboardModifiers modifiers);
    quint64 ownerToken() const; // marks what is dragged from this document

    // Surroundings
    void setSync(ISync &sync) { m_sync = &sync; }
    ISync &getSync() const { return *m_sync; }
    bool isSynced() const { return m_sync->isSynced(); }
    void setPropertiesStateStore(IPipePropertiesStateStore *store) { m_panelStates = store; }
    // The program's catalog is opened late and may be replaced, so the document asks each time.
    using CatalogSource = std::function<const IParameterCatalog *()>;
    void setCatalogSource(const CatalogSource &source) { m_catalog = source; }
    const CatalogSource &catalogSource() const { return m_catalog; }
    const IParameterCatalog *getParameterCatalog() const { return m_catalog(); } // may be null
    // The listeners hear of every record that changes: that is how edits reach the device.
    void setPipesListener(MidiPipes::IListener *listener)
    {
        m_store.MidiPipes::setListener(listener);
    }
    void setMappingsListener(MidiMappings::IParamListener *listener)
    {
        m_store.MidiMappings::setListener(listener);
    }
    void setAllowedEdits(int kinds) { m_allowedEdits = kinds; }
    // As isEditKindAllowed, and there is room for one more pipe, or for the comment at `index`.
    bool isEditAllowed(int kinds, const QModelIndex &index = {}) const;
    bool isEditKindAllowed(int kinds) const { return (m_allowedEdits & kinds) == kinds; }
    bool canRemove(const QModelIndex &index) const;

    // Content
    QUndoStack &getUndoStack() const { return m_undoStack; }
    const MidiPipes &getPipes() const { return m_store; }
    const MidiMappings &getMappings() const { return m_store; }
    const MidiPipelineTableModel &table() const { return m_table; }
    bool isEmpty() const { return m_table.getRowCount() == 0; }
    int pipeCapacity() const { return m_store.MidiPipes::capacity(); }
    void setCapacities(int pipeSlots, int mappingRecords); // what the device offers
    int freePipeSlots() const { return m_table.graph().freeSlots(); }
    void setAnnotationCapacity(int bytes) { m_table.setAnnotationCapacity(bytes); }
    int getAnnotationCapacity() const { return m_table.getAnnotationCapacity(); }
    pipe_id_t getPipeIdAt(const QModelIndex &index) const;
    pipe_t getPipeById(pipe_id_t id) const; // the empty record for an id outside the store
    QModelIndex getIndexOfPipe(pipe_id_t id) const;
    const Annotations &getAnnotations() const { return m_table.getAnnotations(); }
    int getAnnotationBytesFree() const;
    const QString &getDescription() const { return m_description; }
    // Goes up with each edit and back with its undo, so that a caller can tell a stale view.
    std::size_t getVersion() const { return m_version; }
    // No state had it before. A client of the local API may still hold the version of an edit that
    // was undone.
    std::size_t nextVersion() const { return m_latestVersion + 1; }
    void skipVersions(std::size_t count) { m_latestVersion += count; } // No edit will have them.
    PortNames getPortNames(PortNameSet set) const;
    QString getPortName(PortNameSet set, PortDir direction, int port) const;

    // Edits of pipes: pipeline_model_edits.cpp
    // `before` is the record that the edit started from: previews may have changed the stored one.
    Result<> modifyPipe(pipe_id_t id, const pipe_t &before,
                        const std::vector<ParamUpdate::Change> &changes,
                        EditCheck check = EditCheck::MayBreak);
    Result<> setPipeParameter(pipe_id_t id, const pipe_t &before, ParamIndex param,
                              std::uint32_t value, EditCheck check = EditCheck::MayBreak);
    // Changes the pipe, also on the device, without an undo step: a preview or a live parameter.
    Result<> modifyPipeLive(pipe_id_t id, const std::vector<ParamUpdate::Change> &changes);
    // Puts back the record that live changes have altered; nothing goes to the device.
    void revertPreview(pipe_id_t id, const pipe_t &before);
    void toggleBypass(const QModelIndex &index);
    void changePortOfAll(int oldPort, int newPort, const QModelIndex &index);
    // Where the pipe now stands; invalid when it may not stand there. With `chooseFreePort`, an
    // output whose port would close a loop gets another virtual port.
    QModelIndex addNewPipe(StoredPipe pipe, const QModelIndex &target, bool chooseFreePort);
    void removePipe(const QModelIndex &index); // in column 0 the whole pipeline
    void movePipe(const QModelIndex &from, const QModelIndex &to);
    EditLosses duplicatePipeline(int row, bool withMappings); // as many of its pipes as fit
    // Makes a CC pipe send a parameter of the catalog. Refused when the pipe's record is no longer
    // the `expected` one.
    Result<> selectParameter(pipe_id_t id, const QJsonObject &binding,
                             const std::optional<pipe_t> &expected = {});
    void removeItems(const QModelIndexList &indexes); // pipes and comments, in one step

    // Whole presets: pipeline_model_presets.cpp
    // One undo step; the rows go above the target's, or to the end for an invalid target.
    Result<EditLosses> insertPreset(const PipelineModel &source, const QModelIndex &target);
    // In the new preset, pipes that stay have their present numbers. But a device has its own.
    enum class Numbers { Present, OfDevice };
    // One undo step from the present preset to this one, none when the two are the same. The
    // default port names stay. `part` becomes a part of the step.
    void changePreset(const PresetContent &preset, Numbers numbers = Numbers::Present,
                      std::unique_ptr<QUndoCommand> part = {});
    // Before another preset is sent to the device, which then forgets what it plays.
    void endNotes();

    // Mappings: pipeline_model_mappings.cpp
    // `slot` is the number of the controller or note. Gives the number of the new mapping record; 0
    // when there is no room, or the pipe has that mapping already.
    std::uint16_t mapParameter(pipe_id_t pipe, int slot, ParamMapping mapping);
    void unmapParameter(int slot, std::uint16_t id);
    // AlreadyThere: the pipe had the new mapping before, so the old one was only removed.
    enum class MappingChange { Nothing, AlreadyThere, Replaced };
    MappingChange changeMapping(const MidiMappings::param_info_t &before,
                                const MidiMappings::param_info_t &after);
    void clearAllMappings();

    // Comments, port names, description: pipeline_model_texts.cpp
    // At the row of `index`, or directly below it when `after` is set and a comment stands there.
    bool addComment(const QModelIndex &index, const QString &text, bool after);
    void removeComment(const QModelIndex &index);
    bool setComment(const QModelIndex &index, const QString &text); // an empty text removes it
    Result<> canAddComments() const;
    static constexpr char commentsExceedCapacity[] =
        "Imported preset comments exceed the annotation capacity of the current device or profile.";
    // False when the device has not taken its default names; the set stays as it was.
    bool setPortNames(PortNameSet set, const PortNames &names, bool undoable);
    void setDescription(const QString &text, bool undoable = true);

    // The whole preset as files hold it.
    PresetContent content() const;
    // Exchanges the preset without an undo step. The device is not told of the port names.
    void load(const PresetContent &preset);

    // The commands pushed between these two calls become one undo step; steps may nest. `index` is
    // the cell to select: that of the beginning after an undo, that of the end after a redo.
    void beginUndoStep(const QModelIndex &index = {});
    void endUndoStep(const QModelIndex &index = {});

    // For undo commands: these change the preset and tell views and device, but make no undo step.
    void beginUpdate() { m_store.beginUpdate(); }
    void endUpdate(Cell changed);
    void setParameters(Cell cell, const std::vector<ParamUpdate::Change> &changes);
    void replaceRecord(Cell cell, const pipe_t &record);
    std::vector<Cell> brokenCells() const;
    void restoreBrokenCells(const std::vector<Cell> &cells); // see broken_pipes.h
    // The pipes of each port list, in the order in which they get events.
    using PortLists = std::array<std::vector<Cell>, MidiPipes::listCount>;
    PortLists portLists() const;
    void restorePortOrder(const PortLists &lists);
    void putPipe(Cell cell, const StoredPipe &pipe); // column 0: a pipeline of its own
    StoredPipe takePipe(Cell cell);
    void movePipeCell(Cell from, Cell to);
    void moveRow(int from, int to);
    // `next` is the one that follows it among those of the same control and pipe.
    void insertMapping(Cell cell, int slot, const ParamMapping &mapping,
                       const std::optional<ParamMapping> &next);
    std::optional<ParamMapping> removeMapping(Cell cell, int slot, const ParamMapping &mapping);
    enum class RowChange { Inserted, Removed, TextOnly };
    void replaceComments(const Annotations &comments, int row, RowChange change);
    void setAnnotations(const Annotations &comments);
    bool applyPortNames(PortNameSet set, const PortNames &names);
    void replaceDescription(const QString &text);
    void selectCell(Cell cell);
    // As load, but the default port names stay, and the device gets the preset's own. `present` has
    // the present rows, with the numbers that their pipes have in the new preset.
    void replacePreset(const PresetContent &present, const PresetContent &preset);

public slots:
    void setVersion(std::size_t version);
    // The device has changed a pipe, or the head of a port's list, by itself.
    void onPipeChanged(pipe_id_t id, const pipe_t &pipe);
    void onPipelineChanged(port_t port, pipe_id_t id);

    void deleteAllAnnotations();

signals:
    void versionChanged(std::size_t version);
    // A pipe was dropped on the cell.
    void pipeTouched(const QModelIndex &index, const pipe_t &pipe, pipe_id_t id);
    // The receiver inserts the preset; the data lives no longer than the call.
    void presetgardenPresetDropped(const QModelIndex &row, const QMimeData *data);
    void pipeChanged(const QModelIndex &index);
    void pipeRemoved(const QModelIndex &index);
    void pipeSelectionChanged(const QModelIndex &index); // views make the cell current
    void descriptionChanged();
    void presetAboutToBeReplaced(); // within an undo step, which may give pipes new numbers
    void latestMapping(int slot, const ParamMapping &mapping); // the user made or edited it
    void paramChanged(const QModelIndex &index, ParamIndex param);

private:
    // A connected device has default port names of its own, whatever the preset's file says.
    bool areOnDevice(PortNameSet set) const
    {
        return set == DeviceNames && m_sync->hasCapability(ISync::DevicePortNames);
    }
    uint pipeState(pipe_id_t id) const;
    QVariant pipeData(Cell cell, int role) const;
    QVariant commentData(int row, int role) const;
    Cell placeInPipeline(const pipe_t &pipe, Cell target, Cell leaving = {}) const;
    void moveToNewPipeline(Cell from, int row);
    bool canDropPipes(const PipeDrag &drag, Cell source, bool copies, Cell target) const;
    std::optional<EditLosses> copyPipes(const PipeDrag &drag, Cell target, bool withMappings);
    // As addNewPipe; counts the mappings that found no room.
    QModelIndex placePipe(StoredPipe pipe, const QModelIndex &target, bool chooseFreePort,
                          EditLosses &losses);
    void shiftPersistentColumns(int row, int from, int delta, int removedColumn = -1);
    void movePersistentIndex(Cell from, Cell to);
    void exchange(PresetContent present, const PresetContent &preset);
    void movePersistentIndexes(const MidiPipelineTableModel &former);
    void refreshPortCells(PortDir direction, int port);
    void sendCommentsToDevice();

    HeapPipes m_store;
    MidiPipelineTableModel m_table;
    QUndoStack &m_undoStack;
    ISync *m_sync;
    CatalogSource m_catalog = [] { return nullptr; };
    IPipePropertiesStateStore *m_panelStates = nullptr;
    QString m_description;
    PortNameSets m_portNames;
    std::size_t m_version = 0, m_latestVersion = 0;
    int m_undoDepth = 0; // of nested steps; only the outermost selects a cell
    std::optional<MidiControlBlock> m_stepBlock; // An edit writes whole records and port lists.
    int m_allowedEdits = ~0;
};

Q_DECLARE_METATYPE(pipe_t)
