/*
 * Builds menus of the main window and keeps the conditions under which entries are possible. Menus
 * and entries get their object names here and are looked up by them in the window, so a name must
 * exist before it is asked for or used as `before`. A condition takes effect when updateActions
 * runs, not when it is added.
 */
#include "views/commands.h"

#include "base/finish_editing.h"

#include <QMainWindow>
#include <QMenuBar>

QMenu &Commands::menu(const char *name) const { return *m_window.findChild<QMenu *>(name); }

QAction &Commands::action(const char *name) const { return *m_window.findChild<QAction *>(name); }

QMenu &Commands::addMenu(const char *name, const QString &text, const char *before)
{
    auto *const added = new QMenu(text, m_window.menuBar());
    added->setObjectName(name);
    m_window.menuBar()->insertMenu(before ? menu(before).menuAction() : nullptr, added);
    return *added;
}

void Commands::add(QMenu &menu, const std::vector<Command> &commands, const char *before)
{
    // Each one goes directly in front of the same entry, so the list keeps its order: A and B
    // before X give A, B, X.
    for (const Command &command : commands)
        add(menu, command, before);
}

QAction &Commands::add(QMenu &menu, const Command &command, const char *before)
{
    auto *const entry = new QAction(command.text, &menu);
    insert(menu, *entry, before);
    entry->setSeparator(!command.name);
    // A separator ends here, without a name, shortcuts or a connection.
    if (!command.name)
        return *entry;
    entry->setObjectName(command.name);
    entry->setShortcuts(QKeySequence::listFromString(command.shortcuts));
    // A value in an open editor has changed the pipe already, but is no undo step yet.
    QObject::connect(entry, &QAction::triggered, &m_window, [run = command.run] {
        finishEditing();
        run();
    });
    if (command.isPossible)
        enableWhen(*entry, command.isPossible);
    return *entry;
}

QAction &Commands::addSwitch(QMenu &menu, const char *name, const QString &text,
                             const std::function<void(bool)> &choose, const char *before)
{
    auto *const entry = new QAction(text, &menu);
    insert(menu, *entry, before);
    entry->setObjectName(name);
    entry->setCheckable(true);
    // Unlike the entries of add, a switch does not finish an open editor first.
    QObject::connect(entry, &QAction::triggered, &m_window, choose);
    return *entry;
}

void Commands::insert(QMenu &menu, QAction &entry, const char *before) const
{
    menu.insertAction(before ? &action(before) : nullptr, &entry);
}

void Commands::enableWhen(QAction &action, const std::function<bool()> &isPossible)
{
    // The pointer is kept, so the entry has to live as long as updateActions is called. Of two
    // conditions for one entry the later wins.
    m_conditions.emplace_back(&action, isPossible);
}

void Commands::updateActions()
{
    for (const auto &[action, isPossible] : m_conditions)
        action->setEnabled(isPossible());
}
