#pragma once

#include <QVariant>

#include <functional>

class PipeModel;
class QModelIndex;
class QWidget;

// The widgets that edit parameters in their cells.

// Null for a cell that is clicked, or cannot be edited.
QWidget *createParamEditor(const PipeModel &model, const QModelIndex &index, QWidget *parent);
// Calls `changed` after each change of the value.
void connectParamEditor(QWidget &editor, const std::function<void()> &changed);
// What the user has entered; invalid when that is no value.
QVariant editedValue(QWidget &editor);
// Shows what the cell has become. False: the editor does not fit it any more.
bool updateParamEditor(QWidget &editor, const QModelIndex &index);
// While the user chooses a controller for the editor elsewhere.
bool isPickerOpen(const QObject &editor);
