#pragma once

#include "views/properties/pipe_model.h"

#include <QWidget>

class PipePreview;
class QSplitter;
class QToolBar;
class QTreeView;

// The properties of the selected pipe: its parameters in a table, its actions in a toolbar above
// and, for some kinds, a drawing of what it does below.
class PropertiesPane : public QWidget
{
    Q_OBJECT

public:
    explicit PropertiesPane(const IPipeNameProvider &names, QWidget *parent = nullptr);
    ~PropertiesPane() override;

    PipeModel &model() { return m_model; }
    QTreeView &view() { return *m_view; } // "propertiesView"

    // Which rows are open and which one is current, to be kept for each pipe.
    QByteArray state() const;
    void restoreState(const QByteArray &state);

private:
    void onPipeShown(bool isAnother);
    void replacePreview();
    void removePreview();

    PipeModel m_model;
    QSplitter *m_splitter;
    QTreeView *m_view;
    QToolBar *m_actions;
    QPointer<PipePreview> m_preview;
    QByteArray m_stateBefore; // the last reset of the rows
};
