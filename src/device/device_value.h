#pragma once

#include <QtGlobal>

// What can be read from the device and written to it: numbers, byte strings and blocks.
enum class BoxComValue : quint16 {
    HardwareVersion = 0,
    FirmwareVersion = 1,
    SerialNumber = 2,
    Model = 3,
    PresetError = 8, // of the active preset; 0: none
    PresetPipeCount = 9,
    PipeCapacity = 10,
    PresetPortCount = 11,
    BatchState = 12, // one of batch_state
    Mode = 13,
    FlashPageSize = 14,
    FlashPageCount = 15,
    FlashChunkIndex = 16,
    FlashChunk = 17,
    LedAnimation = 18,
    Modified = 21,
    ButtonMode = 22,
    ButtonMask = 23,
    CustomButtonMessageCapacity = 24,
    CustomButtonMessage = 25,
    ButtonTrigger = 26,
    CurrentPreset = 27,
    PresetCount = 28,
    PresetChangePortAndChannel = 29,
    PresetMappingCount = 30,
    MappingCapacity = 31,
    CapturedEvent = 32, // of MIDI learn; writing 0 starts it anew
    ChangedPipes = 33,  // since the last reading; bit n mod 8 of byte n / 8 stands for slot n
    MidiControlBlock = 34,
    PendingMicrotuning = 35, // the slot whose writing did not end
    MicrotuningDescription = 36,
    MicrotuningCount = 37,
    NamesBatch = 38, // 1 while the preset name and the names of the device are written
    PresetNameLength = 39,
    PresetName = 40,
    FlashChunkSize = 41,
    BootloaderVersion = 42,
    IsPresetStored = 43, // asked with a slot
    PresetContext = 44,  // the slot that blocks are read from; 255: the active preset
    FormatRevision = 45,
    Flags0 = 46,
    LastStoredPreset = 47,
    StoredPresetMask = 48,
    ProbeStream = 49,
    ProbedPipes = 50,
    DeviceName = 51,
    PresetPortNames = 52, // by portIndex; so are DevicePortNames
    DevicePortNames = 53,
    DevicePortNameLengths = 54,
    UsbIdOverride = 55,
    Comments = 56,
    LivePipeParam = 57, // asked with a parameter and a pipe
    ExtendedProbeFormat = 58,
    ProbeEventCounter = 59,
    ProbeFilters = 60
};

enum class BoxComMode : quint32 { None, Bootloader, Application };
enum class BoxComButtonMode : quint32 { ResetControllers, SystemReset, AllNotesOff, CustomMessage };
enum class BoxComAnimation : quint32 { None, Erasing, Flashing };

// Values of BatchState: the editor tells the device that many requests about a preset belong
// together.
namespace batch_state {
constexpr quint32 idle = 0, writing = 1, reading = 2;
}

constexpr int activePreset = 255;                    // in place of a slot
constexpr quint32 noPendingMicrotuning = 0xFFFFFFFF; // the device takes over what was written
