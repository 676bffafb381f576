#pragma once

// A command that gives up the open preset, or the device's active one.
enum class EditorAction {
    NewPreset,
    CloseWindow,
    Connect, // while no device is in step
    LeaveDevice,
    OpenPreset,
    UpgradeFirmware,
    LoadDevicePreset,
    ReloadSlot, // the active one, be it with imported data
    ReloadFile  // that of the open preset
};

struct UnsavedWork {
    bool onDevice = false; // the active preset is changed and not stored
    bool inWindow = false; // the open preset is changed and not saved
};
