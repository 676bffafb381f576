#pragma once

#include <QActionGroup>

#include <functional>

class QMenu;

// Entries of a menu that exclude each other, each standing for a number. It is a child of the menu.
class ChoiceMenu final : public QActionGroup
{
public:
    // `choose` gets the number of the entry that the user picks.
    ChoiceMenu(QMenu &menu, const std::function<void(int)> &choose);

    QAction &add(const QString &text, int value);
    void check(int value); // without choosing it
    void step(int places); // chooses a neighbour of the checked entry, if there is one

private:
    QMenu &m_menu;
};
