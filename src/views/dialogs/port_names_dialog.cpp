/*
 * Lets the user edit one set of port names in a grid of text boxes, with a box for each port and
 * direction. Construction builds the boxes, fills them from the name provider and only then
 * connects them, so that filling them triggers no refresh. From then on a change of text runs
 * refresh(), which works out conflicts, colours, tool tips and the status line from the boxes.
 * Events of the dialog and its boxes pass through eventFilter(), which tracks Ctrl and turns
 * clicks into copies. Nothing is stored here: the caller collects the result with portNames().
 */
#include "views/dialogs/port_names_dialog.h"

#include "base/plain_tool_tip.h"
#include "base/status_label.h"
#include "views/dialogs/port_name_widgets.h"

#include <QGridLayout>
#include <QKeyEvent>
#include <QRegularExpression>
#include <QTimer>

#include <algorithm>

namespace {

constexpr QColor overrideColor{205, 204, 255};
constexpr int rowsOfPorts = 8; // the virtual ports stand beside the others

// "MidiA", as in the names of the widgets
QString portId(int port)
{
    // Indexed by the kind of port, so the order must match that enumeration. With the last letter
    // of the default name added, the first virtual port gives "VirtualA".
    constexpr const char *kinds[] = {"Midi", "Usb", "Virtual"};
    return kinds[static_cast<int>(portKind(port))] + defaultPortName(port).right(1);
}

} // namespace

PortNamesDialog::PortNamesDialog(const IPipeNameProvider &names, PortNameSet set, int port,
                                 QWidget *parent)
    : QDialog(parent), m_set(set), m_preview(new PortPreview), m_status(new StatusLabel)
{
    setWindowTitle(set == PresetNames ? tr("Edit Preset Port Names...")
                                      : tr("Edit Default Port Names..."));
    // Must precede readNames(), which writes through the edit pointers that addPort() stores in
    // m_boxes.
    layOut();
    readNames(names);
    for (const Box &box : m_boxes) {
        connect(box.edit, &PortNameEdit::textChanged, this, [this, edit = box.edit] {
            showPreview(indexOf(edit));
            refresh();
        });
        box.edit->installEventFilter(this);
    }
    // The dialog filters its own events too, so Ctrl is also noticed in events that reach no box.
    installEventFilter(this);

    // A port beyond the named ones has no entry in m_boxes and falls back to the first box.
    const int first = port < namedPortCount ? port : 0;
    m_boxes[first].edit->setFocus();
    m_boxes[first].edit->selectAll();
    // Called directly, because no text has changed since the boxes were connected.
    showPreview(first);
    refresh();
}

void PortNamesDialog::layOut()
{
    struct Heading {
        const char *name;
        QString text;
        int column;
    };
    const Heading headings[] = {
        {"labelPreview",       tr("Preview"),        0},
        {"labelInput",         tr("Input"),          2},
        {"labelOutput",        tr("Output"),         3},
        {"labelVirtualInput",  tr("Virtual Input"),  5},
        {"labelVirtualOutput", tr("Virtual Output"), 6},
    };
    auto *const grid = new QGridLayout;
    // Column 4 holds the letters of the virtual ports. For the default names these are hidden, and
    // the extra width would leave a gap.
    if (m_set == PresetNames) // with virtual ports at the right
        grid->setColumnMinimumWidth(4, 2 * fontMetrics().height());
    for (const Heading &heading : headings) {
        auto *const label = new QLabel(heading.text);
        label->setObjectName(heading.name);
        grid->addWidget(label, 0, heading.column, Qt::AlignCenter);
    }
    grid->addWidget(m_preview, 1, 0, rowsOfPorts, 1, Qt::AlignTop);
    for (int port = 0; port < portCount; ++port)
        addPort(*grid, port);

    auto *const layout = new QVBoxLayout(this);
    layout->addLayout(grid);
    layout->addLayout(layOutEnd(*this, m_status, "btnOK"));

    // Has to come after the grid joins the dialog's layout: only then are the widgets children of
    // the dialog, where findChildren() can see them.
    if (m_set == DeviceNames)
        hideVirtualPorts();
}

void PortNamesDialog::hideVirtualPorts()
{
    // Measured while the virtual columns still count. Two thirds are kept, so a hint of 900 gives
    // 600, and the layout raises the height of 0 to the least it needs.
    const int width = sizeHint().width();
    // Matches any object name that contains the word, and so finds headings, letters and boxes
    // alike.
    const auto widgets = findChildren<QWidget *>(QRegularExpression("Virtual"));
    for (QWidget *const widget : widgets)
        widget->hide();
    resize(width * 2 / 3, 0);
}

void PortNamesDialog::addPort(QGridLayout &grid, int port)
{
    // Row 0 holds the headings. Port 9 lands in row 2 of the virtual columns, as 9 % 8 is 1.
    const int row = 1 + port % rowsOfPorts, column = isVirtual(port) ? 4 : 1;
    const QString name = defaultPortName(port);
    auto *const label = new QLabel(isVirtual(port) ? name.right(1) : name);
    label->setObjectName("label" + portId(port));
    grid.addWidget(label, row, column, Qt::AlignRight | Qt::AlignVCenter);
    for (const PortDir direction : {PortDir::Input, PortDir::Output}) {
        const bool isInput = direction == PortDir::Input;
        auto *const edit = new PortNameEdit;
        // The direction goes before the final letter, so "MidiA" becomes "txtMidiInA". The tests
        // look the boxes up by these names.
        QString id = portId(port);
        edit->setObjectName("txt" + id.insert(id.size() - 1, isInput ? "In" : "Out"));
        edit->setAccessibleName((isInput ? tr("%1 Input") : tr("%1 Output")).arg(name));
        grid.addWidget(edit, row, column + (isInput ? 1 : 2));
        m_boxes[portIndex(direction, port)].edit = edit;
        if (isInput)
            label->setBuddy(edit);
    }
}

void PortNamesDialog::readNames(const IPipeNameProvider &names)
{
    const bool isPreset = m_set == PresetNames;
    for (int i = 0; i < namedPortCount; ++i) {
        const auto name = [&names, i](int mode, int *origin = nullptr) {
            return names.portName(origin, directionOf(i), portOf(i), mode);
        };
        Box &box = m_boxes[i];
        // AnyName gives the name in effect and reports where it came from. When default names are
        // edited, this is the preset's name if the origin is Preset, the one case in which
        // copyOtherName() uses it.
        const QString shownName = name(IPipeNameProvider::AnyName, &box.origin);
        box.otherName = isPreset ? name(IPipeNameProvider::DeviceOrBuiltInName) : shownName;
        // An empty box shows what applies without it: the default name for a preset, the built-in
        // name for a default.
        box.edit->setPlaceholderText(isPreset ? box.otherName : builtInPortName(i));
        box.edit->setText(
            name(isPreset ? IPipeNameProvider::PresetName : IPipeNameProvider::DeviceName));
    }
}

// Includes the ports whose boxes are hidden, so a caller that stores the whole set does not lose
// their names.
PortNames PortNamesDialog::portNames() const
{
    PortNames names;
    for (int i = 0; i < namedPortCount; ++i)
        names[i] = m_boxes[i].edit->name();
    return names;
}

bool PortNamesDialog::eventFilter(QObject *object, QEvent *event)
{
    const bool wasCopying = m_isCopying;
    // An event that tells nothing about Ctrl leaves the state alone. This runs before the click is
    // handled below, so a single Ctrl+click both starts the copying and copies.
    if (const std::optional<bool> isHeld = isCtrlHeld(*event))
        setCopying(*isHeld);
    // Ctrl was released elsewhere: the key only ends the copying.
    if (wasCopying && !m_isCopying && event->type() == QEvent::KeyPress &&
        static_cast<const QKeyEvent *>(event)->key() == Qt::Key_Escape)
        return true;

    // The result is -1 for the dialog itself, which shares this filter with the boxes.
    const int index = indexOf(object);
    if (index >= 0 && event->type() == QEvent::FocusIn)
        showPreview(index);
    if (index >= 0 && event->type() == QEvent::MouseButtonPress && m_isCopying)
        copyOtherName(m_boxes[index]);
    return QDialog::eventFilter(object, event);
}

int PortNamesDialog::indexOf(const QObject *object) const
{
    const auto box = std::find_if(m_boxes.begin(), m_boxes.end(),
                                  [object](const Box &box) { return box.edit == object; });
    return box == m_boxes.end() ? -1 : static_cast<int>(box - m_boxes.begin());
}

// Goes by the origin read at the start, so typing in the box does not change the answer.
bool PortNamesDialog::isOverridden(const Box &box) const
{
    return m_set == DeviceNames && box.origin == IPipeNameProvider::Preset;
}

// A default name that the preset does not override has nothing to take over: its box keeps the
// text and is only selected. A changed text reaches refresh() through textChanged.
void PortNamesDialog::copyOtherName(const Box &box)
{
    if (m_set == PresetNames || isOverridden(box))
        box.edit->setText(box.otherName);
    // After the click, which would clear the selection
    QTimer::singleShot(0, box.edit, &PortNameEdit::selectAll);
}

void PortNamesDialog::setCopying(bool isCopying)
{
    // Events can report the same state many times while Ctrl is held. Without this check each
    // would refresh all the boxes.
    if (isCopying == m_isCopying)
        return;
    m_isCopying = isCopying;
    setMouseTracking(isCopying); // to notice that Ctrl was released elsewhere
    for (const Box &box : m_boxes)
        box.edit->setCursor(isCopying ? Qt::PointingHandCursor : Qt::IBeamCursor);
    refresh();
}

void PortNamesDialog::showPreview(int index)
{
    m_preview->showPort(portOf(index), m_boxes[index].edit->shownName());
}

void PortNamesDialog::refresh()
{
    PortNames shownNames;
    for (int i = 0; i < namedPortCount; ++i)
        shownNames[i] = m_boxes[i].edit->shownName();
    // Needs all the names at once, since an edit in one box can start or end a conflict in
    // another.
    const std::bitset<namedPortCount> conflicts = conflictingPorts(shownNames);
    for (int i = 0; i < namedPortCount; ++i) {
        const Box &box = m_boxes[i];
        box.edit->setToolTip(plainToolTip(toolTip(box)));
        // The override comes first, so a box that is also in conflict stays purple. An invalid
        // colour means no highlight.
        box.edit->highlight(isOverridden(box) ? overrideColor
                            : conflicts[i]    ? conflictColor
                                              : QColor());
    }
    m_status->setText(status(conflicts.any()));
}

QString PortNamesDialog::toolTip(const Box &box) const
{
    if (isOverridden(box))
        return tr("Name in Preset: %1").arg(box.otherName);
    // An empty box needs no tool tip, as its placeholder already shows the default name.
    const bool hidesName = m_set == PresetNames && box.origin != IPipeNameProvider::BuiltIn &&
                           !box.edit->text().isEmpty();
    return hidesName ? tr("Name in Device Defaults: %1").arg(box.otherName) : QString();
}

// Builds the line from the sentences that apply. A preset with an empty box and a conflict gets
// the hint on greyed out text, then the one on red names.
QString PortNamesDialog::status(bool hasConflicts) const
{
    const auto isAnyBox = [this](const auto &condition) {
        return std::any_of(m_boxes.begin(), m_boxes.end(), condition);
    };
    const bool isPreset = m_set == PresetNames;
    QStringList sentences;
    // While Ctrl is held, the instruction to click replaces the hint that explains Ctrl.
    if (m_isCopying)
        sentences << (isPreset ? tr("Click on text boxes to replace the names with the ones from "
                                    "device defaults.")
                               : tr("Click on text boxes to replace the names with the ones from "
                                    "current preset."));
    else if (isAnyBox([](const Box &box) { return box.edit->text().isEmpty(); }))
        sentences << (isPreset ? tr("Greyed out text shows device default names. Hold down Ctrl "
                                    "and click to copy the names from device defaults.")
                               : tr("Greyed out text shows factory default names. Hold down Ctrl "
                                    "and click to copy the names from current preset."));
    if (isAnyBox([this](const Box &box) { return isOverridden(box); }))
        sentences << tr("Boxes highlighted in purple indicate which names are overridden in the "
                        "current preset.");
    if (hasConflicts)
        sentences << tr("Names highlighted in red indicate name conflicts.");
    if (!isPreset)
        sentences << tr("Default name edits are not stored in undo history.");
    return sentences.join(' ');
}
