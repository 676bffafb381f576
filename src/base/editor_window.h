#pragma once

// Two states that all views of the editor share. GUI thread only.

bool isPipeDragActive(); // a pipe is being dragged from the grid, or over it
void setPipeDragActive(bool active);

bool showTooltipsEnabled();
void setShowTooltips(bool show);
