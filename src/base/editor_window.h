#pragma once

class QWidget;

// What the layers below the main window may know of it. The window and its views set these, on the
// GUI thread.

QWidget *getEditorWnd(); // the parent of message boxes; null while there is no main window
void setEditorWnd(QWidget *window);

bool isPipeDragActive(); // a pipe is being dragged from the grid, or over it
void setPipeDragActive(bool active);

bool showTooltipsEnabled();
void setShowTooltips(bool show);
