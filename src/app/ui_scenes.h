#pragma once

#include <QString>

class MainWindow;

// Renders prepared states of the window to pictures, as a JSON file asks, and writes a report
// beside them. Returns the exit status of the program; what is wrong goes to standard error.
int renderScenes(MainWindow &window, const QString &configurationFile);
