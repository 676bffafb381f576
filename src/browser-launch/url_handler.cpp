#include "browser-launch/url_handler.h"

#include "browser-launch/browser_launcher.h"

#include <QCoreApplication>
#include <QDesktopServices>
#include <QScopedValueRollback>

#include <atomic>
#include <cstdio>
#include <optional>

namespace zxbrowser {
namespace {

constexpr const char *webSchemes[] = {"http", "https"};

// A call of openThroughQt() that is under way.
struct Dispatch {
    std::optional<bool> platformAnswer; // where the handler has passed the URL on
};

thread_local Dispatch *dispatch = nullptr;
std::atomic<QtMessageHandler> earlierMessageHandler = nullptr;

// Qt's complaints about a launch quote the URL, and the URL of a sign-in holds secrets.
void filterMessage(QtMsgType type, const QMessageLogContext &context, const QString &message)
{
    const QString text = dispatch ? "Browser dispatch: platform diagnostic omitted." : message;
    if (const QtMessageHandler earlier = earlierMessageHandler)
        earlier(type, context, text);
    else
        std::fprintf(stderr, "%s\n", qPrintable(qFormatLogMessage(type, context, text)));
}

} // namespace

class UrlHandler : public QObject
{
    Q_OBJECT

public:
    UrlHandler() : QObject(qApp)
    {
        for (const char *const scheme : webSchemes)
            QDesktopServices::setUrlHandler(scheme, this, "launch");
        connect(qApp, &QCoreApplication::aboutToQuit, this, &UrlHandler::unregister);
    }

    ~UrlHandler() override { unregister(); }

public slots:
    void launch(const QUrl &url)
    {
        if (dispatch) // from within a handler, Qt goes straight to the platform
            dispatch->platformAnswer = QDesktopServices::openUrl(url);
        else
            openUrl(url);
    }

private:
    static void unregister()
    {
        for (const char *const scheme : webSchemes)
            QDesktopServices::unsetUrlHandler(scheme);
    }
};

void installUrlHandler()
{
    static bool isInstalled = false;
    if (std::exchange(isInstalled, true))
        return;
    earlierMessageHandler = qInstallMessageHandler(filterMessage);
    new UrlHandler;
}

bool openThroughQt(const QUrl &url)
{
    Dispatch own;
    const QScopedValueRollback scope(dispatch, &own);
    // Where the handler takes the URL, Qt only answers that it has called the handler.
    const bool answer = QDesktopServices::openUrl(url);
    return own.platformAnswer.value_or(answer);
}

} // namespace zxbrowser

#include "url_handler.moc"
