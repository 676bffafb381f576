#pragma once

#include "engine/pipe.h"

#include <QListWidget>

// The palette: all kinds of pipes by groups, to be dragged into the grid.
class PipesList : public QListWidget
{
    Q_OBJECT

public:
    explicit PipesList(QWidget *parent = nullptr);

public slots:
    void onDpiChanged(); // the zoom as well

signals:
    void pipeChosen(const pipe_t &pipe); // by Enter or a double click: PipelineView::addPipe
};
