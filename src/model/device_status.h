#pragma once

// How far the device and the editor are in step.
enum class DeviceStatus { Disconnected, OutOfStep, Syncing, InStep, FirmwareUpgrade };
