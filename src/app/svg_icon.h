#pragma once

#include <QIcon>

// One of the program's icons, drawn when it is shown. Black in it becomes the text colour of the
// desktop.
QIcon svgIcon(const char *name);
