#pragma once

#include <QAction>
#include <QMenu>

#include <functional>
#include <vector>

class QMainWindow;

// The menus of the window, and when each entry is possible. Every folder above this one adds its
// own entries.
class Commands
{
public:
    // A line of a menu; without a name a separator.
    struct Command {
        const char *name = nullptr;
        QString text = {};
        const char *shortcuts = ""; // separated by "; "
        std::function<void()> run = {};
        std::function<bool()> isPossible = {}; // none: always
    };

    explicit Commands(QMainWindow &window) : m_window(window) {}

    // Menus and entries are found by their object names.
    QMenu &menu(const char *name) const;
    QAction &action(const char *name) const;

    // `before` names the menu or the entry that the new ones precede; none: they come last.
    QMenu &addMenu(const char *name, const QString &text, const char *before = nullptr);
    void add(QMenu &menu, const std::vector<Command> &commands, const char *before = nullptr);
    QAction &add(QMenu &menu, const Command &command, const char *before = nullptr);
    // `choose` hears what the user chooses, not what the program checks.
    QAction &addSwitch(QMenu &menu, const char *name, const QString &text,
                       const std::function<void(bool)> &choose, const char *before = nullptr);

    void enableWhen(QAction &action, const std::function<bool()> &isPossible);
    void updateActions(); // asks each entry whether it is possible now

private:
    void insert(QMenu &menu, QAction &entry, const char *before) const;

    QMainWindow &m_window;
    std::vector<std::pair<QAction *, std::function<bool()>>> m_conditions;
};
