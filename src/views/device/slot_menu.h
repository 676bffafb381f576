#pragma once

#include <functional>

class Commands;
class QMenu;
class QWidget;
class Workbench;
class ZentrixSync;

using SlotCommand = std::function<void(int slot)>;

// "Load Preset" and "Store Preset", each with an entry for every slot of the device.
void addSlotMenus(QMenu &menu, Commands &commands, Workbench &bench, const SlotCommand &load,
                  const SlotCommand &store);
// Asks the user when the slot holds a preset.
bool mayStorePreset(ZentrixSync &sync, int slot, QWidget *parent);
