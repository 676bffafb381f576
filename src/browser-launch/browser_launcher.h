#pragma once

#include <QUrl>

#include <functional>
#include <memory>

class QWidget;
class QWindow;

// Opens web pages in the user's browser, in such a way that the desktop brings it to the front.
// For the GUI thread. Every call returns at once; its callback runs later, and at most once.
namespace zxbrowser {

enum class Result {
    Accepted,
    Failed,   // no browser could be started
    Deferred, // handed over, but the desktop hasn't said whether it opened the page
    Cancelled,
};

using Callback = std::function<void(Result)>;

enum class PlatformKind { Other, Wayland, X11 };

// What a windowing system must know of the window and of the user's last input in it.
struct NativeContext {
    virtual ~NativeContext() = default;
};

// The window that a launch belongs to. Make it while the user's click is the last input. Copies
// share their state: cancelling one ends every launch that holds another.
class Context
{
public:
    static Context forWindow(QWindow *window); // null: the window that has the focus

    void cancel() const;
    bool isEmpty() const { return !m_data; }
    bool isStale() const; // empty, cancelled, or its window is gone
    PlatformKind kind() const;
    std::shared_ptr<NativeContext> native() const; // null: only Qt can open the page

private:
    struct Data;
    std::shared_ptr<Data> m_data;
};

// An empty context stands for the window that has the focus.
void openUrl(const QUrl &url, const Context &context = {}, Callback done = {});
// Waits until the dialog is on the screen and active, so that it can't come up over the browser.
void openUrlWhenShown(const QUrl &url, QWidget *dialog, const Context &context, Callback done);

// From now on QDesktopServices::openUrl() brings its web pages here.
void installUrlHandler();

} // namespace zxbrowser
