#include "base/editor_window.h"

namespace {

bool pipeDragActive = false;
bool tooltipsShown = true;

} // namespace

bool isPipeDragActive() { return pipeDragActive; }

void setPipeDragActive(bool active) { pipeDragActive = active; }

bool showTooltipsEnabled() { return tooltipsShown; }

void setShowTooltips(bool show) { tooltipsShown = show; }
