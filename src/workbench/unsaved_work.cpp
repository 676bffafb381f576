#include "workbench/unsaved_work.h"

#include <iterator>

namespace {

// The row is the EditorAction.
constexpr UnsavedWork endangered[] = {
    {false, true },
    {true,  true },
    {false, true },
    {true,  false},
    {false, true },
    {true,  true },
    {false, true },
};
static_assert(std::size(endangered) == static_cast<int>(EditorAction::LoadDevicePreset) + 1);

} // namespace

UnsavedWork endangeredBy(EditorAction action, const UnsavedWork &work)
{
    const UnsavedWork &risk = endangered[static_cast<int>(action)];
    return {risk.onDevice && work.onDevice, risk.inWindow && work.inWindow};
}
