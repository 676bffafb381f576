#pragma once

#include <optional>

class QWidget;

// What would go with the open preset, or with the device's active one.
enum class EditorAction {
    NewPreset,
    CloseWindow,
    Connect, // while no device is in step
    LeaveDevice,
    OpenPreset,
    UpgradeFirmware,
    LoadDevicePreset
};

struct UnsavedWork {
    bool onDevice, inWindow;
};

// The unsaved work that an action would destroy.
UnsavedWork connectConfirmations(EditorAction action, bool isConnected, bool isDeviceModified,
                                 bool isWindowModified);

// What of it the user wants to save: nothing of it when it may go. No answer: it must stay.
std::optional<UnsavedWork> askToSave(const UnsavedWork &work, int currentPreset, bool isFromDevice,
                                     QWidget *parent);
