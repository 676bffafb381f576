#pragma once

#include "engine/pipe.h"

#include <QListWidget>

#include <optional>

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

protected:
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    void keyPressEvent(QKeyEvent *event) override;
    void startDrag(Qt::DropActions actions) override;

private:
    void addHeading(const QString &text);
    static std::optional<pipe_t> pipeOf(const QListWidgetItem *item);
    void choose(const QListWidgetItem *item);

    double m_signPixelRatio = 0;
};
