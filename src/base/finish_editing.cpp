#include "base/finish_editing.h"

#include <QAbstractItemDelegate>

namespace {

class OpenEditors final : public QObject
{
    Q_OBJECT

signals:
    void finishing();
};

OpenEditors &openEditors()
{
    static OpenEditors editors;
    return editors;
}

} // namespace

void finishEditing() { emit openEditors().finishing(); }

void onFinishEditing(QObject *editor, const std::function<void()> &finish)
{
    QObject::connect(&openEditors(), &OpenEditors::finishing, editor, finish);
}

void closeOnFinishEditing(QWidget *editor, QAbstractItemDelegate *delegate)
{
    onFinishEditing(editor, [=] {
        emit delegate->commitData(editor);
        emit delegate->closeEditor(editor);
    });
}

#include "finish_editing.moc"
