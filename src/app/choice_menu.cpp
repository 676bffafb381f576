/*
 * Calls back with the number of the entry that is triggered, and lets code mark an entry or move
 * on from it.
 */
#include "app/choice_menu.h"

#include <QMenu>

ChoiceMenu::ChoiceMenu(QMenu &menu, const std::function<void(int)> &choose)
    : QActionGroup(&menu), m_menu(menu)
{
    connect(this, &QActionGroup::triggered, this,
            [choose](const QAction *choice) { choose(choice->data().toInt()); });
}

QAction &ChoiceMenu::add(const QString &text, int value)
{
    QAction *const choice = m_menu.addAction(text);
    choice->setCheckable(true);
    choice->setData(value);
    return *addAction(choice);
}

void ChoiceMenu::check(int value)
{
    for (QAction *const action : actions())
        action->setChecked(action->data() == value);
}

void ChoiceMenu::step(int places)
{
    // Past either end value() gives null and nothing happens. With nothing checked the index is
    // -1, so a step of 1 triggers the first entry.
    if (QAction *const next = actions().value(actions().indexOf(checkedAction()) + places))
        next->trigger();
}
