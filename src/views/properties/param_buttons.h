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
// Of a cell that takes up `cell` of the view; none in a cell with a check box.
std::vector<ParamButton> paramButtons(const QModelIndex &index, const QRect &cell,
                                      const QWidget &view);
// The one under the mouse
std::optional<ParamButton> paramButtonAt(const QPoint &position, const QModelIndex &index,
                                         const QAbstractItemView &view);
void paintClickCell(QPainter &painter, const QStyleOptionViewItem &cell, const QModelIndex &index);
