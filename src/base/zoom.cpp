/*
 * Derives scale factors from a resolution in DPI and from the zoom. logicalDpi() chooses where the
 * resolution comes from, and the other scales build on it. Zoom and callback are shared by the
 * whole program; a change shows in the next call, and nobody is notified.
 */
#include "base/zoom.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWidget>

#include <algorithm>

namespace {

constexpr double standardDpi = 96;

int zoomPercent = 100;
std::function<double()> dpiCallback;

} // namespace

int setEditorZoom(int percent)
{
    const bool isLevel =
        std::find(std::begin(zoomLevels), std::end(zoomLevels), percent) != std::end(zoomLevels);
    zoomPercent = isLevel ? percent : 100;
    return zoomPercent;
}

double logicalDpi(const QWidget *widget)
{
    if (widget)
        return widget->logicalDpiX();
    if (dpiCallback)
        return dpiCallback();
    const QScreen *screen = QGuiApplication::primaryScreen();
    return screen ? screen->logicalDotsPerInch() : standardDpi;
}

double screenScale(const QWidget *widget) { return logicalDpi(widget) / standardDpi; }

double dialogScale(const QWidget *widget)
{
    // Rounds to the nearest quarter, but not below 1: 100 DPI gives qRound(4.17) / 4 = 1, 120 DPI
    // gives 1.25, and 72 DPI is raised from 0.75 to 1.
    return std::max(qRound(4 * screenScale(widget)) / 4.0, 1.0);
}

void setDpiCallback(std::function<double()> callback) { dpiCallback = std::move(callback); }

double zoomedScale(const QWidget *widget) { return screenScale(widget) * zoomPercent / 100; }
