#include "views/properties/param_delegate.h"

#include "base/editor_window.h"
#include "base/finish_editing.h"
#include "views/properties/param_buttons.h"
#include "views/properties/param_editors.h"
#include "views/properties/parameter_choice.h"
#include "views/properties/pipe_model.h"

#include <QComboBox>
#include <QHelpEvent>
#include <QLineEdit>
#include <QToolTip>
#include <QTreeView>

using namespace property;

ParamDelegate::ParamDelegate(QTreeView *view) : QStyledItemDelegate(view), m_view(*view)
{
    view->installEventFilter(this);
    view->viewport()->installEventFilter(this);
    view->viewport()->setMouseTracking(true);
    connect(view, &QAbstractItemView::clicked, this, &ParamDelegate::edit);
    // Before the view closes the editor
    connect(this, &ParamDelegate::closeEditor, this, [this](QWidget *editor, EndEditHint hint) {
        if (hint == RevertModelCache)
            commitAs(RevertEditRole, editor);
    });
    // X11 can tell of a key that repeats as of one that is released and pressed again.
    m_keyRelease.setSingleShot(true);
    m_keyRelease.setInterval(30); // ms
    connect(&m_keyRelease, &QTimer::timeout, this, [this] { model().endHolding(); });
}

PipeModel &ParamDelegate::model() const { return *static_cast<PipeModel *>(m_view.model()); }

QWidget *ParamDelegate::createEditor(QWidget *parent, const QStyleOptionViewItem &,
                                     const QModelIndex &index) const
{
    QWidget *const editor = createParamEditor(model(), index, parent);
    if (!editor)
        return nullptr;
    m_edit = {};
    m_edit.original = index.data(Qt::EditRole);
    model().setOpenEditor(editor);

    auto *const self = const_cast<ParamDelegate *>(this); // signals come later, and are not const
    const auto finish = [=] {
        emit self->commitData(editor);
        emit self->closeEditor(editor);
    };
    onFinishEditing(editor, finish, [=](bool) { self->takeOver(editor); });
    guardTyping(editor);
    // At the end it is too late to ask: Return makes another text of a note.
    if (const QLineEdit *const line = lineEditOf(*editor))
        connect(line, &QLineEdit::textEdited, editor, [self, line] {
            self->m_edit.isTyped = line->hasAcceptableInput();
            self->m_edit.shownBeforeOthers.clear();
        });
    connectParamEditor(*editor, [=] { self->commitAs(PreviewEditRole, editor); });
    if (const auto *const choice = qobject_cast<QComboBox *>(editor)) {
        const bool hasPreviews = !(index.data(ParamFlagsRole).toUInt() & IParam::NoPreview);
        const auto finishWithChoice = [=] {
            connect(choice, qOverload<int>(&QComboBox::activated), self, finish);
        };
        if (hasPreviews) // Keys may try one option after the other. A click has chosen.
            connect(choice->view(), &QAbstractItemView::pressed, self, finishWithChoice);
        else // A key that comes before the list opens chooses nothing.
            QTimer::singleShot(0, editor, finishWithChoice);
    }
    return editor;
}

void ParamDelegate::setEditorData(QWidget *editor, const QModelIndex &index) const
{
    if (model().applyingIndex() == index) // the editor's own preview: a live value is read later
        return;
    if (isChangedByOthers(index))
        m_edit.isTakenOver = false; // Escape keeps what others have set.
    // Another parameter can make a number of a choice: then what the editor holds has no meaning.
    const bool isReadAsBefore = index.data(Qt::EditRole).userType() == m_edit.original.userType();
    if (isReadAsBefore && updateParamEditor(*editor, index))
        return;
    auto *const self = const_cast<ParamDelegate *>(this);
    editor->removeEventFilter(self);
    editor->hide(); // with the focus, so that no key for it reaches the table
    emit self->closeEditor(editor);
}

void ParamDelegate::takeOver(QWidget *editor)
{
    const QModelIndex index = m_view.currentIndex();
    if (m_view.indexWidget(index) != editor) // It is closed, and about to be deleted.
        return;
    if (m_edit.shownBeforeOthers.isNull()) {
        takeOverEntry(editor, index);
        m_edit.shownBeforeOthers = index.data().toString();
    }
    QTimer::singleShot(0, editor, [this, editor] { renewUntouched(editor); });
}

// Makes a step of what is entered so far. The next one begins here.
void ParamDelegate::takeOverEntry(QWidget *editor, const QModelIndex &index)
{
    // Half a value stays in the editor alone. A step would make a whole one of it there, too.
    const auto *const box = qobject_cast<QAbstractSpinBox *>(editor);
    const QLineEdit *const line = lineEditOf(*editor);
    if (box && (!box->hasAcceptableInput() || (!box->keyboardTracking() && line->isModified()))) {
        if (m_edit.before.isValid()) {
            model().setData(index, std::exchange(m_edit.before, {}), PipeRecordRole);
            model().setData(index, m_edit.original, RevertEditRole);
        }
        return;
    }
    const bool isSent =
        index.data(LiveOnlyRole).toBool() && (m_edit.before.isValid() || m_edit.isTyped);
    const std::size_t version = model().document()->getVersion();
    emit commitData(editor);
    m_edit.isTakenOver |= isSent || model().document()->getVersion() != version;
    m_edit.isTyped &= line && line->isModified();
}

bool ParamDelegate::isChangedByOthers(const QModelIndex &index) const
{
    return !m_edit.shownBeforeOthers.isNull() &&
           m_edit.shownBeforeOthers != index.data().toString();
}

// Somebody else may have changed the value, which a number in its editor would hide.
void ParamDelegate::renewUntouched(QWidget *editor)
{
    const QModelIndex index = m_view.currentIndex();
    const QLineEdit *const line = lineEditOf(*editor);
    if (!line || m_edit.isTyped || line->isModified() || isPickerOpen(*editor) ||
        m_view.indexWidget(index) != editor || !isChangedByOthers(index))
        return;
    emit closeEditor(editor);
    m_view.edit(index);
}

void ParamDelegate::commitAs(int role, QWidget *editor)
{
    m_commitRole = role;
    emit commitData(editor);
    m_commitRole = Qt::EditRole;
}

void ParamDelegate::setModelData(QWidget *editor, QAbstractItemModel *model,
                                 const QModelIndex &index) const
{
    m_edit.shownBeforeOthers.clear();
    const bool isPreview = m_commitRole == PreviewEditRole;
    const bool isRevert = m_commitRole == RevertEditRole;
    const bool isPreviewed = m_edit.before.isValid();
    if (!isPreview && !isPreviewed && !(isRevert ? m_edit.isTakenOver : m_edit.isTyped))
        return; // The editor was only open.
    if (!isPreviewed && !m_edit.isTakenOver)
        m_edit.original = index.data(Qt::EditRole);
    const QVariant value = isRevert ? m_edit.original : editedValue(*editor);
    if (!value.isValid())
        return;
    if (!isPreview)
        model->setData(index, std::exchange(m_edit.before, {}), PipeRecordRole);
    else if (!isPreviewed)
        m_edit.before = index.data(PipeRecordRole);
    model->setData(index, value, isRevert && m_edit.isTakenOver ? Qt::EditRole : m_commitRole);
}

void ParamDelegate::edit(const QModelIndex &index)
{
    constexpr Qt::ItemFlags editable = Qt::ItemIsEnabled | Qt::ItemIsEditable;
    if (!isClickCell(index) && (index.flags() & editable) == editable)
        m_view.edit(index);
}

bool ParamDelegate::eventFilter(QObject *object, QEvent *event)
{
    if (object == &m_view) {
        // A menu or a box that comes by itself gets the release of a pressed button. A view that is
        // being destroyed loses the focus, too, when it is no more than a widget.
        if (event->type() == QEvent::FocusOut && qobject_cast<QTreeView *>(object))
            model().endHolding();
        if (event->type() == QEvent::KeyRelease)
            releaseKey(*static_cast<QKeyEvent *>(event));
        return event->type() == QEvent::KeyPress && pressKey(*static_cast<QKeyEvent *>(event));
    }
    if (object->parent() == &m_view) { // its viewport
        // The view tells only of releases over the pressed cell.
        const auto isLeftButton = [event] {
            return static_cast<QMouseEvent *>(event)->button() == Qt::LeftButton;
        };
        if (event->type() == QEvent::MouseButtonRelease && isLeftButton())
            release(static_cast<QMouseEvent *>(event)->pos());
        return false;
    }
    // A menu that is used by keys gives the focus back to the editor.
    if (event->type() == QEvent::FocusOut &&
        (isPickerOpen(*object) ||
         static_cast<QFocusEvent *>(event)->reason() == Qt::MenuBarFocusReason))
        return false;
    return QStyledItemDelegate::eventFilter(object, event);
}

void ParamDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                          const QModelIndex &index) const
{
    if (isClickCell(index))
        paintClickCell(*painter, option, index);
    else
        QStyledItemDelegate::paint(painter, option, index);
}

QSize ParamDelegate::sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    QSize size = QStyledItemDelegate::sizeHint(option, index);
    size.setHeight(option.fontMetrics.height() * 4 / 3); // room for editors and buttons
    if (index.column() == MapColumn) {
        for (const ParamButton &button : paramButtons(index, {0, 0, QWIDGETSIZE_MAX, 1}, m_view))
            size.setWidth(button.place.right() + 1);
    }
    return size;
}

bool ParamDelegate::helpEvent(QHelpEvent *event, QAbstractItemView *view,
                              const QStyleOptionViewItem &option, const QModelIndex &index)
{
    const auto button = paramButtonAt(event->pos(), index, *view);
    if (event->type() != QEvent::ToolTip || !button || button->operation == NoMappingOp)
        return QStyledItemDelegate::helpEvent(event, view, option, index);
    if (showTooltipsEnabled())
        QToolTip::showText(event->globalPos(), model().mappingButtonToolTip(button->operation),
                           view);
    return true;
}

bool ParamDelegate::editorEvent(QEvent *event, QAbstractItemModel *, const QStyleOptionViewItem &,
                                const QModelIndex &index)
{
    if (!isClickCell(index) || !(index.flags() & Qt::ItemIsEnabled))
        return false;
    const bool isDoubleClick = event->type() == QEvent::MouseButtonDblClick;
    if (isDoubleClick || event->type() == QEvent::MouseButtonPress) {
        const auto &mouse = *static_cast<QMouseEvent *>(event);
        if (mouse.button() == Qt::LeftButton)
            press(index, mouse.pos());
        return isDoubleClick; // else it would open the row; after a press the view selects it
    }
    // Has the cell painted again: another of its buttons may be under the mouse.
    return event->type() == QEvent::MouseMove;
}

void ParamDelegate::press(const QModelIndex &index, const QPoint &position)
{
    if (const auto flag = editedAs<BoolValue>(index.data())) {
        model().setData(index, !flag->value);
    } else if (paramButtonAt(position, index, m_view)) {
        model().endHolding(); // A key can press a second button.
        model().setPressedIndex(index);
        if (index.column() == ValueColumn)
            model().setData(index, true);
    }
}

void ParamDelegate::release(const QPoint &position)
{
    const QModelIndex pressed = model().pressedIndex();
    if (!pressed.isValid())
        return;
    model().setPressedIndex({});
    if (pressed.column() == ValueColumn)
        model().setData(pressed, false);
    else if (const auto button = paramButtonAt(position, pressed, m_view))
        click(pressed, *button);
}

void ParamDelegate::click(const QModelIndex &index, const ParamButton &button)
{
    if (!button.isEnabled)
        return;
    if (button.operation == NoMappingOp)
        chooseParameter(model(), &m_view);
    else if (button.operation == RemoveMapping)
        model().unmapRow(index);
    else if (button.operation == LearnMapping && model().mappingIndex().isValid())
        model().stopMapping();
    else
        model().startMapping(index, button.operation);
}

bool ParamDelegate::pressKey(const QKeyEvent &key)
{
    if (!m_view.hasFocus())
        return false;
    switch (key.key()) {
    case Qt::Key_Left:
        return moveAcross(-1);
    case Qt::Key_Right:
        return moveAcross(1);
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Space:
        if (m_keyRelease.isActive())
            m_keyRelease.stop();
        else if (!key.isAutoRepeat())
            useCurrentCell();
        return true;
    default:
        return !key.isAutoRepeat() && clickButtonNamed(key.text());
    }
}

void ParamDelegate::releaseKey(const QKeyEvent &key)
{
    const bool pressesButtons =
        key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter || key.key() == Qt::Key_Space;
    if (pressesButtons && !key.isAutoRepeat() && model().pressedIndex().isValid())
        m_keyRelease.start();
}

// To the next cell of the row. Views that select whole rows do not go there by themselves.
bool ParamDelegate::moveAcross(int step)
{
    const QModelIndex present = m_view.currentIndex();
    if (step > 0 && present.column() == NameColumn && model().hasChildren(present) &&
        !m_view.isExpanded(present))
        return false; // opens the row first
    QModelIndex next = present.siblingAtColumn(present.column() + step);
    while (next.isValid() && !(next.flags() & Qt::ItemIsEnabled))
        next = next.siblingAtColumn(next.column() + step);
    if (next.isValid())
        m_view.setCurrentIndex(next);
    return next.isValid();
}

void ParamDelegate::useCurrentCell()
{
    QModelIndex index = m_view.currentIndex();
    if (index.column() == NameColumn)
        index = index.siblingAtColumn(ValueColumn);
    if (!isClickCell(index)) {
        m_view.setCurrentIndex(index); // where Tab goes on from
        edit(index);
    } else if (index.flags() & Qt::ItemIsEnabled) {
        const QRect cell = m_view.visualRect(index);
        const std::vector<ParamButton> buttons = paramButtons(index, cell, m_view);
        const QPoint place = (buttons.empty() ? cell : buttons.back().place).center();
        // As long as the key, so that a clock can be nudged.
        const bool isHeld = index.column() == ValueColumn && index.data(LiveOnlyRole).toBool();
        press(index, place);
        if (!isHeld)
            release(place);
    }
}

// In the map column, the letters on the buttons are keys.
bool ParamDelegate::clickButtonNamed(const QString &key)
{
    const QModelIndex index = m_view.currentIndex();
    if (index.column() != MapColumn || key.isEmpty())
        return false;
    for (const ParamButton &button : paramButtons(index, m_view.visualRect(index), m_view)) {
        if (button.operation != NoMappingOp && button.text.startsWith(key, Qt::CaseInsensitive)) {
            click(index, button);
            return true;
        }
    }
    return false;
}
