/*
 * Builds the widget that edits a parameter inside its table cell and carries values between the
 * two. The type that a cell's EditRole value holds decides which widget createParamEditor() makes.
 * From then on, connectParamEditor(), editedValue() and updateParamEditor() go by the widget's
 * class alone, so a new kind of editor needs a look at each of them. Connecting comes after
 * creating, when the widget already holds its first value; that value is therefore not announced
 * as a change.
 */
#include "views/properties/param_editors.h"

#include "base/finish_editing.h"
#include "model/document/pipeline_model.h"
#include "model/pipes/port_names.h"
#include "model/pipes/range_value_validator.h"
#include "model/pipes/value_texts.h"
#include "views/properties/enum_spin_box.h"
#include "views/properties/note_spin_box.h"
#include "views/properties/number_spin_box.h"
#include "views/properties/parameter_choice.h"
#include "views/properties/pipe_model.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QKeyEvent>
#include <QStandardItemModel>
#include <QTimer>

namespace {

// Dynamic property that pickController() sets on the box and isPickerOpen() reads back, so the
// caller needs to know nothing about the class of the box.
constexpr char pickerOpenProperty[] = "ccPickerOpen";

// Fills the box with a controller chosen in a dialog. The dialog runs an event loop of its own, in
// which the table may close the editor and delete it; hence the QPointer and the test before the
// box is touched again. A negative number means that nothing was chosen, and the box keeps its
// value.
void pickController(QSpinBox &box, PipelineModel *document)
{
    const QPointer<QSpinBox> editor = &box; // may be gone afterwards
    editor->setProperty(pickerOpenProperty, true);
    const int number = pickControllerNumber(document, editor);
    if (!editor)
        return;
    // Reset before setValue(), so that whoever handles the change sees the picker as closed.
    editor->setProperty(pickerOpenProperty, false);
    if (number < 0)
        return;
    // Announced like a typed number if it differs from the old one, and thus passed on by
    // connectParamEditor().
    editor->setValue(number);
    editor->setFocus();
    // With the whole text selected, the next digit replaces the chosen number.
    editor->selectAll();
}

QSpinBox *controllerBox(const PipeModel &model, QWidget *parent)
{
    auto *const box = new CCPickerSpinBoxBase<NumberSpinBox<QSpinBox>>(parent);
    // The model is the context of the connection as well as captured by reference, so the lambda
    // cannot run once the model is gone. The document is asked for at the click, and
    // pickControllerNumber() answers -1 if it is null.
    QObject::connect(&box->pickerButton(), &QToolButton::clicked, &model,
                     [box, &model] { pickController(*box, model.document()); });
    return box;
}

// The controller role is asked first, so such a cell gets the box with the button even if it has
// names, too.
QSpinBox *integerBox(const PipeModel &model, const QModelIndex &index, QWidget *parent)
{
    if (index.data(property::ControllerNumberRole).toBool())
        return controllerBox(model, parent);
    if (const auto names = index.data(property::ValueEnumRole).value<EnumDefinitionPtr>())
        return new EnumSpinBox(parent, names);
    return new NumberSpinBox<QSpinBox>(parent);
}

QWidget *integerEditor(const IntegerValue &number, const PipeModel &model, const QModelIndex &index,
                       QWidget *parent)
{
    QSpinBox *const box = integerBox(model, index, parent);
    // The range has to come before the value: setValue() clamps to the present range, and a
    // QSpinBox starts with 0 to 99, so that 120 would end up as 99.
    box->setRange(number.minimum, number.maximum);
    box->setValue(number.value);
    return box;
}

QWidget *realEditor(const RealValue &number, QWidget *parent)
{
    auto *const box = new NumberSpinBox<QDoubleSpinBox>(parent);
    // Decimals come first because the box rounds its limits and its value to them. With the two
    // that a QDoubleSpinBox starts with, 0.127 would become 0.13.
    box->setDecimals(number.decimals);
    box->setRange(number.minimum, number.maximum);
    box->setSingleStep(number.step);
    box->setValue(number.value);
    return box;
}

// Whoever types "1/2" in a list means this option, and not "1/2T".
class OptionModel final : public QStandardItemModel
{
public:
    using QStandardItemModel::QStandardItemModel;

    // Typing in an open list searches through here. An option that equals the whole text wins,
    // wherever it stands, as the search wraps around; case does not matter. For "1/" there is no
    // such option, so the caller's flags apply and the first one that begins that way is found.
    QModelIndexList match(const QModelIndex &start, int role, const QVariant &typed, int hits,
                          Qt::MatchFlags flags) const override
    {
        const QModelIndexList whole = QStandardItemModel::match(
            start, role, typed, hits, Qt::MatchFixedString | Qt::MatchWrap);
        return whole.isEmpty() ? QStandardItemModel::match(start, role, typed, hits, flags) : whole;
    }
};

// Opens its list as soon as it stands in its cell. Once the list is closed, the box is still there,
// and the arrows and the wheel are for the table.
class ListBox final : public QComboBox
{
public:
    explicit ListBox(QWidget *parent) : QComboBox(parent)
    {
        // disableItem() relies on this being a QStandardItemModel.
        setModel(new OptionModel(this));
        // Waits for the event loop, since the view places and focuses the editor only after it was
        // made. A box that dies earlier takes the call with it, and one that has lost the focus
        // stays closed.
        QTimer::singleShot(0, this, [this] {
            if (hasFocus())
                showPopup();
        });
    }

    void showPopup() override
    {
        // Stays set for the life of the box; keyPressEvent() tells by it whether an arrow still
        // belongs to the list.
        m_wasOpened = true;
        QComboBox::showPopup();
    }

protected:
    void keyPressEvent(QKeyEvent *event) override
    {
        const bool isArrow = event->matches(QKeySequence::MoveToNextLine) ||
                             event->matches(QKeySequence::MoveToPreviousLine);
        // An ignored key goes on to the parent widget, which is how the table gets it.
        if (m_wasOpened && isArrow) // An arrow that comes earlier is meant for the list.
            event->ignore();
        else
            QComboBox::keyPressEvent(event);
    }
    void wheelEvent(QWheelEvent *event) override { event->ignore(); }

private:
    bool m_wasOpened = false;
};

// The row must have been added already, and the box must hold a QStandardItemModel, as a ListBox
// does; neither is checked.
void disableItem(const QComboBox &box, int row)
{
    qobject_cast<QStandardItemModel *>(box.model())->item(row)->setEnabled(false);
}

// Each item keeps a full copy of the choice with its own row as the value: the third one holds
// value 2. editedValue() can then return the item's data as it is. Disabled options stay in the
// list, because leaving one out would shift the rows against the values.
QWidget *choiceEditor(const ComboValue &choice, QWidget *parent)
{
    auto *const box = new ListBox(parent);
    for (int option = 0; option < choice.labels.size(); ++option) {
        ComboValue chosen = choice;
        chosen.value = option;
        box->addItem(choice.labels[option], QVariant::fromValue(chosen));
        if (choice.disabledOptions.contains(option))
            disableItem(*box, option);
    }
    box->setCurrentIndex(choice.value);
    return box;
}

// Offers the ports that close no loop.
QWidget *portEditor(const PortValue &present, const PipeModel &model, QWidget *parent)
{
    const bool isInput = model.record().kind() == kind::input;
    const PipeGraph &graph = model.document()->table().graph();
    // Has one entry for each port: true leaves the port open to choice, false greys it out. An
    // Input asks the graph another question than the other kinds do.
    const PipeGraph::FreePorts isFree =
        isInput ? graph.loopsForOutput(model.pipeIndex()) : graph.loopsForChain(model.pipeIndex());

    auto *const box = new ListBox(parent);
    for (int port = 0; port < portCount; ++port) {
        // The item's data is the bare port number, unlike the whole ComboValue in choiceEditor().
        // As no port is left out, row and port are the same, on which setCurrentIndex() here and
        // in updateParamEditor() depends.
        box->addItem(portDisplayName(model.pipeNameProvider(), port,
                                     isInput ? PortDir::Input : PortDir::Output),
                     port);
        if (!isFree[port])
            disableItem(*box, port);
    }
    box->setCurrentIndex(present.port);
    return box;
}

// Gives the hint for the text typed so far, or an empty string if all of it was read. Null ranges
// mean that there are too many of them. An empty text gets the description of the form as well,
// even if the validator has nothing against it.
QString rangeHint(const RangeValue &limits, const RangeValueValidator &validator,
                  const QString &text)
{
    bool isAllRead = false;
    const std::optional<RangeValue> ranges = validator.parse(text, &isAllRead);
    if (!ranges)
        return "Ranges limit reached! Place additional range filter pipes to define more ranges.";
    if (isAllRead && !text.isEmpty())
        return {};
    const QString notes = limits.showNotes ? " You can use also values like 'C2-D#3'." : "";
    return QString("Ranges should look like '1-3, 5, 9-13' and must be between %1 and %2.%3")
        .arg(QString::number(limits.minimum), QString::number(limits.maximum), notes);
}

QWidget *rangeEditor(const RangeValue &ranges, QWidget *parent)
{
    auto *const line = new QLineEdit(rangeListText(ranges.items, ranges.showNotes), parent);
    auto *const validator = new RangeValueValidator(ranges);
    // The line owns its validator, so the pointer in the lambda below is valid as long as the
    // line, which is the context of the connection.
    validator->setParent(line);
    line->setValidator(validator);
    // The lambda copies the ranges, since the caller's value is gone by the time somebody types.
    // textEdited comes from the user's typing only, not from setText().
    QObject::connect(line, &QLineEdit::textEdited, line, [=](const QString &text) {
        showInputHint(*line, rangeHint(ranges, *validator, text));
    });
    return line;
}

// Tries the types one after the other, and the first that fits decides. A cell whose value is none
// of them gets no editor.
QWidget *createEditor(const PipeModel &model, const QModelIndex &index, QWidget *parent)
{
    const QVariant value = index.data(Qt::EditRole);
    if (const auto number = editedAs<IntegerValue>(value))
        return integerEditor(*number, model, index, parent);
    if (const auto number = editedAs<RealValue>(value))
        return realEditor(*number, parent);
    if (const auto note = editedAs<NoteValue>(value))
        return new NoteSpinBox(parent, *note);
    if (const auto note = editedAs<OptionalNoteValue>(value))
        return new NoteSpinBox(parent, *note);
    if (const auto choice = editedAs<ComboValue>(value))
        return choiceEditor(*choice, parent);
    if (const auto port = editedAs<PortValue>(value))
        return portEditor(*port, model, parent);
    if (const auto ranges = editedAs<RangeValue>(value))
        return rangeEditor(*ranges, parent);
    return nullptr;
}

// Numbers without names stay as the user left them.
bool updateNumber(QSpinBox &box, const IntegerValue &number, const EnumDefinitionPtr &names)
{
    const auto *const named = dynamic_cast<EnumSpinBox *>(&box);
    // A plain number box fits as long as the cell has no names; once it has some, another class of
    // box is needed.
    if (!named)
        return !names;
    // Another range also calls for a new editor, since this box would clamp the new value to its
    // old limits.
    if (names != named->names() || number.minimum != box.minimum() ||
        number.maximum != box.maximum())
        return false;
    if (!lineEditOf(box)->isModified()) // else the user is typing
        box.setValue(number.value);
    return true;
}

// At Return, a box also announces the value that it had before.
template <typename Box> void connectNumber(Box &box, const std::function<void()> &changed)
{
    using Number = decltype(box.value());
    QObject::connect(&box, qOverload<Number>(&Box::valueChanged), &box,
                     [changed, latest = box.value()](Number value) mutable {
                         // exchange() stores the new value and returns the one before: after 5,
                         // another 5 is silent, while 7 calls `changed` once.
                         if (std::exchange(latest, value) != value)
                             changed();
                     });
}

// The second click of a double click reaches the editor that the first one has opened. There it
// would select a part of the value, such as the 12 of -12.
class WholeTextSelector final : public QObject
{
public:
    using QObject::QObject;

    // Consumes the double click, so that QLineEdit does not go on to select a single word. The
    // cast holds because the filter is installed on line edits only.
    bool eventFilter(QObject *line, QEvent *event) override
    {
        if (event->type() != QEvent::MouseButtonDblClick)
            return false;
        static_cast<QLineEdit *>(line)->selectAll();
        return true;
    }
};

} // namespace

QWidget *createParamEditor(const PipeModel &model, const QModelIndex &index, QWidget *parent)
{
    QWidget *const editor = createEditor(model, index, parent);
    if (!editor)
        return nullptr;
    // Without a background of its own, the text painted in the cell would show through.
    editor->setAutoFillBackground(true);
    // Set by name because spin boxes, combo boxes and line edits all have this property, but share
    // no base class that does.
    editor->setProperty("frame", false);
    if (auto *const line = lineEditOf(*editor)) {
        line->setTextMargins(2, 0, 0, 0); // where the text of the cell stands
        line->installEventFilter(new WholeTextSelector(line));
    }
    // Names, and numbers beside a button, need more than a narrow cell.
    const int width = editor->minimumSizeHint().width();
    if (qobject_cast<QComboBox *>(editor)) // its list takes "&" for two letters
        editor->setMinimumWidth(width + editor->fontMetrics().horizontalAdvance('&'));
    else if (editor->findChild<QToolButton *>())
        editor->setMinimumWidth(width);
    return editor;
}

// A range line matches none of the casts: it announces nothing while it is edited, and its text
// counts when editedValue() reads it.
void connectParamEditor(QWidget &editor, const std::function<void()> &changed)
{
    if (auto *const number = qobject_cast<QSpinBox *>(&editor))
        connectNumber(*number, changed);
    else if (auto *const real = qobject_cast<QDoubleSpinBox *>(&editor))
        connectNumber(*real, changed);
    else if (const auto *const choice = qobject_cast<QComboBox *>(&editor))
        QObject::connect(choice, qOverload<int>(&QComboBox::currentIndexChanged), &editor, changed);
}

// Asks for NoteSpinBox before the general spin boxes, so that a note comes back as a note and not
// as a plain integer.
QVariant editedValue(QWidget &editor)
{
    auto *const box = qobject_cast<QAbstractSpinBox *>(&editor);
    // A note, or a number with a name, is taken at the end, and a text that is no value goes then.
    if (box && (!box->keyboardTracking() || !box->hasAcceptableInput())) {
        // interpretText() may change the value and announce it, which would start a preview in the
        // middle of reading the final one.
        const QSignalBlocker noPreview(box);
        box->interpretText();
    }
    // A minimum of -1 marks the box of an optional note, and the result gets the matching type.
    if (const auto *const note = qobject_cast<NoteSpinBox *>(&editor))
        return note->minimum() == -1 ? QVariant::fromValue(OptionalNoteValue(note->note()))
                                     : QVariant::fromValue(note->note());
    if (const auto *const number = qobject_cast<QSpinBox *>(&editor))
        return QVariant::fromValue(
            IntegerValue(number->value(), number->minimum(), number->maximum()));
    if (const auto *const real = qobject_cast<QDoubleSpinBox *>(&editor))
        return QVariant::fromValue(
            RealValue(real->value(), real->minimum(), real->maximum(), 1, 1));
    if (const auto *const choice = qobject_cast<QComboBox *>(&editor))
        return choice->currentData();

    // Whatever gets here must be the line from rangeEditor() with its validator, as both casts are
    // unchecked. Only a failed parse() makes the result invalid; with a text that was read in
    // part, whatever parse() returned still counts.
    const auto &line = static_cast<const QLineEdit &>(editor);
    const auto ranges =
        static_cast<const RangeValueValidator *>(line.validator())->parse(line.text());
    return ranges ? QVariant::fromValue(*ranges) : QVariant();
}

bool updateParamEditor(QWidget &editor, const QModelIndex &index)
{
    // Otherwise the new value would come back from the editor as if the user had entered it.
    const QSignalBlocker noPreview(&editor);
    const QVariant value = index.data(Qt::EditRole);
    if (auto *const choice = qobject_cast<QComboBox *>(&editor)) {
        const auto port = editedAs<PortValue>(value);
        // Must be read before the index changes. With the box at 3 and the mark at 3, both move to
        // the new option; with the mark already at 5, the user is choosing, and it stays there.
        const bool isUntouched = choice->view()->currentIndex().row() == choice->currentIndex();
        choice->setCurrentIndex(port ? port->port : value.value<ComboValue>().value);
        if (isUntouched) // An open list has a mark of its own, which Return would choose.
            choice->view()->setCurrentIndex(choice->model()->index(choice->currentIndex(), 0));
    }
    auto *const box = qobject_cast<QSpinBox *>(&editor);
    // Editors other than a QSpinBox count as fitting, and those for real numbers and ranges keep
    // what they show.
    return !box || updateNumber(*box, value.value<IntegerValue>(),
                                index.data(property::ValueEnumRole).value<EnumDefinitionPtr>());
}

// An editor that never had a picker lacks the property, and the invalid value reads as false.
bool isPickerOpen(const QObject &editor) { return editor.property(pickerOpenProperty).toBool(); }
