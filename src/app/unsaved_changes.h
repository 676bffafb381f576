#pragma once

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

enum class SaveAnswer { Save, Discard, Cancel };
SaveAnswer askToSave(QWidget *parent);
