#pragma once

#include "views/properties/property_roles.h"

#include <QAbstractItemView>

#include <optional>
#include <vector>

// Cells of the properties table that are clicked, not edited: they hold buttons or a check box.

struct ParamButton {
    QString text;
    QRect place;
    property::MappingOp operation = property::NoMappingOp; // what it starts, in the map column
    bool isEnabled = true;
    bool isRunning = false; // the user is being asked for the mapping
};

bool isClickCell(const QModelIndex &index);
// The buttons of a cell that takes up `cell` of the view. A cell with a check box has none.
std::vector<ParamButton> paramButtons(const QModelIndex &index, const QRect &cell,
                                      const QWidget &view);
// The button at a place in the viewport
std::optional<ParamButton> paramButtonAt(const QPoint &position, const QModelIndex &index,
                                         const QAbstractItemView &view);
void paintClickCell(QPainter &painter, const QStyleOptionViewItem &cell, const QModelIndex &index);
