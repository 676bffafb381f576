/*
 * Builds the two submenus that load and store presets by slot, and asks before a stored preset is
 * replaced. Entries are made once; their labels and states are renewed whenever a submenu is about
 * to open, from the mask of stored presets in ZentrixSync. The workbench and the commands are
 * captured by reference, so they must outlive the menus.
 */
#include "views/device/slot_menu.h"

#include "base/message_boxes.h"
#include "views/commands.h"
#include "workbench/workbench.h"

namespace {

// One bit for each slot, the lowest for slot 0: with a mask of 5, slots 0 and 2 hold presets and
// slot 1 does not.
bool holdsPreset(const ZentrixSync &sync, int slot) { return sync.storedPresetMask() >> slot & 1; }

// The device's own button stores, too.
void readStoredSlots(ZentrixSync &sync) { sync.requestValue(BoxComValue::StoredPresetMask); }

// Leaves "%1" for the caller to fill; the "&" before it makes the digit the shortcut key.
QString slotText(const ZentrixSync &sync, int slot)
{
    const bool isCurrent = slot == sync.currentPreset();
    if (holdsPreset(sync, slot))
        return isCurrent ? QObject::tr("Preset &%1 (current)") : QObject::tr("Preset &%1");
    return isCurrent ? QObject::tr("Preset &%1 (current, empty)")
                     : QObject::tr("Preset &%1 (empty)");
}

void addSlots(QMenu &menu, Commands &commands, ZentrixSync &sync, const SlotCommand &run,
              const std::function<bool(int)> &isPossible)
{
    // Connected before the labels below: Qt calls slots in the order of their connection, so the
    // mask is requested before any label is made from it.
    QObject::connect(&menu, &QMenu::aboutToShow, &menu, [&commands, &sync] {
        readStoredSlots(sync);
        commands.updateActions();
    });
    constexpr int slotCount = 8;
    for (int slot = 0; slot < slotCount; ++slot) {
        QAction *const action = &commands.add(
            menu, {"", {}, "", std::bind_front(run, slot), std::bind_front(isPossible, slot)});
        QObject::connect(&menu, &QMenu::aboutToShow, action, [&sync, action, slot] {
            action->setText(slotText(sync, slot).arg(slot + 1));
        });
    }
    commands.enableWhen(*menu.menuAction(), [&sync] { return sync.isConnected(); });
}

} // namespace

void addSlotMenus(QMenu &menu, Commands &commands, Workbench &bench, const SlotCommand &load,
                  const SlotCommand &store)
{
    ZentrixSync &sync = bench.sync();
    addSlots(*menu.addMenu(QObject::tr("&Load Preset")), commands, sync, load,
             [&sync](int slot) { return sync.isConnected() && holdsPreset(sync, slot); });
    // Empty slots are offered too, unlike for loading; a full one is left to mayStorePreset.
    addSlots(*menu.addMenu(QObject::tr("&Store Preset")), commands, sync, store,
             [&bench](int) { return bench.isInStep(); });
}

bool mayStorePreset(ZentrixSync &sync, int slot, QWidget *parent)
{
    readStoredSlots(sync);
    const QString question =
        QObject::tr("Preset %1 on the Zentrix will be replaced. Do you want to continue?");
    // An empty slot gives true without a question.
    return !holdsPreset(sync, slot) ||
           askYesOrNo(parent, QObject::tr("Store Preset"), question.arg(slot + 1), QMessageBox::No);
}
