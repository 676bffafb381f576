#pragma once

#include "views/properties/pipe_model.h"

#include <QWidget>

class PipePreview;
class QLabel;
class QSplitter;
class QToolBar;
class QTreeView;

// The properties of the selected pipe: its parameters in a table, its name and actions above and,
// for some kinds, a drawing of what it does below.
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

    // The column of names fits the pipe shown until the user gives it a width; 0 stands for none.
    int chosenNameWidth() const { return m_chosenNameWidth; }
    void setNameWidth(int width);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void layOut();
    void onPipeShown(bool isAnother);
    void showActions(const QStringList &labels);
    void onPipeChanged();
    void fitNames();
    void replacePreview();
    void removePreview();

    PipeModel m_model;
    QSplitter *m_splitter;
    QTreeView *m_view;
    QWidget *m_heading;
    QLabel *m_sign, *m_name;
    QToolBar *m_actions;
    QStringList m_actionLabels;
    QPointer<PipePreview> m_preview;
    QByteArray m_stateBefore; // the last reset of the rows
    int m_previewedKind = 0, m_chosenNameWidth = 0;
    bool m_isFitting = false, m_isPreviewResized = false;
};
