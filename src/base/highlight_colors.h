#pragma once

#include <QColor>

class QStyleOptionViewItem;

// What a list's delegate paints an item with: selected ones in the accent colour, the one under the
// mouse in a lighter shade of it.
struct HighlightColors {
    QColor background, text, secondaryText;
};

HighlightColors highlightColors(const QStyleOptionViewItem &option);
