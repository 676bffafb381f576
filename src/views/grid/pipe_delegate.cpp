#include "views/grid/pipe_delegate.h"

#include "base/document_font.h"
#include "base/finish_editing.h"
#include "base/zoom.h"
#include "core/utf8.h"
#include "model/document/pipeline_model.h"
#include "views/grid/comment_edit.h"
#include "views/grid/pipe_icon.h"

#include <QAbstractItemView>
#include <QPainter>
#include <QtMath>

#include <algorithm>

namespace {

// Lengths are in pixels at 100 %. Most of the space between cards is left of them and above, which
// keeps the first ones off the edge of the view. The rest holds the frame.
constexpr double cornerRadius = 7, frameWidth = 2, space = 6;

// `outset` from the card's edge to the middle of the line.
void paintFrame(QPainter &painter, const QRectF &card, double outset, const QPen &pen)
{
    const double distance = outset * zoomedScale();
    const double radius = cornerRadius * zoomedScale() + distance;
    painter.setPen(pen);
    painter.setBrush(Qt::NoBrush);
    painter.drawRoundedRect(card.adjusted(-distance, -distance, distance, distance), radius,
                            radius);
}

void paintSelection(QPainter &painter, const QStyleOptionViewItem &option, const QRectF &card,
                    bool isCurrent)
{
    const bool isSelected = option.state & QStyle::State_Selected;
    if (isSelected || isCurrent)
        paintFrame(painter, card, frameWidth / 2,
                   QPen(option.palette.color(QPalette::Text), frameWidth * zoomedScale(),
                        isSelected ? Qt::SolidLine : Qt::DashLine));
}

// Shows even without the focus, where the palette adds the next pipe.
bool isCurrent(const QStyleOptionViewItem &option, const QModelIndex &index)
{
    const auto *const view = qobject_cast<const QAbstractItemView *>(option.widget);
    return view && view->currentIndex() == index;
}

QRect cardIn(const QRect &cell)
{
    return {cell.topLeft() + (QPointF(space, space) * zoomedScale()).toPoint(), pipePictureSize()};
}

void paintPipe(QPainter &painter, const QStyleOptionViewItem &option, const QModelIndex &index,
               const IPipeContext &context)
{
    const double scale = zoomedScale();
    const QRect card = cardIn(option.rect);
    paintSelection(painter, option, card, isCurrent(option, index));

    const pipe_t pipe = index.data(PipelineModel::PipeRecordRole).value<pipe_t>();
    const QIcon icon = pipe.kind() == 0 ? QIcon() : pipeIcon(pipe, context);
    if (icon.isNull())
        return;
    const uint state = index.data(PipelineModel::PipeStateRole).toUInt();
    painter.setOpacity(state & PipelineModel::Bypassed ? 0.5 : 1);
    icon.paint(&painter, card);
    painter.setOpacity(1);
    if (state & PipelineModel::Broken)
        paintFrame(painter, card, -frameWidth / 2, QPen(QColor(220, 50, 47), frameWidth * scale));
    if (state & PipelineModel::Mapped) {
        constexpr double dot = 6, distance = 3;
        painter.setPen(Qt::NoPen);
        painter.setBrush(QColor(28, 32, 36));
        painter.drawEllipse(QRectF(card.right() + 1 - (dot + distance) * scale,
                                   card.top() + distance * scale, dot * scale, dot * scale));
    }
}

bool canShow(const QFont &font, const QString &text)
{
    const QFontMetrics metrics(font);
    const QVector<uint> characters = text.toUcs4();
    return std::all_of(characters.begin(), characters.end(),
                       [&metrics](uint character) { return metrics.inFontUcs4(character); });
}

void paintComment(QPainter &painter, const QStyleOptionViewItem &option, const QModelIndex &index)
{
    constexpr double gap = 3, margin = 6, fontSize = 12;
    const double scale = zoomedScale();
    const QRectF around =
        QRectF(option.rect).adjusted(gap * scale, gap * scale, -gap * scale, -gap * scale);
    paintSelection(painter, option, around, option.state & QStyle::State_HasFocus);

    const QString text = index.data(Qt::EditRole).toString();
    QFont font(documentFontFamily);
    font.setWeight(QFont::Light);
    font.setStyleName(documentFontFamily);
    font.setPixelSize(qRound(fontSize * scale));
    if (!canShow(font, text)) // Few light fonts know Hebrew, and Qt then takes no other.
        font.setWeight(QFont::Normal);
    painter.setFont(font);
    painter.setPen(option.palette.color(QPalette::Text));
    painter.setLayoutDirection(Qt::LayoutDirectionAuto); // that of the text
    const QRectF inside = around.adjusted(margin * scale, 0, -margin * scale, 0);
    painter.drawText(inside, Qt::AlignVCenter | Qt::TextSingleLine,
                     QFontMetricsF(font).elidedText(text, Qt::ElideRight, inside.width()));
}

// An empty card where the next pipeline will start. It speaks up while it is the current cell,
// and in an empty preset it tells how to begin.
void paintLastRow(QPainter &painter, const QStyleOptionViewItem &option, const QModelIndex &index)
{
    constexpr double fontSize = 10;
    const double scale = zoomedScale();
    const QRect card = cardIn(option.rect);
    const bool isNext = isCurrent(option, index);
    const QColor color =
        option.palette.color(isNext ? QPalette::Active : QPalette::Disabled, QPalette::Text);
    if (isNext)
        paintSelection(painter, option, card, isNext);
    else
        paintFrame(painter, card, -0.5, QPen(color, scale, Qt::DashLine));
    QFont font = option.font;
    font.setPixelSize(qRound(fontSize * scale));
    painter.setFont(font);
    painter.setPen(color);
    painter.drawText(card, Qt::AlignCenter, PipeDelegate::tr("Drop an\nInput\nhere"));
    if (index.row() > 0)
        return;
    painter.setFont(option.font);
    painter.setPen(option.palette.color(QPalette::PlaceholderText));
    const int beside = card.right() + card.width() / 4;
    painter.drawText(QRect(QPoint(beside, card.top()), QPoint(option.rect.right(), card.bottom())),
                     Qt::AlignVCenter | Qt::TextWordWrap,
                     PipeDelegate::tr("A pipeline starts with an Input. Other pipes go after it."));
}

} // namespace

PipeDelegate::PipeDelegate(QObject *parent) : QStyledItemDelegate(parent)
{
    // Escape gives back the text from before, which an open editor may have changed already. The
    // view, which closes the editor, hears of it later.
    connect(this, &PipeDelegate::closeEditor, this, [this](QWidget *editor, EndEditHint hint) {
        if (hint != RevertModelCache)
            return;
        for (auto *const line = static_cast<CommentEdit *>(editor); line->isUndoAvailable();)
            line->undo();
        emit commitData(editor);
    });
}

// What is painted beside the cell would stay when the cell is painted anew.
QSize PipeDelegate::cellSize()
{
    const int around = qRound(space * zoomedScale()) + qCeil(frameWidth * zoomedScale());
    return pipePictureSize() + QSize(around, around);
}

void PipeDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                         const QModelIndex &index) const
{
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    switch (index.data(PipelineModel::RowKindRole).toInt()) {
    case MidiPipelineTableModel::PipelineRow:
        paintPipe(*painter, option, index, *m_context);
        break;
    case MidiPipelineTableModel::CommentRow:
        paintComment(*painter, option, index);
        break;
    default:
        paintLastRow(*painter, option, index);
    }
    painter->restore();
}

QWidget *PipeDelegate::createEditor(QWidget *parent, const QStyleOptionViewItem &,
                                    const QModelIndex &index) const
{
    auto *const editor = new CommentEdit(index.data(PipelineModel::ByteLimitRole).toInt(), parent);
    auto *const self = const_cast<PipeDelegate *>(this); // whose signals are not const
    const auto store = [=] { emit self->commitData(editor); };
    // Without a text, the comment would go, and the user may be about to type another one.
    onFinishEditing(editor, store, [=](bool) {
        if (!editor->text().isEmpty())
            store();
    });
    guardTyping(editor);
    return editor;
}

// Leaves the cursor where it is when the document has just taken over the text.
void PipeDelegate::setEditorData(QWidget *editor, const QModelIndex &index) const
{
    if (static_cast<CommentEdit *>(editor)->text() != index.data(Qt::EditRole).toString())
        QStyledItemDelegate::setEditorData(editor, index);
}

// Other comments may have taken the room since the editor was opened.
void PipeDelegate::setModelData(QWidget *editor, QAbstractItemModel *model,
                                const QModelIndex &index) const
{
    auto *const comment = static_cast<CommentEdit *>(editor);
    const int limit = index.data(PipelineModel::ByteLimitRole).toInt();
    const QString typed = comment->text(), kept = truncateUtf8(typed, limit);
    if (kept != typed) {
        comment->setText(kept);
        emit const_cast<PipeDelegate *>(this)->commentCut(commentCutNotice(limit));
    }
    QStyledItemDelegate::setModelData(editor, model, index);
}

// While another window has the keys, such as a question, or a menu, the comment stays open as well.
bool PipeDelegate::eventFilter(QObject *editor, QEvent *event)
{
    if (event->type() == QEvent::FocusOut) {
        const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
        if (reason == Qt::ActiveWindowFocusReason || reason == Qt::MenuBarFocusReason)
            return false;
    }
    return QStyledItemDelegate::eventFilter(editor, event);
}

// A low row must not squeeze the text that is being edited.
void PipeDelegate::updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                                        const QModelIndex &) const
{
    QRect place = option.rect;
    place.setHeight(std::max(place.height(), editor->sizeHint().height()));
    place.moveCenter(option.rect.center());
    editor->setGeometry(place);
}
