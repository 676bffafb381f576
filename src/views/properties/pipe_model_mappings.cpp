// MIDI learn, and mappings that are entered by hand.

#include "engine/midi_event.h"
#include "views/properties/pipe_model.h"

using namespace property;

// This is about learning from the device. Mappings entered by hand do not need a connection, so
// applyLearnedMapping() tests for free room by itself.
bool PipeModel::isMappingAvailable() const
{
    const bool isConnected =
        m_status != DeviceStatus::Disconnected && m_status != DeviceStatus::FirmwareUpgrade;
    return isConnected && m_document && !m_document->getMappings().isFull();
}

QString PipeModel::mappingButtonToolTip(MappingOp operation) const
{
    if (operation == RemoveMapping)
        return tr("Unmap.");
    if (operation == AddMapping)
        return tr("Add mapping manually.");
    if (operation == EditMapping)
        return tr("Edit.");
    return isMappingAvailable() ? tr("MIDI Learn.")
                                : tr("Connect to Zentrix for MIDI Learn-based mapping.");
}

void PipeModel::onSyncStatusChanged(DeviceStatus status)
{
    // MappingAvailableRole depends on the status, so the rows must be announced although no value
    // has changed.
    m_status = status;
    announceRows();
}

void PipeModel::startMapping(const QModelIndex &index, MappingOp operation)
{
    if (operation == NoMappingOp || !index.isValid() || !inactiveReasonOf(index).isEmpty())
        return;
    // Kept as a persistent index, it moves along when mapping rows come or go, and turns invalid
    // when its own row is removed.
    m_mappingIndex = index;
    m_mappingOp = operation;
    m_mappingVersion = m_document->getVersion();
    announceRows(MapColumn);
    emit mappingStarted(m_id, index, operation);
}

Result<> PipeModel::applyLearnedMapping(MidiMappings::param_info_t mapping)
{
    // Any edit of the document since startMapping() counts, even one of another pipe. The mode is
    // ended before the error is returned, so no row stays in it.
    if (!m_document || m_document->getVersion() != m_mappingVersion) {
        stopMapping();
        return failed(tr("The preset changed while choosing the mapping. Please start again."));
    }
    Result<> mapped;
    if (m_mappingIndex.isValid() && inactiveReasonOf(m_mappingIndex).isEmpty()) {
        const IPropertiesItem &row = item(m_mappingIndex);
        // The row decides the parameter, whatever the caller has put there; learnedMapping()
        // leaves it open. A mapping row then has its mapping replaced, which needs no free room,
        // while a parameter row gets a new one.
        mapping.mapping.parameter = static_cast<std::uint8_t>(row.param()->getParamIndex());
        // The row follows the document, and may be gone afterwards.
        if (const MidiMappings::param_info_t *const present = row.mapping())
            m_document->changeMapping(MidiMappings::param_info_t(*present), mapping);
        else if (m_document->getMappings().isFull())
            mapped = failed(tr("Out of mappings memory!"));
        else
            m_document->mapParameter(m_id, mapping.slot, mapping.mapping);
    }
    stopMapping();
    return mapped;
}

void PipeModel::stopMapping()
{
    // Cleared before the announcement, so that views asking for MappingModeRole already get false.
    m_mappingIndex = QModelIndex();
    m_mappingOp = NoMappingOp;
    announceRows(MapColumn);
    emit mappingFinished();
}

void PipeModel::unmapRow(const QModelIndex &index)
{
    // Needs a mapping row. The mapping is copied because the row that holds it can vanish while
    // the document removes it.
    const MidiMappings::param_info_t mapping = *item(index).mapping();
    emit mappingStarted(m_id, index, RemoveMapping);
    m_document->unmapParameter(mapping.slot, mapping.id);
    emit mappingFinished();
}

MidiMappings::param_info_t learnedMapping(const midi_event_t &message)
{
    // The upper four bits of a status byte tell the type: 0xB3 >> 4 is 0xB, a control change.
    // Whatever else arrives is mapped as a note.
    const bool isController = message.status() >> 4 == code_index::controlChange;
    ParamMapping mapping;
    // The cable takes the upper four bits, the channel the lower: cable 1 and channel 5 give 0x15.
    mapping.portAndChannel = static_cast<std::uint8_t>(message.cable() << 4 | message.channel());
    mapping.flags =
        ParamMapping::packFlags(isController ? ParamMapping::ControlChange : ParamMapping::NoteOn,
                                ParamMapping::Scale, false);
    return {mapping, 0, message.data1()};
}
