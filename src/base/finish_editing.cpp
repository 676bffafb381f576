#include "base/finish_editing.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QTimer>

namespace {

constexpr int pauseInTyping = 1500; // ms

bool isLetter(const QEvent &keyPress)
{
    const QString text = static_cast<const QKeyEvent &>(keyPress).text();
    return !text.isEmpty() && text[0].isPrint();
}

bool isMenu(const QWidget *widget)
{
    return qobject_cast<const QMenuBar *>(widget) || qobject_cast<const QMenu *>(widget);
}

class OpenEditors final : public QObject
{
    Q_OBJECT

public:
    OpenEditors() { QCoreApplication::instance()->installEventFilter(this); }

    bool eventFilter(QObject *object, QEvent *event) override
    {
        const auto *widget = qobject_cast<QWidget *>(object);
        if (widget && qobject_cast<QPlainTextEdit *>(widget->parentWidget()))
            widget = widget->parentWidget(); // Clicks on it reach its viewport.
        const bool takesText = widget && widget->testAttribute(Qt::WA_InputMethodEnabled);
        if (isMenu(widget) && event->type() == QEvent::KeyPress)
            latestKey.invalidate(); // It chooses a command, whose answer is awaited.
        else if (takesText && event->type() == QEvent::KeyPress)
            noteKey(static_cast<QKeyEvent *>(event)->key());
        else if (widget && event->type() == QEvent::KeyPress && isLetter(*event))
            latestKey.start(); // of a name that is looked for in a list
        else if (takesText && event->type() == QEvent::InputMethod)
            noteKey();
        else if (takesText && event->type() == QEvent::MouseButtonPress)
            latestKey.start(); // Whoever clicks into a text is about to type.
        else if (widget && event->type() == QEvent::MouseButtonPress)
            latestKey.invalidate(); // The keys no longer have the user.
        return false;
    }

    void noteKey(int key = Qt::Key_unknown)
    {
        latestKey.start();
        isUsersChange = key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Tab ||
                        key == Qt::Key_Backtab;
    }

    QElapsedTimer latestKey;
    // The preset changes because the user has ended an entry or given a command.
    bool isUsersChange = false;

signals:
    void finishing();
    void takingOver(bool changesDescription);
};

OpenEditors &openEditors()
{
    static OpenEditors editors;
    return editors;
}

// Has the focus in place of an editor that somebody else has taken away. It takes the keys, except
// for shortcuts, and does nothing with them until the user looks up: until none comes for a moment.
class LostEditor final : public QWidget
{
public:
    explicit LostEditor(QWidget *parent) : QWidget(parent)
    {
        setAttribute(Qt::WA_InputMethodEnabled);
        resize(0, 0);
        show();
        setFocus();
        connect(&m_pause, &QTimer::timeout, this, &LostEditor::leave);
        m_pause.start(pauseInTyping);
        QTimer::singleShot(2 * pauseInTyping, this, &LostEditor::leave); // even if keys come
    }

protected:
    void keyPressEvent(QKeyEvent *) override { m_pause.start(); }
    void inputMethodEvent(QInputMethodEvent *) override { m_pause.start(); }
    bool focusNextPrevChild(bool) override { return false; }

private:
    void leave()
    {
        if (window()->focusWidget() == this)
            parentWidget()->setFocus();
        deleteLater();
    }

    QTimer m_pause;
};

// Whether the key takes back, or does again, a step of the preset and nothing typed in `line`
bool isForPreset(const QKeyEvent &key, const QLineEdit *line)
{
    const bool isUndo = key.matches(QKeySequence::Undo);
    return (isUndo || key.matches(QKeySequence::Redo)) && line && !line->isUndoAvailable() &&
           (isUndo || !line->isRedoAvailable());
}

class TypingGuard final : public QObject
{
public:
    explicit TypingGuard(QWidget *editor) : QObject(editor)
    {
        // An editor stays open while a menu has its focus, which may then go elsewhere.
        connect(qApp, &QApplication::focusChanged, editor, [editor](QWidget *from, QWidget *to) {
            QFocusEvent event(QEvent::FocusOut);
            if (isMenu(from) && to && !isMenu(to) && to != editor)
                QApplication::sendEvent(editor, &event);
        });
    }

    bool eventFilter(QObject *object, QEvent *event) override
    {
        auto *const editor = static_cast<QWidget *>(object);
        if (event->type() == QEvent::ShortcutOverride)
            return isForPreset(static_cast<const QKeyEvent &>(*event), lineEditOf(*editor));
        QWidget *const around = editor->parentWidget();
        // An editor that the user has closed, or hidden with all around it, has no focus to lose.
        if (event->type() != QEvent::Hide || editor->window()->focusWidget() != editor ||
            !around->isVisible())
            return false;
        if (openEditors().isUsersChange)
            around->setFocus();
        else
            new LostEditor(around);
        return false;
    }
};

} // namespace

void finishEditing()
{
    openEditors().isUsersChange = true;
    emit openEditors().finishing();
}

void takeOverTyping(bool changesDescription)
{
    openEditors().isUsersChange = false;
    emit openEditors().takingOver(changesDescription);
}

void onFinishEditing(QObject *editor, const std::function<void()> &finish,
                     const std::function<void(bool)> &takeOver)
{
    QObject::connect(&openEditors(), &OpenEditors::finishing, editor, finish);
    QObject::connect(
        &openEditors(), &OpenEditors::takingOver, editor,
        takeOver ? takeOver : [finish](bool) { finish(); });
}

void guardTyping(QWidget *editor)
{
    openEditors().noteKey(); // Whoever opens an editor is about to type.
    editor->installEventFilter(new TypingGuard(editor));
}

QLineEdit *lineEditOf(QWidget &editor)
{
    auto *const line = qobject_cast<QLineEdit *>(&editor);
    return line ? line : editor.findChild<QLineEdit *>();
}

bool isTyping()
{
    const QElapsedTimer &latestKey = openEditors().latestKey;
    return latestKey.isValid() && !latestKey.hasExpired(pauseInTyping);
}

#include "finish_editing.moc"
