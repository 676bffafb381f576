#pragma once

#include <QStyledItemDelegate>

class QAbstractItemView;

// Edits and paints the cells of the properties table, whose model is a PipeModel. While an editor
// is open, each change goes to the model as a preview; closing it makes one final edit, and Escape
// puts the first value back.
class ParamDelegate : public QStyledItemDelegate
{
    Q_OBJECT

public:
    explicit ParamDelegate(QAbstractItemView *view);
};
