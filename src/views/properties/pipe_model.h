#pragma once

#include "model/device_status.h"
#include "model/document/pipeline_model.h"
#include "model/pipes/pipe_descriptor.h"
#include "views/properties/properties_item.h"
#include "views/properties/property_roles.h"

#include <QPointer>
#include <QTimer>

struct midi_event_t;

// The parameters of one pipe as rows, and below each the MIDI mappings that drive it. It follows
// the document by itself, and hands edits to it. It knows no view: PropertiesPane joins both.
class PipeModel final : public QAbstractItemModel, private IPipeContext, private IPipeModelActions
{
    Q_OBJECT

public:
    explicit PipeModel(const IPipeNameProvider &names, QObject *parent = nullptr);
    ~PipeModel() override;

    // Shows a pipe, or none without an id or a document.
    void setPipe(pipe_id_t id, PipelineModel *document, const ILiveDeviceInfo *device = nullptr);
    pipe_id_t pipeIndex() const { return m_id; }
    PipelineModel *document() const { return m_document; }
    const pipe_t &record() const { return m_record; } // as last seen
    const IPipeNameProvider &pipeNameProvider() const { return m_names; }
    QModelIndex indexOfParam(ParamIndex param) const;
    // The parameter that the last change was about, when it changed which rows there are; else -1.
    ParamIndex focusParam() const { return m_focusParam; }

    // Item model
    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override;
    QModelIndex parent(const QModelIndex &index) const override;
    using QObject::parent;
    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role = Qt::EditRole) override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;

    // Edits. False when the document refused it or there was nothing to change.
    bool applyParamUpdate(const ParamUpdate &update, const QModelIndex &index = {});
    QModelIndex applyingIndex() const { return m_applyingIndex; } // the cell whose edit is applied
    // Rows that an edit brings or takes wait until the editor is gone. Whoever opens one says so.
    void setOpenEditor(const QObject *editor);
    QStringList actions() const; // of the shown pipe
    void runAction(const QString &label);

    // The button cell under a pressed mouse button
    QModelIndex pressedIndex() const { return m_pressedIndex; }
    void setPressedIndex(const QModelIndex &index);
    // Ends what lasts while a button is held, such as a nudge of the clock. A button that acts when
    // it is released stays as it is.
    void endHolding();

    // Mappings. A mapping mode begins with startMapping and ends with applyLearnedMapping or
    // stopMapping.
    QModelIndex mappingIndex() const { return m_mappingIndex; } // the row in mapping mode
    void startMapping(const QModelIndex &index, property::MappingOp operation);
    // What the user entered, or learnedMapping() of what the device heard. Refused when the preset
    // has changed since: another pipe may have taken the place.
    Result<> applyLearnedMapping(MidiMappings::param_info_t mapping);
    void stopMapping();
    void unmapRow(const QModelIndex &index);
    QString mappingButtonToolTip(property::MappingOp operation) const;

public slots:
    void onSyncStatusChanged(DeviceStatus status);
    // After the names of ports, notes or catalog parameters have changed.
    void refreshTexts() { announceRows(); }

signals:
    void pipeShown(bool isAnother); // after each reset; false: the same pipe with other rows
    void mappingStarted(pipe_id_t pipe, const QModelIndex &index, property::MappingOp operation);
    void mappingFinished();
    void editPortNameRequested(quint16 port); // outputs from 16 on
    void previewResetRequested();
    void modifiedLive(); // by the user, without an undo step

private:
    // IPipeContext
    const IPipeNameProvider &names() const override { return m_names; }
    const IParameterCatalog *catalog() const override;
    const ILiveDeviceInfo *device() const override { return m_device; }
    bool hasView() const override { return true; }
    std::uint32_t liveValue(ParamIndex param) const override { return m_liveValues.value(param); }

    // IPipeModelActions
    void editPortName(std::uint16_t port) override { emit editPortNameRequested(port); }
    void resetPreview() override { emit previewResetRequested(); }
    void keepLiveValue(ParamIndex param) override;

    // Cells
    const IPropertiesItem &item(const QModelIndex &index) const;
    QString inactiveReasonOf(const QModelIndex &index) const;
    bool isButton(const QModelIndex &index) const;
    QVariant shownData(const QModelIndex &index, int role) const;
    QVariant displayValue(const QModelIndex &index, const QVariant &value) const;
    QVariant toolTip(const QModelIndex &index, const QVariant &tip) const;
    EnumDefinitionPtr valueNames(const QModelIndex &index) const;
    ParamUpdate finalUpdate(const IParam &param, const QVariant &value) const;
    ParamUpdate revertingUpdate(const IParam &param, const QVariant &before) const;
    bool isMappingAvailable() const;

    // Rows
    void connectDocument();
    void followDocument();
    void refresh();
    bool hasRightRows() const;
    void rebuildRows(bool isAnotherPipe);
    void addRows();
    void syncMappings();
    void syncMappings(const QModelIndex &paramRow,
                      const std::vector<MidiMappings::param_info_t> &mappings);
    void readLiveValues();
    void announceRows(property::Column from = property::NameColumn);

    const IPipeNameProvider &m_names;
    QPointer<PipelineModel> m_document; // null as soon as it dies: the rows go next
    const ILiveDeviceInfo *m_device = nullptr;
    pipe_id_t m_id = 0;
    pipe_t m_record{};
    std::optional<pipe_t> m_editBase; // the record that the next final edit starts from
    std::unique_ptr<IModelPipe> m_pipe;
    std::unique_ptr<IPropertiesItem> m_root; // its rows point at parameters of m_pipe
    QHash<ParamIndex, std::uint32_t> m_liveValues;
    ParamIndex m_focusParam = -1;
    QTimer m_refreshTimer;
    QPointer<const QObject> m_openEditor;
    QPersistentModelIndex m_applyingIndex, m_pressedIndex, m_mappingIndex;
    property::MappingOp m_mappingOp = property::NoMappingOp;
    std::size_t m_mappingVersion = 0; // of the document when mapping mode began
    DeviceStatus m_status = DeviceStatus::Disconnected;
};

// A mapping of the control that a message came from.
MidiMappings::param_info_t learnedMapping(const midi_event_t &message);

Q_DECLARE_METATYPE(MidiMappings::param_info_t)
