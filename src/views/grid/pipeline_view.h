#pragma once

#include "model/document/pipeline_model.h"

#include <QPointer>
#include <QTableView>

class QDrag;

// The open preset as a grid of pictures: a row per pipeline or comment, a cell per pipe, and a last
// row where new ones are dropped. It shows and asks; the document decides.
class PipelineView : public QTableView
{
    Q_OBJECT

public:
    explicit PipelineView(QWidget *parent = nullptr);

    // `provider` serves the menu entries that insert presets; without one there is no menu.
    void setDocument(PipelineModel *document, IModelDataProvider *provider = nullptr);
    QModelIndex currentSourceIndex() const; // of the document; column 0 for a comment

    bool canRemoveSelection() const;
    void removeSelection(); // one undo step; column 0 takes its whole pipeline along

public slots:
    void addPipe(const pipe_t &pipe); // where the current cell suggests; says so when it cannot
    void onDpiChanged();              // the zoom as well

signals:
    // Another cell became current, or another pipe stands there.
    void selectedPipeChanged(const QModelIndex &index);
    void removableChanged(bool canRemove); // of what is selected
};
