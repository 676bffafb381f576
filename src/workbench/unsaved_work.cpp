#include "workbench/unsaved_work.h"

#include <iterator>

namespace {

// The row is the EditorAction; the columns are `onDevice` and `inWindow`.
constexpr UnsavedWork endangered[] = {
    {false, true }, // NewPreset
    {true,  true }, // CloseWindow
    {false, true }, // Connect
    {true,  false}, // LeaveDevice
    {false, true }, // OpenPreset
    {true,  true }, // UpgradeFirmware
    {false, true }, // LoadDevicePreset
    {false, true }, // ImportDeviceData
};
static_assert(std::size(endangered) == static_cast<int>(EditorAction::ImportDeviceData) + 1);

} // namespace

UnsavedWork endangeredBy(EditorAction action, const UnsavedWork &work)
{
    const UnsavedWork &risk = endangered[static_cast<int>(action)];
    return {risk.onDevice && work.onDevice, risk.inWindow && work.inWindow};
}
