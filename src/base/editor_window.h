#pragma once

// What the layers below the main window may know of it. The window and its views set these, on the
// GUI thread.

bool isPipeDragActive(); // a pipe is being dragged from the grid, or over it
void setPipeDragActive(bool active);

bool showTooltipsEnabled();
void setShowTooltips(bool show);
