/*
 * Edits an integer whose ranges of values carry labels, shown as "label (number)". Stepping and
 * the popup work on entriesInRange(), the definition cut to the limits of the box and sorted,
 * while texts are made from the definition as it stands. openPopup() fills m_offered and the list
 * widget together, so that chooseCurrent() can use the current row as an index. With keyboard
 * tracking off, value() may lag behind what is typed, so steps and the popup start from the text
 * of the line edit.
 */
#include "views/properties/enum_spin_box.h"

#include "base/zoom.h"

#include <QKeyEvent>
#include <QScreen>

#include <algorithm>
#include <ranges>

namespace {

using Entries = std::vector<EnumDefinition::Entry>;

bool holds(const EnumDefinition::Entry &entry, int value)
{
    return value >= entry.minimum && value <= entry.maximum;
}

// In a continuous entry each value is a stop, in any other only the first.
int nextStop(const Entries &entries, int value)
{
    // Relies on entries sorted by minimum. With Off 0, Low 1–63 and High 64–127, 10 leads to 64,
    // or to 11 if Low is continuous.
    for (const EnumDefinition::Entry &entry : entries) {
        if (entry.minimum > value)
            return entry.minimum;
        if (entry.kind == EnumDefinition::Continuous && value < entry.maximum)
            return value + 1;
    }
    // No stop is left above; stepEnabled() takes an unchanged value as the end.
    return value;
}

int previousStop(const Entries &entries, int value)
{
    // With the same entries, 64 leads to 1, the only stop of Low, or to 63 if Low is continuous.
    // From 10 it goes to Off, not to the start of Low.
    for (const EnumDefinition::Entry &entry : entries | std::views::reverse) {
        const bool isContinuous = entry.kind == EnumDefinition::Continuous;
        if (entry.maximum < value)
            return isContinuous ? entry.maximum : entry.minimum;
        if (isContinuous && entry.minimum < value)
            return value - 1;
    }
    return value;
}

QString entryText(const EnumDefinition::Entry &entry)
{
    QString values = QString::number(entry.minimum);
    if (entry.maximum != entry.minimum)
        values += QStringLiteral("–%1").arg(entry.maximum);
    return QStringLiteral("%1 (%2)").arg(entry.label, values);
}

bool opensPopup(const QKeyEvent &event)
{
    return event.key() == Qt::Key_F4 ||
           (event.key() == Qt::Key_Down && event.modifiers() & Qt::AltModifier);
}

} // namespace

QString enumValueText(const EnumDefinition &names, int value)
{
    // Where entries overlap, the first in the order of the definition gives the name.
    for (const EnumDefinition::Entry &entry : names.entries) {
        if (holds(entry, value))
            return QStringLiteral("%1 (%2)").arg(entry.label, QString::number(value));
    }
    return QString::number(value);
}

EnumSpinBox::EnumSpinBox(QWidget *parent, EnumDefinitionPtr names)
    : PickerSpinBox(parent), m_names(std::move(names))
{
    setKeyboardTracking(false);

    QToolButton &button = pickerButton();
    button.setArrowType(Qt::DownArrow);
    button.setToolTip(tr("Choose value"));
    button.setAccessibleName(button.toolTip());
    connect(&button, &QToolButton::clicked, this, &EnumSpinBox::openPopup);

    m_popup.setWindowFlags(Qt::Popup);
    // The popup has the keyboard focus while it is open, so its keys reach this class only through
    // eventFilter().
    m_popup.installEventFilter(this);
    connect(&m_popup, &QListWidget::itemClicked, this, &EnumSpinBox::chooseCurrent);
}

QString EnumSpinBox::textFromValue(int value) const { return enumValueText(*m_names, value); }

QString EnumSpinBox::numberIn(const QString &text) const
{
    for (const EnumDefinition::Entry &entry : m_names->entries) {
        const QString before = entry.label + " (";
        // In "Off (12)" the part before the number has 5 of 8 characters, which leaves 8 - 5 - 1 =
        // 2 for "12". Text that fits no label comes back unchanged, and validate() builds on that.
        if (text.startsWith(before) && text.endsWith(')'))
            return text.mid(before.size(), text.size() - before.size() - 1);
    }
    return text;
}

// The name around the number stays.
QValidator::State EnumSpinBox::validate(QString &text, int &position) const
{
    // A parenthesis without a number to take out means that the label was damaged, as in "Of
    // (12)". A plain number has no parenthesis and passes.
    const bool isNameCut = text.contains('(') && numberIn(text) == text;
    return isNameCut ? QValidator::Invalid : NumberSpinBox::validate(text, position);
}

void EnumSpinBox::selectNumber()
{
    const int length = QString::number(value()).size();
    const bool isNamed = lineEdit()->text().size() > length;
    // Counted from the end, before the closing parenthesis: "Off (12)" gives 8 - 2 - 1 = 5.
    lineEdit()->setSelection(isNamed ? lineEdit()->text().size() - length - 1 : 0, length);
}

void EnumSpinBox::focusInEvent(QFocusEvent *event)
{
    // Comes first, because the base class may select the whole text when focus arrives by Tab.
    QSpinBox::focusInEvent(event);
    selectNumber();
}

std::vector<EnumDefinition::Entry> EnumSpinBox::entriesInRange() const
{
    std::vector<EnumDefinition::Entry> entries;
    for (EnumDefinition::Entry entry : m_names->entries) {
        // Works on a copy. An entry wholly outside the limits ends up with minimum above maximum
        // and is left out.
        entry.minimum = std::max(entry.minimum, minimum());
        entry.maximum = std::min(entry.maximum, maximum());
        if (entry.minimum <= entry.maximum)
            entries.push_back(entry);
    }
    // The stops need this order; entries whose minimum became equal by cutting keep that of the
    // definition.
    std::ranges::stable_sort(entries, {}, &EnumDefinition::Entry::minimum);
    return entries;
}

void EnumSpinBox::stepBy(int steps)
{
    const std::vector<EnumDefinition::Entry> entries = entriesInRange();
    int next = valueFromText(lineEdit()->text());
    for (int i = 0; i < std::abs(steps); ++i)
        next = steps > 0 ? nextStop(entries, next) : previousStop(entries, next);
    setValue(next);
    endTyping();
    selectNumber();
}

QAbstractSpinBox::StepEnabled EnumSpinBox::stepEnabled() const
{
    const std::vector<EnumDefinition::Entry> entries = entriesInRange();
    const int present = valueFromText(lineEdit()->text());
    return (nextStop(entries, present) != present ? StepUpEnabled : StepNone) |
           (previousStop(entries, present) != present ? StepDownEnabled : StepNone);
}

void EnumSpinBox::keyPressEvent(QKeyEvent *event)
{
    // Checked first, as the spin box would take Alt+Down for a step.
    if (opensPopup(*event))
        openPopup();
    else
        QSpinBox::keyPressEvent(event);
}

void EnumSpinBox::openPopup()
{
    // Takes over a number still being typed, so that the row marked below fits it.
    setValue(valueFromText(lineEdit()->text()));
    m_offered = entriesInRange();
    if (m_offered.empty())
        return;

    m_popup.clear();
    for (const EnumDefinition::Entry &entry : m_offered)
        m_popup.addItem(entryText(entry));
    // Searched from the end, so the last of overlapping entries is marked. Found at index 2 of 3,
    // rend() - present is 3 and the row 2; not found, it is 0, and max() turns -1 into row 0.
    const auto present =
        std::ranges::find_if(m_offered | std::views::reverse,
                             [this](const auto &entry) { return holds(entry, value()); });
    m_popup.setCurrentRow(std::max(0, static_cast<int>(m_offered.rend() - present) - 1));
    placePopup();
    m_popup.show();
    m_popup.setFocus();
}

// Below the box, or above it where the screen ends.
void EnumSpinBox::placePopup()
{
    // Serves as the least width and the greatest height of the popup.
    const int extent = qRound(280 * screenScale(this));
    const QRect available = screen()->availableGeometry();
    const QRect box(mapToGlobal({0, 0}), size());
    const int rows = m_popup.sizeHintForRow(0) * m_popup.count();

    QRect popup(0, 0, std::min(std::max(width(), extent), available.width()),
                std::min(rows + 2 * m_popup.frameWidth(), extent));
    popup.moveTopLeft(box.bottomLeft() + QPoint(0, 1));
    if (popup.bottom() > available.bottom())
        popup.moveBottom(box.top() - 1);
    // The left and top edges are corrected last, so they win where the popup doesn't fit.
    popup.moveRight(std::min(popup.right(), available.right()));
    popup.moveLeft(std::max(popup.left(), available.left()));
    popup.moveTop(std::max(popup.top(), available.top()));
    m_popup.setGeometry(popup);
}

void EnumSpinBox::chooseCurrent()
{
    const EnumDefinition::Entry &entry = m_offered.at(m_popup.currentRow());
    // Choosing the entry that already holds the value keeps it: 10 in Low 1–63 doesn't jump to 1.
    if (!holds(entry, value()))
        setValue(entry.minimum);
    closePopup();
}

void EnumSpinBox::closePopup()
{
    m_popup.hide();
    setFocus(Qt::PopupFocusReason);
    selectNumber();
}

bool EnumSpinBox::eventFilter(QObject *object, QEvent *event)
{
    if (object != &m_popup || event->type() != QEvent::KeyPress)
        return QSpinBox::eventFilter(object, event);

    switch (static_cast<QKeyEvent *>(event)->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
        chooseCurrent();
        return true;
    case Qt::Key_Escape:
        closePopup();
        return true;
    default:
        // Other keys, such as the arrows, go on to the list.
        return false;
    }
}
