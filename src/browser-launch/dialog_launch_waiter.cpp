/*
 * Holds a launch back until its dialog has been painted, activated and exposed, and then passes it
 * to openUrl(). An event filter notes the painting and the activation, while a timer checks every
 * 10 ms whether to launch, go on waiting or give up. A stale context or a hidden or deleted dialog
 * cancels the launch; after five seconds of waiting it fails.
 */
#include "browser-launch/browser_launcher.h"

#include "account/account_log.h"

#include <QApplication>
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <QWindow>

namespace zxbrowser {
namespace {

constexpr int checkIntervalMs = 10;
constexpr int patienceMs = 5000;

// Holds a launch back until its dialog is shown. It deletes itself when it has ended.
class DialogLaunchWaiter : public QObject
{
public:
    DialogLaunchWaiter(const QUrl &url, QWidget *dialog, const Context &context, Callback done)
        : QObject(qApp), m_url(url), m_dialog(dialog), m_context(context), m_done(std::move(done)),
          m_activated(dialog && dialog->isActiveWindow())
    {
        // Without a dialog the first check cancels the launch, so the callback runs later in this
        // case too.
        if (dialog) {
            dialog->installEventFilter(this);
            connect(dialog, &QObject::destroyed, this, [this] { giveUp(Result::Cancelled); });
            // A dialog that is already on the screen might not be painted again by itself, and
            // m_painted would stay false.
            dialog->update();
        }
        m_clock.start();
        m_ticker.callOnTimeout(this, &DialogLaunchWaiter::check);
        m_ticker.start(checkIntervalMs);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        // The flags are never reset: a dialog that was active once counts as activated even if it
        // has lost the focus since. Returning false leaves the events to the dialog.
        m_painted |= event->type() == QEvent::Paint;
        m_activated |= event->type() == QEvent::WindowActivate;
        return false;
    }

    bool isShown() const
    {
        // The window handle is null until the dialog has a native window.
        const QWindow *const window = m_dialog->windowHandle();
        return m_painted && m_activated && window && window->isExposed();
    }

    void check()
    {
        if (m_context.isStale() || !m_dialog || !m_dialog->isVisible()) {
            giveUp(Result::Cancelled);
        } else if (isShown()) {
            // The callback moves on to the new launch, which reports from here on; this object
            // only waits for its deletion.
            openUrl(m_url, m_context, stopWaiting());
        } else if (m_clock.elapsed() >= patienceMs) {
            using namespace zxaccount;
            // No Request exists yet that could log this failure, so it is logged here.
            logEvent(LogArea::browser, LogOutcome::failed, LogReason::browser_unavailable,
                     {.durationMs = m_clock.elapsed()});
            giveUp(Result::Failed);
        }
    }

    // Gives the callback away; later calls get an empty one.
    Callback stopWaiting()
    {
        m_ticker.stop();
        deleteLater();
        return std::exchange(m_done, {});
    }

    void giveUp(Result result)
    {
        if (const Callback done = stopWaiting())
            done(result);
    }

    const QUrl m_url;
    const QPointer<QWidget> m_dialog;
    const Context m_context;
    Callback m_done;
    QElapsedTimer m_clock;
    QTimer m_ticker;
    bool m_painted = false;
    bool m_activated;
};

} // namespace

void openUrlWhenShown(const QUrl &url, QWidget *dialog, const Context &context, Callback done)
{
    new DialogLaunchWaiter(url, dialog, context, std::move(done));
}

} // namespace zxbrowser
