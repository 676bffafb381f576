#include "app/main_window.h"

MainWindow::MainWindow()
{
    setWindowTitle(tr("Zentrix Editor"));
    resize(1100, 700);
}
