#pragma once

#include "model/document/document_context.h"

#include <QPointer>
#include <QTableView>

class IModelDataProvider;
class PipeDelegate;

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
    void addComment();                // at the current row; asks for its text
    void onDpiChanged();              // the zoom as well

signals:
    // Another cell became current, or another pipe stands there.
    void selectedPipeChanged(const QModelIndex &index);
    void removableChanged(bool canRemove); // of what is selected
    // On a comment that was cut, or a pipe that was refused, from the palette or dragged over the
    // last row. Empty when one has found its place since.
    void adviceChanged(const QString &advice);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    bool viewportEvent(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void updateEditorGeometries() override;
    QStyleOptionViewItem viewOptions() const override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &index,
                                                         const QEvent *event) const override;
    void setSelection(const QRect &rect, QItemSelectionModel::SelectionFlags command) override;

    // Drag and drop: pipeline_view_drag.cpp
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void startDrag(Qt::DropActions actions) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dragMoveEvent(QDragMoveEvent *event) override;
    void dragLeaveEvent(QDragLeaveEvent *event) override;
    void dropEvent(QDropEvent *event) override;
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    bool isPipeline(int row) const;
    QModelIndex nearestCell(const QPoint &position) const;
    void arrange(); // sizes, spans, and which columns are seen
    void onPresetChanged();
    void reportSelectedPipe();
    void selectCell(const QModelIndex &index);
    void selectCurrentItem();
    QString adviceOnRefusal(bool startsPipeline) const;
    void advise(const QString &advice);
    QModelIndexList removableItems() const;
    QString toolTipOf(const QModelIndex &cell) const;
    QPixmap pictureOf(const QModelIndex &cell) const;
    QRect dropBar(const QDropEvent &event, const QModelIndex &target) const;
    void showDropBar(const QRect &bar);
    void endDragOver();

    QPointer<PipelineModel> m_document;
    std::optional<DocumentContext> m_context;
    PipeDelegate *const m_delegate;
    IModelDataProvider *m_provider = nullptr;
    int m_shownColumns = 0;
    Cell m_currentCell;

    struct {
        QPersistentModelIndex cell;
        pipe_id_t id = 0;
        int kind = 0;
    } m_reported;

    QPoint m_grip;   // where the mouse was pressed, within its cell
    QRect m_dropBar; // shows where the drag over the grid would land
    bool m_isForeignDrag = false;
    bool m_hasAdvised = false;
    Qt::DropAction m_dragOutcome = Qt::IgnoreAction;
    std::size_t m_versionAtDrop = 0; // of the document
};
