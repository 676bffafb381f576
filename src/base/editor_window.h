#pragma once

#include <functional>

class QObject;

// States that all parts of the window share. GUI thread only.

bool isPipeDragActive(); // a drag that began in this window, or is over the grid
void setPipeDragActive(bool active);
// A dialog, a menu, a held mouse button or a text has the user's input. A box that opened now would
// be in the way, or get keys that were meant for the text. In the middle of a drag it would get no
// input itself.
bool isUserOccupied();
// Calls `then` at once, or a moment after the user has finished.
void whenUserIsFree(QObject *context, const std::function<void()> &then);

bool showTooltipsEnabled();
void setShowTooltips(bool show);
