#include "workbench/workbench.h"

#include "model/document/midi_control_block.h"
#include "model/dummy_sync.h"

namespace {

// Where an unsaved preset may go before an action, and whether the device plays another one
// afterwards: else it goes on playing what it has not stored. The row is the EditorAction.
constexpr struct {
    bool toSlot, toFile, isReplaced;
} offers[] = {
    {true,  true,  true }, // NewPreset
    {true,  true,  false}, // CloseWindow
    {false, true,  false}, // Connect
    {true,  false, false}, // LeaveDevice
    {true,  true,  true }, // OpenPreset
    {true,  true,  true }, // UpgradeFirmware
    {true,  true,  true }, // LoadDevicePreset
    {false, true,  true }, // ReloadSlot
    {true,  true,  true }, // ReloadFile
};
static_assert(std::size(offers) == static_cast<int>(EditorAction::ReloadFile) + 1);

} // namespace

Workbench::Workbench()
{
    connect(&m_undoStack, &QUndoStack::cleanChanged, this, &Workbench::modifiedChanged);
    joinDocumentAndDevice();
}

// The undo steps point at the document, which goes before their stack.
Workbench::~Workbench()
{
    m_undoStack.blockSignals(true);
    m_undoStack.clear();
}

void Workbench::undo() { changeStep(&QUndoStack::undo); }
void Workbench::redo() { changeStep(&QUndoStack::redo); }

void Workbench::changeStep(void (QUndoStack::*change)())
{
    {
        // Undo writes port lists as the document has them: first comes what a control has turned.
        const MidiControlBlock block(m_sync);
        (m_undoStack.*change)();
    }
    if (m_undoStack.isClean() && m_isOnlyOnDevice && isInStep() && m_sync.wasStored())
        markModified(); // The slot may have lost it to what was stored at the device.
}

bool Workbench::hasRoomFor(const PresetContent &preset) const
{
    const DeviceState &device = m_sync.device();
    return !m_sync.isConnected() || (preset.store.usedCount() <= device.pipeCapacity &&
                                     preset.store.countMappings() < device.mappingCapacity);
}

void Workbench::installDocument(const PresetContent &preset, const QString &fileName)
{
    // Undo steps and probed events belong to the pipes that go.
    releaseAllProbeSlots();
    emit presetAboutToBeExchanged();
    m_undoStack.clear();
    exchangeWithoutDevice(preset, [&] {
        m_document.load(preset);
        // Without default port names of its own, a preset keeps the device's after a disconnect.
        if (preset.portNames[DeviceNames] == PortNames())
            m_document.applyPortNames(DeviceNames, m_sync.getDevicePortNames());
    });
    m_document.setVersion(m_document.nextVersion());
    m_descriptionModified = false;
    m_origin = {fileName};
    markUnmodified();
    emit presetExchanged();
}

void Workbench::exchangeWithoutDevice(const PresetContent &preset,
                                      const std::function<void()> &exchange)
{
    DummySync noDevice;
    m_document.setSync(noDevice);
    m_document.setPipesListener(nullptr);
    m_document.setMappingsListener(nullptr);
    const DeviceState &device = m_sync.device();
    if (m_sync.isConnected())
        m_document.setCapacities(device.pipeCapacity, device.mappingCapacity);
    else
        m_document.setCapacities(preset.store.MidiPipes::capacity(),
                                 preset.store.MidiMappings::capacity());
    exchange();
    m_document.setPipesListener(&m_sync.pipesListener());
    m_document.setMappingsListener(&m_sync.mappingsListener());
    m_document.setSync(m_sync);
}

void Workbench::markSaved(const QString &fileName)
{
    m_origin.file = fileName;
    m_origin.isNameMadeUp = false;
    if (isInStep() && m_sync.device().modified)
        m_sync.playOn(true);
    markUnmodified();
}

void Workbench::markUnmodified()
{
    m_documentVersion = m_document.getVersion();
    m_isOnlyOnDevice = !hasFile() && !m_document.isEmpty();
    m_undoStack.setClean();
    emit modifiedChanged();
}

void Workbench::markModified()
{
    m_documentVersion = noVersion;
    m_undoStack.resetClean();
    onDocumentEdited();
}

void Workbench::setDescriptionModified(bool modified)
{
    m_descriptionModified = modified;
    emit modifiedChanged();
}

// Out of step, the device's changes are not those of the open preset: a refused upload leaves it
// an empty one.
UnsavedWork Workbench::connectConfirmations(EditorAction action) const
{
    const auto [toSlot, toFile, isReplaced] = offers[static_cast<int>(action)];
    const bool isUnsaved = isModified() || (isReplaced && m_documentVersion == noVersion);
    return {isUnsaved && toSlot && isInStep() && m_sync.device().modified, isUnsaved && toFile};
}
