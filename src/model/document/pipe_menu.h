#pragma once

#include <QString>

#include <vector>

// A line of the menu of a cell. The view shows it and hands the action's number back.
struct PipeMenuEntry {
    enum Kind { Action, CheckableOff, CheckableOn, Separator };

    QString text;
    int action = -1; // none for separators and sub-menus
    bool enabled = true;
    Kind kind = Action;
    std::vector<PipeMenuEntry> children = {}; // makes it a sub-menu
};
