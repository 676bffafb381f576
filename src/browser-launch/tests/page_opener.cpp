#include "browser-launch/launch_platform.h"

#include <QApplication>
#include <QRasterWindow>

#include <iostream>

// A window that opens the page of its first argument at a click or a key, or with "at-once" as
// soon as it is shown. It tells that it is shown, on Wayland that it is focused, then the launch's
// result, and ends.
class OpenerWindow : public QRasterWindow
{
    bool event(QEvent *event) override
    {
        const bool isFirstShown = event->type() == QEvent::Expose && !std::exchange(m_shown, true);
        if (isFirstShown)
            std::cout << "shown" << std::endl;
        if (event->type() == QEvent::FocusIn && qApp->platformName() == "wayland")
            std::cout << "focused" << std::endl;
        if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::KeyPress ||
            (isFirstShown && qApp->arguments().contains("at-once")))
            zxbrowser::openUrl(qApp->arguments()[1], zxbrowser::Context::forWindow(this), report);
        return QRasterWindow::event(event);
    }

    static void report(zxbrowser::Result result)
    {
        constexpr const char *names[] = {"accepted", "failed", "deferred", "cancelled"};
        std::cout << names[int(result)] << std::endl;
        qApp->quit();
    }

    bool m_shown = false;
};

int main(int argc, char *argv[])
{
    QApplication application(argc, argv);
    zxbrowser::installUrlHandler();
    zxbrowser::setLaunchOverrides(nullptr, 60000, 60000, {}); // a busy machine takes no other road
    OpenerWindow window;
    window.setGeometry(0, 0, 100, 100);
    window.show();
    return QApplication::exec();
}
