/*
 * Keeps the grid in step with its document and passes the user's wishes on to it. When rows or the
 * layout change, onPresetChanged sizes the cells again, makes sure that a cell is current and
 * selected, and lets reportSelectedPipe tell listeners if the pipe there is another one. Adding,
 * removing and menu choices go to the document, whose signals then bring the view up to date.
 * m_currentCell remembers the last valid place, so that the cursor can return there after its cell
 * has gone. Comment rows are one span across the shown columns, which is why many methods reduce
 * them to column 0.
 */
#include "views/grid/pipeline_view.h"

#include "base/editor_window.h"
#include "base/zoom.h"
#include "model/document/pipe_drag.h"
#include "model/pipes/pipe_summary.h"
#include "views/grid/pipe_delegate.h"
#include "views/grid/pipe_menu.h"

#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QHeaderView>
#include <QHelpEvent>
#include <QMenu>
#include <QPixmapCache>
#include <QToolTip>

#include <map>
#include <set>

namespace {

void fillMenu(QMenu &menu, const std::vector<PipeMenuEntry> &entries)
{
    for (const PipeMenuEntry &entry : entries) {
        if (entry.kind == PipeMenuEntry::Separator) {
            menu.addSeparator();
        } else if (!entry.children.empty()) {
            // An entry with children becomes a submenu filled by this same function, to any depth.
            // Its own action number is not used.
            QMenu *const children = menu.addMenu(entry.text);
            children->setEnabled(entry.enabled);
            fillMenu(*children, entry.children);
        } else {
            QAction *const action = menu.addAction(entry.text);
            // contextMenuEvent reads this number back from the chosen action to trigger the entry.
            action->setData(entry.action);
            action->setEnabled(entry.enabled);
            // Separators and submenus are dealt with above, so any kind but Action is a checkable
            // one here. This has to precede setChecked, which does nothing on an action that is
            // not checkable.
            action->setCheckable(entry.kind != PipeMenuEntry::Action);
            action->setChecked(entry.kind == PipeMenuEntry::CheckableOn);
        }
    }
}

void copyComment(const QModelIndex &cell)
{
    const QString comment = cell.data(Qt::EditRole).toString();
    // Without text the clipboard keeps what it holds.
    if (!comment.isEmpty())
        QApplication::clipboard()->setText(comment);
}

} // namespace

PipelineView::PipelineView(QWidget *parent) : QTableView(parent), m_delegate(new PipeDelegate(this))
{
    for (QHeaderView *const header : {horizontalHeader(), verticalHeader()}) {
        header->hide();
        header->setMinimumSectionSize(1);
    }
    setShowGrid(false);
    setHorizontalScrollMode(ScrollPerPixel);
    setVerticalScrollMode(ScrollPerPixel);
    // Tab leaves the grid instead of walking through its cells; focusInEvent handles the arrival.
    setTabKeyNavigation(false);
    setEditTriggers(DoubleClicked | EditKeyPressed);
    setDragDropMode(DragDrop);
    // paintEvent draws m_dropBar in its place.
    setDropIndicatorShown(false);
    setItemDelegate(m_delegate);
    connect(m_delegate, &PipeDelegate::commentCut, this, &PipelineView::advise);

    constexpr int roomForAFullPreset = 64 * 1024; // KiB
    // The cache belongs to the whole application, so this limit of 65536 KiB, or 64 MiB, is not
    // for this view alone.
    QPixmapCache::setCacheLimit(roomForAFullPreset);
}

void PipelineView::setDocument(PipelineModel *document, IModelDataProvider *provider)
{
    // The former document would otherwise go on calling this view, and setting the same one again
    // would connect every signal twice.
    if (m_document)
        m_document->disconnect(this);
    m_document = document;
    m_provider = provider;
    // The context is rebuilt inside m_context and the delegate gets a pointer to it, so the two
    // have to be renewed together.
    m_delegate->setContext(document ? &m_context.emplace(*document) : nullptr);
    m_currentCell = {0, 0};
    // setModel makes a new selection model but does not delete the one before. It has to be
    // fetched ahead of that call, and it is deleted when this function ends.
    const std::unique_ptr<QItemSelectionModel> formerSelection(selectionModel());
    setModel(document);
    // Qt gives each header a selection model for itself, too, which nobody deletes.
    for (QHeaderView *const header : {horizontalHeader(), verticalHeader()})
        qDeleteAll(header->findChildren<QItemSelectionModel *>());
    // Each setModel brings another selection model, so these connections are made anew, and only
    // after it.
    connect(selectionModel(), &QItemSelectionModel::currentChanged, this,
            &PipelineView::reportSelectedPipe);
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this] { emit removableChanged(canRemoveSelection()); });
    if (document) {
        connect(document, &PipelineModel::pipeSelectionChanged, this, &PipelineView::selectCell);
        connect(document, &PipelineModel::dataChanged, this, &PipelineView::reportSelectedPipe);
        connect(document, &PipelineModel::pipeChanged, this,
                qOverload<const QModelIndex &>(&PipelineView::update)); // its mappings, too
        connect(document, &PipelineModel::rowsInserted, this, &PipelineView::onPresetChanged);
        connect(document, &PipelineModel::rowsRemoved, this, &PipelineView::onPresetChanged);
        connect(document, &PipelineModel::rowsMoved, this, &PipelineView::onPresetChanged);
        connect(document, &PipelineModel::layoutChanged, this, &PipelineView::onPresetChanged);
    }
    // The signals tell of later changes only. Without a document this call still reports that no
    // pipe is selected any more.
    onPresetChanged();
}

bool PipelineView::isPipeline(int row) const
{
    // Without a document no row is a pipeline, so a caller that gets true may use m_document.
    return m_document && m_document->table().getRowType(row) == MidiPipelineTableModel::PipelineRow;
}

QModelIndex PipelineView::currentSourceIndex() const
{
    const QModelIndex current = currentIndex();
    // An invalid index stays invalid here, so callers still have to test for it.
    return isPipeline(current.row()) ? current : current.siblingAtColumn(0);
}

void PipelineView::arrange()
{
    if (!m_document)
        return;
    const MidiPipelineTableModel &table = m_document->table();
    const int commentHeight = qRound(24 * zoomedScale());
    const QSize cellSize = PipeDelegate::cellSize();
    int longest = 0;
    for (const MidiPipelineTableModel::Row &row : table.rows())
        longest = std::max(longest, row.columnCount);
    // Room for the longest pipeline and a free cell after it, or as many columns as fit if that is
    // more. With 5 pipes and a viewport nine cells wide this gives 9, which the next line cuts to
    // 8 if the model has only 8 columns.
    m_shownColumns = std::max({longest + 1, viewport()->width() / cellSize.width(), 2});
    m_shownColumns = std::min(m_shownColumns, m_document->columnCount());

    for (int column = 0; column < horizontalHeader()->count(); ++column) {
        setColumnHidden(column, column >= m_shownColumns);
        setColumnWidth(column, cellSize.width());
    }
    const bool takesNewPipes = m_document->isEditKindAllowed(PipelineModel::AddEdit);
    // Old spans have to go first: a row may have turned from a comment into a pipeline, and the
    // number of shown columns may differ.
    clearSpans();
    for (int row = 0; row < verticalHeader()->count(); ++row) {
        const bool isComment = table.getRowType(row) == MidiPipelineTableModel::CommentRow;
        setRowHeight(row, isComment ? commentHeight : cellSize.height());
        // The row behind the last one takes new pipes, so it is hidden while the document allows
        // none to be added.
        setRowHidden(row, row == table.getRowCount() && !takesNewPipes);
        if (!isPipeline(row) && !isRowHidden(row)) // Qt paints a span also in a hidden row
            setSpan(row, 0, 1, m_shownColumns);
    }
}

void PipelineView::onPresetChanged()
{
    arrange();
    // The place of a pipe that is gone stays current, for the next one, unless others are selected.
    if (!currentIndex().isValid() && m_document) {
        const QModelIndexList selected = selectionModel()->selectedIndexes();
        const QModelIndex place = m_document->index(m_currentCell);
        // NoUpdate moves the current cell and leaves the selection as it is.
        selectionModel()->setCurrentIndex(selected.isEmpty() ? place : selected.last(),
                                          QItemSelectionModel::NoUpdate);
    }
    selectCurrentItem();
    // Needed even if the current cell has not moved, since another pipe may stand there now.
    reportSelectedPipe();
}

// What has the frame and shows its properties is what Delete removes.
void PipelineView::selectCurrentItem()
{
    const QModelIndex current = currentSourceIndex();
    // Acts only when nothing removable is selected yet, so a selection of several cells survives a
    // change of the preset.
    if (current.data(PipelineModel::RemovableRole).toBool() && !canRemoveSelection())
        selectionModel()->select(current, QItemSelectionModel::ClearAndSelect);
}

void PipelineView::focusInEvent(QFocusEvent *event)
{
    QTableView::focusInEvent(event);
    // Only for keyboard arrival; a mouse press settles the selection by itself.
    if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
        selectCurrentItem();
}

void PipelineView::reportSelectedPipe()
{
    const QModelIndex cell = currentSourceIndex();
    // An invalid cell does not overwrite the remembered place, which onPresetChanged needs just
    // then.
    if (cell.isValid())
        m_currentCell = {cell.row(), cell.column()};
    const pipe_id_t id = m_document ? m_document->getPipeIdAt(cell) : 0;
    const int kind = m_document ? m_document->getPipeById(id).kind() : 0;
    // All three count: another pipe can move into the same cell, and a pipe can change its kind.
    // The reported cell is a persistent index and follows its row, so a row inserted above is no
    // reason to report.
    if (cell == m_reported.cell && id == m_reported.id && kind == m_reported.kind)
        return;
    // Stored before the signal goes out, so that a slot which leads back here finds nothing new.
    m_reported = {cell, id, kind};
    emit selectedPipeChanged(cell);
}

// Follows the document to the pipe it names. indexWidget gives the editor that is open on the
// current cell, and while there is one the request is dropped, not put off.
void PipelineView::selectCell(const QModelIndex &index)
{
    // An AI client may edit pipes while the user types a comment, whose editor would close.
    if (!index.isValid() || indexWidget(currentIndex()))
        return;
    selectionModel()->setCurrentIndex(index, QItemSelectionModel::ClearAndSelect);
    scrollTo(index);
}

void PipelineView::onDpiChanged()
{
    arrange();
    viewport()->update();
}

void PipelineView::resizeEvent(QResizeEvent *event)
{
    QTableView::resizeEvent(event);
    // How many columns are shown depends on the width of the viewport.
    arrange();
}

// Qt opens no other editor after one that has gone with its comment.
void PipelineView::updateEditorGeometries()
{
    QTableView::updateEditorGeometries();
    // Left in EditingState, the view would also ignore Return, as keyPressEvent opens an editor
    // only outside that state.
    if (state() == EditingState && !indexWidget(currentIndex()))
        setState(NoState);
}

// The delegate frames what is selected; styles would fill the cell as well.
QStyleOptionViewItem PipelineView::viewOptions() const
{
    QStyleOptionViewItem option = QTableView::viewOptions();
    option.palette.setColor(QPalette::Highlight, Qt::transparent);
    return option;
}

// Selects the plain rectangle between two cells, of which a comment takes the column of the other.
// The base class would widen it to whole rows wherever a comment lies inside.
void PipelineView::setSelection(const QRect &rect, QItemSelectionModel::SelectionFlags command)
{
    if (!m_document)
        return;
    // The rectangle may run upward or to the left, and its corners may lie beside all cells.
    // nearestCell finds a cell for each corner, and the minmax calls below put them in order.
    const QModelIndex first = nearestCell(rect.topLeft()), last = nearestCell(rect.bottomRight());
    // From a comment in row 0 to column 4 of row 3, both columns become 4: the comment and one
    // cell in each pipeline are selected. Between two comments, both are 0.
    const int firstColumn = isPipeline(first.row()) ? first.column() : last.column();
    const int lastColumn = isPipeline(last.row()) ? last.column() : first.column();
    const auto [left, right] = std::minmax({firstColumn, lastColumn});
    // The braces make std::minmax return copies. With two plain arguments it would return
    // references to the temporaries from row().
    const auto [top, bottom] = std::minmax({first.row(), last.row()});
    QItemSelection selection;
    for (int row = top; row <= bottom; ++row) {
        const QModelIndex comment = m_document->index(row, 0);
        if (isPipeline(row))
            selection.select(m_document->index(row, left), m_document->index(row, right));
        else
            selection.select(comment, comment);
    }
    // One call for all rows, because a command that clears would drop the earlier rows if each
    // were selected separately.
    selectionModel()->select(selection, command);
}

// Ctrl and a press on a selected cell may begin a copying drag, which needs the cell selected. So
// the cell leaves the selection only when the button is released.
QItemSelectionModel::SelectionFlags PipelineView::selectionCommand(const QModelIndex &index,
                                                                   const QEvent *event) const
{
    const auto *const mouse = dynamic_cast<const QMouseEvent *>(event);
    // A click beside all cells leaves the current one selected.
    if (mouse && !index.isValid() && event->type() == QEvent::MouseButtonRelease)
        return QItemSelectionModel::NoUpdate;
    // Control has to be the only modifier. With Shift as well, or for keyboard events and a null
    // event, the base class decides.
    if (!mouse || mouse->button() != Qt::LeftButton || mouse->modifiers() != Qt::ControlModifier ||
        !selectionModel()->isSelected(index))
        return QTableView::selectionCommand(index, event);
    return event->type() == QEvent::MouseButtonRelease ? QItemSelectionModel::Deselect
                                                       : QItemSelectionModel::NoUpdate;
}

QModelIndex PipelineView::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    const QModelIndex next = QTableView::moveCursor(action, modifiers);
    if (!isPipeline(next.row()))
        return next;
    // The column count is also the first free cell: with pipes in columns 0 to 2, the cursor goes
    // no further than column 3.
    const int firstFree = m_document->table().getColumnCount(next.row());
    return next.siblingAtColumn(std::min(next.column(), firstFree));
}

void PipelineView::keyPressEvent(QKeyEvent *event)
{
    // While an editor is open, or on a cell that cannot be edited, Return goes to the base class.
    const bool canEdit =
        currentIndex().flags().testFlag(Qt::ItemIsEditable) && state() != EditingState;
    if (event->matches(QKeySequence::Copy))
        copyComment(currentIndex());
    else if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
        removeSelection();
    else if (canEdit && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter))
        edit(currentIndex());
    else
        QTableView::keyPressEvent(event);
}

// What removing in order takes away: later items first, so that none shifts a cell still to come.
QModelIndexList PipelineView::removableItems() const
{
    if (!m_document)
        return {};
    // Both orders are descending. Cells (1,2), (1,4), (3,0) and (3,5) come out as (3,0), (1,4),
    // (1,2).
    std::map<int, std::set<int, std::greater<>>, std::greater<>> columnsOfRow;
    const QModelIndexList selected = selectionModel()->selectedIndexes();
    for (const QModelIndex &index : selected) {
        if (index.data(PipelineModel::RemovableRole).toBool())
            columnsOfRow[index.row()].insert(index.column());
    }
    QModelIndexList items;
    for (const auto &[row, columns] : columnsOfRow) {
        // Column 0 stands for the whole row, so its other cells are left out; they would be gone
        // by their turn.
        if (columns.contains(0)) {
            items << m_document->index(row, 0);
            continue;
        }
        for (const int column : columns)
            items << m_document->index(row, column);
    }
    return items;
}

bool PipelineView::canRemoveSelection() const { return !removableItems().isEmpty(); }

void PipelineView::removeSelection()
{
    if (m_document)
        m_document->removeItems(removableItems());
}

void PipelineView::addComment()
{
    if (!m_document)
        return;
    // With no current cell the comment goes to the row behind the last.
    const int row =
        currentIndex().isValid() ? currentIndex().row() : m_document->table().getRowCount();
    requestAddComment(*m_document, row, this);
}

void PipelineView::addPipe(const pipe_t &pipe)
{
    if (!m_document)
        return;
    QMimeData data;
    // Packed like a drag that has no source, so that the document applies the same test as to a
    // pipe dragged in with the mouse.
    drag::write(data, PipeDrag{{}, {{pipe, {}, {}}}});
    const MidiPipelineTableModel &table = m_document->table();
    const QModelIndex current = currentSourceIndex();
    const int row = current.row();
    std::vector<Cell> places;
    // An Input skips these places and goes straight to a new row.
    if (isPipeline(row) && pipe.kind() != kind::input) {
        const bool isFree = m_document->getPipeIdAt(current) == 0;
        // Places in order of preference: the current cell or the one after it, the column of the
        // Output, the end of the pipeline, a new row. With an Input, one pipe and an Output, and
        // the middle one current, columns 2, 2 and 3 are tried; asking twice does no harm.
        places.push_back({row, isFree ? current.column() : current.column() + 1});
        if (const std::optional<int> output = table.findPipeOfType(row, kind::output))
            places.push_back({row, *output});
        places.push_back({row, table.getColumnCount(row)});
    }
    places.push_back({table.getRowCount(), 0});

    for (const Cell place : places) {
        const QModelIndex target = m_document->index(place);
        // Row and column of -1 mean a drop on the target itself. The first place that accepts is
        // taken.
        if (m_document->canDropMimeData(&data, Qt::CopyAction, -1, -1, target)) {
            m_document->dropMimeData(&data, Qt::CopyAction, -1, -1, target);
            return advise({});
        }
    }
    advise(adviceOnRefusal(!table.hasPipelineRow()));
}

void PipelineView::advise(const QString &advice)
{
    // Clearing is passed on only if advice was given before, so dragMoveEvent can call this at
    // every move.
    if (advice.isEmpty() && !m_hasAdvised)
        return;
    m_hasAdvised = !advice.isEmpty();
    emit adviceChanged(advice);
}

QString PipelineView::adviceOnRefusal(bool startsPipeline) const
{
    // Advice to begin with an Input helps only if the pipe would start a pipeline and a slot is
    // free for that Input.
    if (!startsPipeline || m_document->freePipeSlots() <= 0)
        return tr("Select a pipeline with room for this pipe.");
    return tr("A pipeline starts with an Input. This pipe goes after it.");
}

void PipelineView::contextMenuEvent(QContextMenuEvent *event)
{
    if (!m_document || !m_provider)
        return;
    const bool isMouse = event->reason() == QContextMenuEvent::Mouse;
    // The menu runs its own event loop, in which the document may change; a persistent index moves
    // along with its cell.
    const QPersistentModelIndex cell = isMouse ? nearestCell(event->pos()) : currentSourceIndex();
    // A menu on the cell that is already current leaves a larger selection alone.
    if (cell != currentIndex())
        selectionModel()->setCurrentIndex(cell, QItemSelectionModel::ClearAndSelect);

    const PipeMenu entries(*m_document, *m_provider, this);
    QMenu menu(this);
    fillMenu(menu, entries.getPipeMenuEntries({cell.row(), cell.column()}));
    const QPoint place = isMouse ? event->pos() : visualRect(cell).center();
    const QAction *const chosen = menu.exec(viewport()->mapToGlobal(place));
    // The document may have gone while the menu was open, so it is tested again.
    if (chosen && m_document)
        entries.triggerPipeMenuEntry({cell.row(), cell.column()}, chosen->data().toInt());
}

// The whole label, which the picture may cut.
QString PipelineView::toolTipOf(const QModelIndex &cell) const
{
    const pipe_t pipe = m_document->getPipeById(m_document->getPipeIdAt(cell));
    // Kind 0 means that no pipe stands here, which leaves the comment of the row.
    if (pipe.kind() == 0)
        return m_document->table().getComment(cell.row());
    const QString label = pipeLabel(pipe, *m_context);
    return pipe.isBroken()
               ? label + '\n' + tr("This pipe is broken: its routing would close a loop.")
               : label;
}

bool PipelineView::viewportEvent(QEvent *event)
{
    if (event->type() != QEvent::ToolTip || !m_document)
        return QTableView::viewportEvent(event);
    const auto *const help = static_cast<QHelpEvent *>(event);
    // In the text below, escaping comes before the line breaks turn into tags, or the tags would
    // be escaped too.
    const QModelIndex cell = indexAt(help->pos());
    // Names may hold anything, even what would pass for markup.
    const QString text = toolTipOf(cell).toHtmlEscaped().replace('\n', "<br>");
    const bool isShown = showTooltipsEnabled() && !text.isEmpty();
    // An empty text hides a tip that is still open. The rectangle closes the tip once the mouse
    // leaves the cell.
    QToolTip::showText(help->globalPos(), isShown ? "<p>" + text + "</p>" : QString(), viewport(),
                       visualRect(cell));
    return true;
}
