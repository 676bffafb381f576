/*
 * Keeps a progress dialog as large as its message needs without letting it outgrow the main
 * window. A label of its own computes the wrapped size, and updateSize() applies it whenever the
 * message changes, the main window is resized or the dialog is shown. The derived dialog turns
 * Cancel and closing into a mere canceled() signal, so its owner decides when it disappears.
 */
#include "views/dialogs/progress_dialog.h"

#include <QCloseEvent>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QScreen>
#include <QWindow>

#include <algorithm>

namespace {

constexpr QSize smallest(360, 120);
constexpr int spareWidth = 64; // of the window beside a long message

// Climbs to the topmost ancestor, not just the nearest window. Null if the widget has no parent.
QWidget *mainWindowOf(const QWidget &widget)
{
    QWidget *ancestor = widget.parentWidget();
    while (ancestor && ancestor->parentWidget())
        ancestor = ancestor->parentWidget();
    return ancestor;
}

// Without a main window the primary screen sets the limit, and without a screen a fixed width
// does.
int availableWidth(const QWidget &widget)
{
    if (const QWidget *const window = mainWindowOf(widget))
        return window->width();
    const QScreen *const screen = QGuiApplication::primaryScreen();
    return screen ? screen->availableGeometry().width() : 640;
}

// As wide as its text, as long as that fits the window.
class ProgressMessageLabel : public QLabel
{
public:
    explicit ProgressMessageLabel(QWidget &dialog) : QLabel(&dialog), m_dialog(dialog)
    {
        // Plain text keeps markup from being interpreted, so the width measured in sizeHint() is
        // that of the text on display.
        setTextFormat(Qt::PlainText);
        setWordWrap(true);
    }

    QSize sizeHint() const override
    {
        const int textWidth = fontMetrics().size(Qt::TextExpandTabs, text()).width() + 2 * margin();
        // In a window 800 wide, a text of 1000 wraps at 736 while one of 300 keeps its 300. The
        // lower bound of 1 matters when the window is narrower than the spare width.
        const int width = std::max(1, std::min(textWidth, availableWidth(m_dialog) - spareWidth));
        // Leaves room for one line even when the text is empty.
        return {width, std::max(heightForWidth(width), fontMetrics().height())};
    }

private:
    const QWidget &m_dialog;
};

bool isEscape(const QEvent &event)
{
    return (event.type() == QEvent::KeyPress || event.type() == QEvent::ShortcutOverride) &&
           static_cast<const QKeyEvent &>(event).key() == Qt::Key_Escape;
}

} // namespace

SizedProgressDialog::SizedProgressDialog(QWidget *parent, Qt::WindowFlags flags)
    : QProgressDialog(parent, flags)
{
    installMessageLabel({});
}

SizedProgressDialog::SizedProgressDialog(const QString &message, const QString &cancelText,
                                         int minimum, int maximum, QWidget *parent,
                                         Qt::WindowFlags flags)
    : QProgressDialog({}, cancelText, minimum, maximum, parent, flags)
{
    installMessageLabel(message);
}

void SizedProgressDialog::installMessageLabel(const QString &message)
{
    // The main window's resize events are the only notice that the limit has moved.
    if (QWidget *const window = mainWindowOf(*this))
        window->installEventFilter(this);
    auto *const label = new ProgressMessageLabel(*this);
    label->setText(message);
    // The dialog takes ownership and deletes the label it had before.
    setLabel(label);
    updateSize();
}

void SizedProgressDialog::showAtOnce()
{
    constexpr int patience = 500; // ms
    show();
    QElapsedTimer waiting;
    // The window handle is there only after show(). The wait ends after the time limit even if the
    // window is never exposed, and user input stays queued meanwhile.
    for (waiting.start(); !windowHandle()->isExposed() && !waiting.hasExpired(patience);)
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents, patience);
}

void SizedProgressDialog::updateSize()
{
    const int available = availableWidth(*this);
    // The minimum is capped too, or it would exceed the maximum in a narrow window: at 300 wide,
    // both become 300.
    setMinimumSize(std::min(available, smallest.width()), smallest.height());
    setMaximumWidth(available);
    resize(sizeHint());
}

QSize SizedProgressDialog::sizeHint() const
{
    const QSize hint = QProgressDialog::sizeHint().expandedTo(smallest);
    return {std::min(hint.width(), availableWidth(*this)), hint.height()};
}

bool SizedProgressDialog::event(QEvent *event)
{
    // The base class goes first, so its own layout work is done before the size is set.
    const bool isHandled = QProgressDialog::event(event);
    if (event->type() == QEvent::LayoutRequest) // the message has changed
        updateSize();
    return isHandled;
}

bool SizedProgressDialog::eventFilter(QObject *object, QEvent *event)
{
    // The window already has its new width when this event arrives, so updateSize() can read it.
    if (event->type() == QEvent::Resize && object == mainWindowOf(*this))
        updateSize();
    return QProgressDialog::eventFilter(object, event);
}

void SizedProgressDialog::showEvent(QShowEvent *event)
{
    // A dialog without a parent has no window to watch, so this picks up a changed screen.
    updateSize();
    QProgressDialog::showEvent(event);
}

BProgressDialog::BProgressDialog(QWidget *parent, Qt::WindowFlags flags)
    : SizedProgressDialog(parent, flags)
{
    keepOpenWhenCanceled();
}

BProgressDialog::BProgressDialog(const QString &message, const QString &cancelText, int minimum,
                                 int maximum, QWidget *parent, Qt::WindowFlags flags)
    : SizedProgressDialog(message, cancelText, minimum, maximum, parent, flags)
{
    keepOpenWhenCanceled();
}

// Afterwards the Cancel button only emits canceled(). As cancel() does not run, wasCanceled()
// stays false, and the owner has to listen for the signal.
void BProgressDialog::keepOpenWhenCanceled()
{
    // The base class connects the two by name: only the same form finds the connection.
    disconnect(this, SIGNAL(canceled()), this, SLOT(cancel()));
}

bool BProgressDialog::event(QEvent *event)
{
    // An accepted override keeps the base class's shortcut from emitting canceled().
    if (isEscape(*event)) {
        // Escape arrives first as an override and then as a key press. Both end here, as the key
        // press would otherwise reject the dialog.
        event->accept();
        return true;
    }
    return SizedProgressDialog::event(event);
}

void BProgressDialog::showEvent(QShowEvent *event)
{
    SizedProgressDialog::showEvent(event);
    // Slots connected directly run inside show(), which returns only after they do.
    emit shown();
}

void BProgressDialog::closeEvent(QCloseEvent *event)
{
    // Ignoring the event keeps the dialog open, so closing it has the same effect as Cancel.
    event->ignore();
    emit canceled();
}
