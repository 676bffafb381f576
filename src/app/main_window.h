#pragma once

#include <QMainWindow>

// The editor's window.
class MainWindow : public QMainWindow
{
    Q_OBJECT

public:
    MainWindow();
};
