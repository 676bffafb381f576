#pragma once

#include <functional>

class Commands;
class QMenu;
class Workbench;

using SlotCommand = std::function<void(int slot)>;

// "Load Preset" and "Store Preset", each with an entry for every slot of the device.
void addSlotMenus(QMenu &menu, Commands &commands, const Workbench &bench, const SlotCommand &load,
                  const SlotCommand &store);
