/*
 * Works out which buttons a cell of the properties table holds and where they are, and paints them
 * or a check box. paramButtons is the one source of the layout: painting, the search for the
 * button under a point and the delegate's size hint go through it, so that a click meets what is
 * drawn. Nothing is stored here. What a button looks like follows from the roles of the index and
 * the place of the mouse at the time of painting.
 */
#include "views/properties/param_buttons.h"

#include "model/pipes/edit_values.h"
#include "views/properties/pipe_model.h"

#include <QPainter>

#include <span>

using namespace property;

namespace {

struct MapButton {
    // Also the key for the button: ParamDelegate::clickButtonNamed takes the first button whose
    // text starts with what was typed, so the texts in one cell must begin differently.
    const char *text;
    MappingOp operation;
};
constexpr MapButton ofParameter[] = {
    {"M", LearnMapping},
    {"+", AddMapping  },
};
// Removal has to stay first, because mapButtons cuts the list after one entry for an inactive
// parameter.
constexpr MapButton ofMapping[] = {
    {"U",   RemoveMapping},
    {"...", EditMapping  },
};

// The mappings of an inactive parameter can only be removed.
std::span<const MapButton> mapButtons(const QModelIndex &index)
{
    const bool isActive = index.data(InactiveReasonRole).toString().isEmpty();
    // Rows with a parent are mappings, and those at the top are parameters.
    if (index.parent().isValid())
        return std::span(ofMapping).first(isActive ? 2 : 1);
    return std::span(ofParameter).first(isActive ? 2 : 0);
}

int buttonWidth(const QString &text, const QWidget &view)
{
    // Two of the 4 pixels are lost again to the inset in paintControl.
    return view.fontMetrics().horizontalAdvance(text) +
           view.style()->pixelMetric(QStyle::PM_ButtonMargin, nullptr, &view) + 4;
}

// How a control in the cell looks under the mouse. While its edit is applied, which can open a
// dialog, it rests.
QStyle::State mouseState(const QRect &place, const QStyleOptionViewItem &cell,
                         const QModelIndex &index)
{
    // Both casts are unchecked: the cell must belong to an item view, and the index directly to a
    // PipeModel, not to a proxy.
    const auto &view = *static_cast<const QAbstractItemView *>(cell.widget);
    const auto &model = *static_cast<const PipeModel *>(index.model());
    const QPoint mouse = view.viewport()->mapFromGlobal(QCursor::pos());
    if (!place.contains(mouse) || model.applyingIndex() == index)
        return QStyle::State_Raised;
    // The role belongs to the whole cell. With two buttons in it, the one under the mouse looks
    // pressed, and that is also the one that ParamDelegate::release clicks.
    return QStyle::State_MouseOver |
           (index.data(PressedRole).toBool() ? QStyle::State_Sunken : QStyle::State_Raised);
}

void paintControl(QPainter &painter, QStyle::ControlElement element, QStyle::State state,
                  const ParamButton &control, const QStyleOptionViewItem &cell,
                  const QModelIndex &index)
{
    QStyleOptionButton option;
    // Leaves a gap to the neighbours. The mouse is still compared with the full place, as clicks
    // are.
    option.rect = control.place.adjusted(1, 1, -1, -1);
    option.text = control.text;
    option.state = state | mouseState(control.place, cell, index);
    option.state.setFlag(QStyle::State_Enabled, control.isEnabled);
    option.direction = cell.direction;
    option.fontMetrics = cell.fontMetrics;
    option.palette = cell.palette;
    option.palette.setCurrentColorGroup(control.isEnabled ? QPalette::Active : QPalette::Disabled);
    if (control.isRunning) {
        option.palette.setBrush(QPalette::Button, cell.palette.highlight());
        option.palette.setBrush(QPalette::ButtonText, cell.palette.highlightedText());
    }
    cell.widget->style()->drawControl(element, &option, &painter, cell.widget);
}

// The cell is a copy, as its palette is changed for the check box alone.
void paintCheckBox(QPainter &painter, bool isChecked, QStyleOptionViewItem cell,
                   const QModelIndex &index)
{
    // Styles draw the frame in a shade of the window, which dark cells swallow.
    QColor frame = cell.palette.color(QPalette::Text);
    frame.setAlpha(128);
    cell.palette.setColor(QPalette::Window, frame);

    const int textMargin = cell.widget->style()->pixelMetric(QStyle::PM_FocusFrameHMargin);
    ParamButton box{{}, cell.rect.adjusted(textMargin, 0, 0, 0)};
    box.isEnabled = index.flags() & Qt::ItemIsEnabled;
    paintControl(painter, QStyle::CE_CheckBox, isChecked ? QStyle::State_On : QStyle::State_Off,
                 box, cell, index);
}

} // namespace

// A value of false counts as well: only a cell without any answer for the role is not clicked.
bool isClickCell(const QModelIndex &index) { return index.data(PressedRole).isValid(); }

std::vector<ParamButton> paramButtons(const QModelIndex &index, const QRect &cell,
                                      const QWidget &view)
{
    ParamButton button{{}, cell};
    button.isEnabled = index.flags() & Qt::ItemIsEnabled;
    if (const auto value = editedAs<ButtonValue>(index.data())) {
        button.text = value->caption;
        // In other columns, such a button fills its cell.
        if (index.column() == MapColumn)
            button.place.setWidth(std::min(cell.width(), buttonWidth(button.text, view)));
        return {button};
    }
    if (index.column() != MapColumn)
        return {};

    std::vector<ParamButton> buttons;
    // All mapping buttons get the width of the widest text. With 20 pixels, they cover 0 to 19 and
    // 21 to 40, from which the size hint makes 41.
    button.place.setWidth(buttonWidth("...", view));
    // One button is reused and copied into the list, so whatever differs between buttons must be
    // set in every pass.
    for (const auto &[text, operation] : mapButtons(index)) {
        button.text = text;
        button.operation = operation;
        // A click also ends the learning that is under way.
        button.isEnabled = operation != LearnMapping || index.data(MappingAvailableRole).toBool() ||
                           index.data(MappingModeRole).toBool();
        button.isRunning = operation == index.data(MappingOpRole).toInt();
        buttons.push_back(button);
        button.place.translate(button.place.width() + 1, 0);
    }
    return buttons;
}

std::optional<ParamButton> paramButtonAt(const QPoint &position, const QModelIndex &index,
                                         const QAbstractItemView &view)
{
    // Disabled buttons are found, too, so that they can show their tool tips; ParamDelegate::click
    // turns them down. The gap between two buttons gives nothing.
    for (const ParamButton &button : paramButtons(index, view.visualRect(index), view)) {
        if (button.place.contains(position))
            return button;
    }
    return {};
}

void paintClickCell(QPainter &painter, const QStyleOptionViewItem &cell, const QModelIndex &index)
{
    const QStyle &style = *cell.widget->style();
    // The option comes without the text of the index, so this draws only the background, such as
    // that of a selection.
    style.drawControl(QStyle::CE_ItemViewItem, &cell, &painter, cell.widget);
    // The view goes on to paint other cells with the same painter.
    painter.save();
    painter.setFont(cell.font);
    if (const auto flag = editedAs<BoolValue>(index.data()))
        paintCheckBox(painter, flag->value, cell, index);
    for (const ParamButton &button : paramButtons(index, cell.rect, *cell.widget))
        paintControl(painter, QStyle::CE_PushButton, QStyle::State_None, button, cell, index);
    painter.restore();
}
