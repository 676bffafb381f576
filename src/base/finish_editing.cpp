#include "base/finish_editing.h"

#include <QAbstractItemView>
#include <QApplication>

void finishEditing()
{
    const QWidget *const editor = QApplication::focusWidget();
    for (QWidget *widget = editor ? editor->parentWidget() : nullptr; widget;
         widget = widget->parentWidget()) {
        if (qobject_cast<QAbstractItemView *>(widget))
            return widget->setFocus();
    }
}
