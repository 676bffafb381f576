#pragma once

#include <QColor>

class QStyleOptionViewItem;

// Marks what is chosen, on light desktops and dark ones.
inline constexpr QColor accentColor{133, 224, 189}, textOnAccent{22, 22, 22};

// What a list's delegate paints an item with: selected ones in the accent colour, the one under the
// mouse in a lighter shade of it.
struct HighlightColors {
    QColor background, text, secondaryText;
};

HighlightColors highlightColors(const QStyleOptionViewItem &option);
