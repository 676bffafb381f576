#include "base/finish_editing.h"

#include <QObject>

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

#include "finish_editing.moc"
