/*
 * Runs the dialogs for choosing a device, setting its button, managing tunings and learning a
 * mapping, and passes what the user chose to the device. Each function blocks until its dialog is
 * done. Button settings are compared with a copy taken beforehand, so that an unchanged dialog
 * writes nothing; otherwise the single values are written first, then the identity if it changed,
 * and saveSettings comes last.
 */
#include "views/device/device_commands.h"

#include "base/message_boxes.h"
#include "device/zentrix_sync.h"
#include "engine/midi_event.h"
#include "views/device/microtunings_dialog.h"
#include "views/device/the_button_config_dialog.h"
#include "views/device/zentrix_select_dialog.h"
#include "views/dialogs/progress_dialog.h"
#include "views/properties/pipe_model.h"

namespace {

// What goes to the device together with the names of preset and ports
auto identityOf(const DeviceState &device)
{
    // The tuple holds references into the device state, so it must not outlive that state.
    return std::tie(device.deviceName, device.usbIdOverride);
}

// Has to name the same fields as writeSettings: a change in a field that is missing here would not
// be noticed, and so not written.
auto settingsOf(const DeviceState &device)
{
    return std::tie(device.buttonMode, device.buttonMask, device.customButtonMessage,
                    device.presetChangePortAndChannel, device.flags0);
}

bool writeSettings(ZentrixSync &sync, const DeviceState &chosen)
{
    // The list calls every setter, in this order; a chain of && would stop at the first failure.
    const bool results[] = {
        sync.setButtonMode(chosen.buttonMode),
        sync.setButtonMask(chosen.buttonMask),
        sync.setCustomButtonMessage(chosen.customButtonMessage),
        sync.setPresetChangePortAndChannel(chosen.presetChangePortAndChannel),
        sync.setFlags0(chosen.flags0),
    };
    return std::ranges::count(results, false) == 0;
}

} // namespace

std::optional<ZentrixFinder::Zentrix> selectDevice(ICommAPI &ports, QWidget *parent)
{
    ZentrixSelectDialog dialog(ports, {}, true, parent);
    // The dialog may have a selection as soon as it is built, and then it is never shown.
    if (!dialog.getSelectedDevice())
        dialog.exec();
    return dialog.getSelectedDevice();
}

bool configureTheButton(ZentrixSync &sync, QWidget *parent)
{
    // A copy, as the state in sync may change while the dialog is open.
    const DeviceState before = sync.device();
    TheButtonConfigDialog dialog(before, parent);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    const DeviceState chosen = dialog.settings();
    const bool hasNewIdentity = identityOf(chosen) != identityOf(before);
    if (!hasNewIdentity && settingsOf(chosen) == settingsOf(before))
        return false;

    // One failure does not keep the rest from being written.
    const bool areWritten = writeSettings(sync, chosen);
    const bool isIdentityWritten =
        !hasNewIdentity ||
        sync.saveIdentity(chosen.deviceName, chosen.usbIdOverride, sync.getDevicePortNames());
    const bool areStored = sync.saveSettings();
    // A lost link has a message of its own.
    if (!(areWritten && isIdentityWritten && areStored) && sync.isConnected())
        QMessageBox::critical(parent, TheButtonConfigDialog::tr("Error"),
                              TheButtonConfigDialog::tr("Failed uploading to Zentrix!"));
    // Also after a failure, since part of the settings may have reached the device.
    return true;
}

void manageMicrotunings(ZentrixSync &sync, QWidget *parent)
{
    MicrotuningsDialog(sync, parent).exec();
}

void learnMapping(PipeModel &properties, ZentrixSync &sync, QWidget *parent)
{
    // A range from 0 to 0 makes a busy indicator without an end.
    SizedProgressDialog dialog(
        QObject::tr("Mapping... Send a Note or CC message to any Zentrix input port."),
        QObject::tr("Cancel"), 0, 0, parent);
    QObject::connect(&dialog, &QProgressDialog::canceled, &sync, &ZentrixSync::cancel);
    dialog.setModal(true);
    // Not exec(), which would return only after the dialog is closed: the listening below has to
    // run meanwhile.
    dialog.show();
    const std::optional<midi_event_t> event = sync.sniffMidiEvent();
    dialog.hide();
    // Without an event, as after Cancel, the parameter must leave mapping mode.
    if (!event)
        return properties.stopMapping();
    if (const Result<> mapped = properties.applyLearnedMapping(learnedMapping(*event)); !mapped)
        showWarning(parent, QObject::tr("Mapping"), mapped.error());
}
