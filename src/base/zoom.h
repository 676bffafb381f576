#pragma once

#include <functional>

class QWidget;

// How large things are drawn: the screen's resolution times the zoom that the user chose.

inline constexpr int zoomLevels[] = {50, 75, 100, 125, 150, 175, 200}; // percent

// A percentage that is no zoom level counts as 100. Returns the level that holds now.
int setEditorZoom(int percent);
// The dots per inch of the widget's screen. Without a widget: the answer of the callback below, or
// without a callback those of the primary screen.
double logicalDpi(const QWidget *widget = nullptr);
// The factor for lengths that do not grow with the zoom; 1 at 96 DPI.
double screenScale(const QWidget *widget);
// The factor for the sizes of dialogs, whose texts grow with the desktop's and not with the zoom.
// In quarters, because many a screen reports a few dots more than 96.
double dialogScale(const QWidget *widget);
void setDpiCallback(std::function<double()> callback); // the main window tells of its screen
// The factor for lengths given in pixels; 1 at 96 DPI and 100 %.
double zoomedScale(const QWidget *widget = nullptr);
