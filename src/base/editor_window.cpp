#include "base/editor_window.h"

#include <QApplication>

namespace {

bool pipeDragActive = false;
bool tooltipsShown = true;

// Under Wayland, Qt misses the release that ends a drag: the button would count as held until the
// next click.
bool isMouseHeld()
{
    return QGuiApplication::mouseButtons() &&
           !QGuiApplication::platformName().startsWith("wayland");
}

} // namespace

bool isPipeDragActive() { return pipeDragActive; }

void setPipeDragActive(bool active) { pipeDragActive = active; }

bool isUserOccupied()
{
    return QApplication::activeModalWidget() || QApplication::activePopupWidget() ||
           pipeDragActive || isMouseHeld();
}

bool showTooltipsEnabled() { return tooltipsShown; }

void setShowTooltips(bool show) { tooltipsShown = show; }
