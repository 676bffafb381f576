/*
 * Lists the ports whose names differ between two sides in a grid, and lets two buttons and a text
 * box settle the name of each. The constructor builds the fixed parts first, then adds a row for
 * each difference and fills it with a starting name. From then on the text boxes hold the result,
 * while the checked buttons tell where it came from. A click or a typed letter ends in refresh(),
 * which works out grey texts, conflicts and status anew from all rows. A caller has to ask
 * isEmpty() before running the dialog, since without rows its setup stops halfway.
 */
#include "views/dialogs/merge_port_names_dialog.h"

#include "base/highlight_colors.h"
#include "base/status_label.h"
#include "views/dialogs/port_name_widgets.h"

#include <QGridLayout>
#include <QKeyEvent>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>

#include <algorithm>

namespace {

constexpr int controlsPerRow = 3;

// An unchosen button gets a palette without entries, which brings back the inherited colours.
void showChosen(QPushButton &button, bool isChosen)
{
    QPalette colors;
    if (isChosen) {
        colors.setColor(QPalette::Button, accentColor);
        colors.setColor(QPalette::ButtonText, textOnAccent);
    }
    button.setPalette(colors);
}

// What a port shows while the set has no name for it.
QString nameBeneath(const PortNameSets &names, PortNameSet set, int port)
{
    // An own name gives way to the default name and that to the built-in one; a default name has
    // just the built-in one beneath it.
    const QString &defaultName = names[DeviceNames][port];
    return set == DeviceNames || defaultName.isEmpty() ? builtInPortName(port) : defaultName;
}

// "FROM MIDI A"
QString socketName(int port)
{
    const QString name = defaultPortName(portOf(port)).toUpper();
    return (directionOf(port) == PortDir::Input ? "FROM " : "TO ") + name;
}

// Port 5 has bit 5 in the preset's set and bit namedPortCount + 5 in the default set. Both sets
// fit into the 64 bits as long as namedPortCount is at most 32. The 1 is widened before the shift,
// as an int would be too narrow for the upper bits.
PortNameChoices choiceBit(PortNameSet set, int port)
{
    return PortNameChoices{1} << (set * namedPortCount + port);
}

} // namespace

MergePortNamesDialog::MergePortNamesDialog(const PortNameMerge &names,
                                           const std::optional<PortNameChoices> &choices,
                                           QWidget *parent)
    : QDialog(parent), m_names(names), m_rowsArea(new QScrollArea),
      m_grid(new QGridLayout(new QWidget)), m_preview(new PortPreview), m_status(new StatusLabel)
{
    layOut();
    for (const PortNameSet set : {PresetNames, DeviceNames}) {
        if (names.isAbout(set))
            addRows(set, choices);
    }
    // What follows takes the front row, which an empty deque doesn't have.
    if (isEmpty())
        return;
    // The empty line after the last row takes the spare height, so that a few rows stay together
    // at the top.
    m_grid->setRowStretch(m_grid->rowCount(), 1);
    // Wide enough for all columns: the rows scroll downwards only.
    m_rowsArea->setMinimumWidth(m_rowsArea->widget()->sizeHint().width() +
                                m_rowsArea->verticalScrollBar()->sizeHint().width());
    // The dialog filters its own events too, so that Ctrl is noticed when the mouse is over none
    // of the row controls.
    installEventFilter(this);
    m_rows.front().merged->setFocus();
    // The focus event that otherwise updates the preview comes no sooner than the dialog is shown.
    showPreview(m_rows.front());
    refresh();
}

void MergePortNamesDialog::layOut()
{
    const QString headings[] = {tr("Mem Location"), tr("Port"), tr("Main Preset"),
                                tr("Incoming Preset"), tr("Merged Name")};
    int column = 0;
    for (const QString &heading : headings)
        m_grid->addWidget(new QLabel(heading), 0, column++, Qt::AlignCenter);
    m_grid->setContentsMargins({});
    for (const int nameColumn : {2, 3, 4})
        m_grid->setColumnStretch(nameColumn, 1);

    // The area becomes the owner of the widget, and so of the grid and of all that the rows put
    // into it later.
    m_rowsArea->setWidget(m_grid->parentWidget());
    m_rowsArea->setWidgetResizable(true);
    m_rowsArea->setFrameShape(QFrame::NoFrame);
    // Otherwise the area itself would be a stop between the controls when the user tabs through
    // them.
    m_rowsArea->setFocusPolicy(Qt::NoFocus);
    m_rowsArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);

    auto *const upper = new QGridLayout;
    upper->addWidget(new QLabel(tr("Preview")), 0, 0, Qt::AlignCenter);
    upper->addWidget(m_preview, 1, 0, Qt::AlignTop);
    // The rows span both lines at the right, beside the preview and its heading.
    upper->addWidget(m_rowsArea, 0, 1, 2, 1);
    upper->setRowStretch(1, 1);
    auto *const layout = new QVBoxLayout(this);
    layout->addLayout(upper);
    layout->addLayout(layOutEnd(*this, m_status, "btnOk"));
}

// The name is what gets stored and compared, and may be empty; the shown name is the text for the
// button. An empty default name of the first input is thus offered as its built-in name.
MergePortNamesDialog::Offer MergePortNamesDialog::offer(const PortNameSets &names, PortNameSet set,
                                                        int port)
{
    QString name = names[set][port];
    PortNameValidator(nameByteLimit).fixup(name); // as the device would keep it
    return {name, name.isEmpty() ? nameBeneath(names, set, port) : name};
}

void MergePortNamesDialog::addRows(PortNameSet set, const std::optional<PortNameChoices> &choices)
{
    // Default names are only taken over where the user says so, or came for them.
    const bool isForDefaults = m_names.sets == PortNameMerge::DefaultNames;
    // A gap in the preset's own names is filled without asking. One in the default names is filled
    // just when the merge is about these alone.
    const bool fillsGaps = set == PresetNames || isForDefaults;
    for (int port = 0; port < namedPortCount; ++port) {
        if (isForDefaults && isVirtual(port))
            continue;
        const Row row{set, port, offer(m_names.present, set, port),
                      offer(m_names.incoming, set, port)};
        const QString &name = row.present.name;
        // Two empty names can still show different things: without own names, but with the
        // defaults "Synth" and "Drums", the port is listed. Ports that agree in both respects get
        // no row and keep the present name.
        if (name == row.incoming.name && row.present.shownName == row.incoming.shownName)
            continue;
        // The signal handlers made here refer to the row in the deque, whose elements don't move
        // when more are added. The local `row` has no widgets, hence the use of back() below.
        addRow(m_rows.emplace_back(row));
        const bool isGap = name.isEmpty() && !row.incoming.name.isEmpty();
        // Choices from an earlier merge outweigh the rule about gaps. Their bit also stands for a
        // typed name, whose text isn't kept, so such a port starts with the incoming name.
        const bool takesIncoming = choices ? *choices & choiceBit(set, port) : fillsGaps && isGap;
        takeName(m_rows.back(), takesIncoming ? m_rows.back().incoming : m_rows.back().present);
    }
}

void MergePortNamesDialog::addRow(Row &row)
{
    addButton(row, row.present);
    addButton(row, row.incoming);
    row.merged = new PortNameEdit;
    row.merged->setPlaceholderText(nameBeneath(m_names.present, row.set, row.port));
    // textEdited comes from typing, not from setText(). So takeName() can copy a shown name and
    // keep its button checked, although markSource() would find that the text differs from the
    // offered name.
    connect(row.merged, &PortNameEdit::textEdited, this, [this, &row] {
        markSource(row);
        onNameChanged(row);
    });

    struct Cell {
        const char *name;
        QWidget *widget;
    };
    const QString location = row.set == PresetNames ? tr("Preset") : tr("Default");
    row.merged->setAccessibleName(location + ' ' + socketName(row.port));
    const Cell cells[] = {
        {"lblPlaceholderMemLoc",   new QLabel(location)            },
        {"lblPlaceholderPort",     new QLabel(socketName(row.port))},
        {"btnPlaceholderCurrent",  row.present.button              },
        {"btnPlaceholderIncoming", row.incoming.button             },
        {"edtPlaceholderMerged",   row.merged                      },
    };
    const int line = static_cast<int>(m_rows.size());
    int column = 0;
    for (const auto &[name, widget] : cells) {
        widget->setObjectName(name);
        m_grid->addWidget(widget, line, column++);
    }
    // The two labels are left out. Each row adds its controls in the order present, incoming,
    // merged, and eventFilter() and moveFocus() calculate with that.
    for (const Cell &control : std::span(cells).last(controlsPerRow)) {
        control.widget->installEventFilter(this);
        m_controls.push_back(control.widget);
    }
}

void MergePortNamesDialog::addButton(const Row &row, Offer &offer)
{
    // A star marks what is not the preset's own name.
    const QString text = QString(offer.shownName).replace('&', "&&");
    // The name, not the shown text, decides about the star. An ampersand is doubled above because
    // a button would take a single one as the mark of a shortcut key.
    offer.button = new QPushButton(offer.name.isEmpty() ? "* " + text : text);
    offer.button->setCheckable(true);
    // Unlike clicked, toggled also comes when code checks the button, so the colours follow each
    // change of state.
    connect(offer.button, &QPushButton::toggled, this,
            [&offer](bool isChosen) { showChosen(*offer.button, isChosen); });
    // A click on the chosen button has already unchecked it by now; takeName() checks it again, so
    // one can't switch off a choice by repeating it.
    connect(offer.button, &QPushButton::clicked, this, [this, &row, &offer] {
        takeName(row, offer);
        onNameChanged(row);
    });
}

// `from` has to be one of the two offers within `row`: its address tells which button to check, as
// both may have equal names.
void MergePortNamesDialog::takeName(const Row &row, const Offer &from)
{
    // For an offer without a name that shows "FROM A", a plain click empties the box, which leaves
    // the port without a name of its own. With Ctrl held, "FROM A" itself is entered as a name.
    row.merged->setText(m_isCopying ? from.shownName : from.name);
    row.present.button->setChecked(&from == &row.present);
    row.incoming.button->setChecked(&from == &row.incoming);
}

// When both offers have the same name, such as none, the present one is marked. A text that
// matches neither leaves both buttons unchecked.
void MergePortNamesDialog::markSource(const Row &row)
{
    const bool isPresent = row.merged->name() == row.present.name;
    row.present.button->setChecked(isPresent);
    row.incoming.button->setChecked(!isPresent && row.merged->name() == row.incoming.name);
}

// Starts from the present names, so ports without a row keep theirs. An empty box means that the
// port has no name in that set.
PortNameSets MergePortNamesDialog::mergedNames() const
{
    PortNameSets names = m_names.present;
    for (const Row &row : m_rows)
        names[row.set][row.port] = row.merged->name();
    return names;
}

// A typed name counts like the incoming one, since neither leaves the present button checked.
PortNameChoices MergePortNamesDialog::choices() const
{
    PortNameChoices choices = 0;
    for (const Row &row : m_rows) {
        if (!row.present.button->isChecked())
            choices |= choiceBit(row.set, row.port);
    }
    return choices;
}

void MergePortNamesDialog::onNameChanged(const Row &row)
{
    showPreview(row);
    refresh();
}

void MergePortNamesDialog::showPreview(const Row &row)
{
    m_preview->showPort(portOf(row.port), row.merged->shownName());
}

// Ports without a row stay empty in the result, and refresh() relies on that to leave their grey
// text alone.
PortNames MergePortNamesDialog::shownNames(PortNameSet set) const
{
    PortNames names;
    for (const Row &row : m_rows) {
        if (row.set == set)
            names[row.port] = row.merged->shownName();
    }
    return names;
}

// The order matters: the grey texts of the preset's rows have to be up to date before the
// conflicts are looked for, because an empty box counts with its grey text. If a default name
// becomes "Drums", an own name left empty shows "Drums" too and can clash with another port.
void MergePortNamesDialog::refresh()
{
    // A preset's own name that is left out gives way to the merged default name.
    const PortNames defaultNames = shownNames(DeviceNames);
    for (const Row &row : m_rows) {
        const QString &defaultName = defaultNames[row.port];
        if (row.set == PresetNames && !defaultName.isEmpty())
            row.merged->setPlaceholderText(defaultName);
    }

    const std::bitset<namedPortCount> conflicts[] = {conflictingPorts(shownNames(PresetNames)),
                                                     conflictingPorts(defaultNames)};
    // An invalid colour takes away the highlight of a conflict that has been resolved.
    for (const Row &row : m_rows)
        row.merged->highlight(conflicts[row.set][row.port] ? conflictColor : QColor());
    m_status->setText(status(conflicts[PresetNames].any() || conflicts[DeviceNames].any()));
}

QString MergePortNamesDialog::status(bool hasConflicts) const
{
    const auto isAnyRow = [this](const auto &condition) {
        return std::any_of(m_rows.begin(), m_rows.end(), condition);
    };
    QStringList sentences{tr("Enter the desired names into the text edit boxes."),
                          tr("Only differing port names are listed.")};
    if (isAnyRow([](const Row &row) {
            return row.present.name.isEmpty() || row.incoming.name.isEmpty();
        }))
        sentences << tr("Buttons with * mark indicate that the name doesn't override the device or "
                        "factory default, and that they show the effective name. Click with the "
                        "mouse and Ctrl held down to copy the text into the merged box.");
    if (hasConflicts)
        sentences << tr("Names highlighted in red indicate name conflicts.");
    // This holds for an incoming or typed default name, even before the dialog is accepted.
    if (isAnyRow([](const Row &row) {
            return row.set == DeviceNames && !row.present.button->isChecked();
        }))
        sentences << tr("Changes to device default port names are not stored in the undo history.");
    return sentences.join(' ');
}

bool MergePortNamesDialog::eventFilter(QObject *object, QEvent *event)
{
    // Tests whether the event tells anything about Ctrl, not whether Ctrl is down: a false in it
    // has to end the copying.
    if (const std::optional<bool> isHeld = isCtrlHeld(*event)) {
        m_isCopying = *isHeld;
        setCursor(m_isCopying ? Qt::PointingHandCursor : Qt::ArrowCursor);
        setMouseTracking(m_isCopying); // to notice that Ctrl was released elsewhere
    }
    const auto found = std::find(m_controls.begin(), m_controls.end(), object);
    if (found == m_controls.end())
        return QDialog::eventFilter(object, event);

    // Control 7 is in row 7 / 3 = 2, counted from 0, and is the button for its incoming name.
    const int control = static_cast<int>(found - m_controls.begin());
    if (event->type() == QEvent::FocusIn) {
        showPreview(m_rows[control / controlsPerRow]);
        m_rowsArea->ensureWidgetVisible(*found);
    }
    // A key that moved the focus is used up here. Others go on to the control, so that typing and
    // the cursor work as usual.
    return (event->type() == QEvent::KeyPress &&
            moveFocus(control, static_cast<const QKeyEvent *>(event)->key())) ||
           QDialog::eventFilter(object, event);
}

// Works on the flat list of controls, so Left on the first control of a row leads to the text box
// of the row above: 3 becomes 2. Returns false when the key isn't for moving or the way ends, as
// for Up from control 1, which gives -2.
bool MergePortNamesDialog::moveFocus(int control, int key)
{
    // Within a text the arrows move the cursor.
    const auto *const edit = qobject_cast<const QLineEdit *>(m_controls[control]);
    // A button has no cursor, so both arrows leave it at once.
    const bool isAtStart = !edit || edit->cursorPosition() == 0;
    const bool isAtEnd = !edit || edit->cursorPosition() == edit->text().size();
    int next = control;
    if (key == Qt::Key_Left && isAtStart)
        next = control - 1;
    else if (key == Qt::Key_Right && isAtEnd)
        next = control + 1;
    else if (key == Qt::Key_Up)
        next = control - controlsPerRow;
    else if (key == Qt::Key_Down)
        next = control + controlsPerRow;
    if (next == control || next < 0 || next >= static_cast<int>(m_controls.size()))
        return false;
    // With this reason a text box selects its whole text, just as if the user had come with Tab.
    m_controls[next]->setFocus(Qt::TabFocusReason);
    return true;
}
