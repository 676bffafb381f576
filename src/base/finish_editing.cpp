#include "base/finish_editing.h"

#include <QObject>

namespace {

class OpenEditors final : public QObject
{
    Q_OBJECT

signals:
    void finishing();
    void takingOver();
};

OpenEditors &openEditors()
{
    static OpenEditors editors;
    return editors;
}

} // namespace

void finishEditing() { emit openEditors().finishing(); }

void takeOverTyping() { emit openEditors().takingOver(); }

void onFinishEditing(QObject *editor, const std::function<void()> &finish)
{
    onFinishEditing(editor, finish, finish);
}

void onFinishEditing(QObject *editor, const std::function<void()> &finish,
                     const std::function<void()> &takeOver)
{
    QObject::connect(&openEditors(), &OpenEditors::finishing, editor, finish);
    QObject::connect(&openEditors(), &OpenEditors::takingOver, editor, takeOver);
}

#include "finish_editing.moc"
