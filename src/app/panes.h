#pragma once

#include <QDockWidget>
#include <QMainWindow>

class QAbstractItemView;

// The docks around the grid: where they stand and how large they are, from one start to the next.
class Panes
{
public:
    explicit Panes(QMainWindow &window);

    void add(Qt::DockWidgetArea area, const char *name, const QString &title, QWidget *content);
    QDockWidget *pane(const char *name) const { return m_window.findChild<QDockWidget *>(name); }
    // A tab in the same place may need more room. The pane comes back with the width that it had.
    // Call it for one pane only.
    void keepWidth(const char *name);

    // Also the window's size. At the first start the right side gets the width that is asked for.
    void restoreLayout(int rightWidth);
    void saveLayout() const;
    void fitPalette(QAbstractItemView &palette); // after its entries have changed their size

private:
    void arrange(int rightWidth);

    QMainWindow &m_window;
    int m_keptWidth = 0; // what keepWidth() gives back; 0 while that pane is in front
};
