#pragma once

#include "workbench/unsaved_work.h"

#include <functional>

class Commands;
class QUrl;
class QWidget;
class Workbench;

// The editor as the services see it. All of it outlives them.
struct ServiceHost {
    QWidget &window;
    Workbench &bench;
    Commands &commands; // has the menus "menu_Device" and "menu_Help" already
    std::function<bool(EditorAction)> confirmUnsavedChanges;
    // Opens the page in the browser, and closes the window without a question.
    std::function<void(const QUrl &)> closeForUpdate;
};
