/*
 * Provides what the port name dialogs share: a text box with a checked length, a picture of a
 * port, the closing line with status and buttons, and a test for the Ctrl key. The parts don't
 * depend on each other; a dialog puts them together and feeds them.
 */
#include "views/dialogs/port_name_widgets.h"

#include "engine/kinds/io_pipes.h"
#include "views/dialogs/port_name_rules.h"
#include "views/grid/pipe_icon.h"

#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QPushButton>

PortNameEdit::PortNameEdit(QWidget *parent) : QLineEdit(parent), m_validator(nameByteLimit)
{
    // The line edit doesn't become the owner of the validator, which is a member and lives as long
    // as the box.
    setValidator(&m_validator);
}

// Room for 20 wide letters; a layout may still give more or less.
QSize PortNameEdit::sizeHint() const
{
    constexpr int usualLetters = 20;
    const int width = usualLetters * fontMetrics().horizontalAdvance('N');
    return {width, QLineEdit::sizeHint().height()};
}

void PortNameEdit::highlight(const QColor &color)
{
    // Without entries the palette restores the inherited colours, which is how a highlight ends.
    QPalette colors;
    if (color.isValid()) {
        // The colours are light, whatever the desktop's are.
        colors.setColor(QPalette::Base, color);
        // A dark desktop has light text, which would be hard to read on the light background. The
        // grey text is black at about half opacity.
        colors.setColor(QPalette::Text, Qt::black);
        colors.setColor(QPalette::PlaceholderText, QColor(0, 0, 0, 128));
    }
    setPalette(colors);
}

PortPreview::PortPreview(QWidget *parent) : QLabel(parent)
{
    setObjectName("preview");
    // The size is fixed before there is a picture, so the layout doesn't jump when the first one
    // comes.
    setFixedSize(pipePictureSize());
}

void PortPreview::showPort(int port, const QString &name)
{
    // The port is drawn as an input pipe, even when the name belongs to an output. The pixel ratio
    // keeps the picture sharp on scaled screens.
    setPixmap(pipePicture(make_input_pipe(static_cast<port_t>(port)), name, devicePixelRatioF()));
}

// The returned layout has no parent yet; the caller has to add it to the dialog's own layout.
QLayout *layOutEnd(QDialog &dialog, QLabel *status, const char *okName)
{
    status->setObjectName("lblStatus");
    // Keeps the label from taking a text that looks like markup as rich text.
    status->setTextFormat(Qt::PlainText);
    status->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    status->setWordWrap(true);
    // The width of the text is ignored, so a long status wraps instead of widening the dialog.
    status->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);

    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QPushButton *const ok = buttons->button(QDialogButtonBox::Ok);
    QPushButton *const cancel = buttons->button(QDialogButtonBox::Cancel);
    ok->setObjectName(okName);
    cancel->setObjectName("btnCancel");
    // The dialog closes as soon as the button goes down, not when it is released.
    QObject::connect(ok, &QPushButton::pressed, &dialog, &QDialog::accept);
    QObject::connect(cancel, &QPushButton::pressed, &dialog, &QDialog::reject);

    auto *const end = new QHBoxLayout;
    end->addWidget(status, 1);
    end->addWidget(buttons, 0, Qt::AlignBottom);
    return end;
}

// The casts rely on the event types listed here, so a new case has to be one whose class matches
// its cast. An empty result leaves the caller's last known state of Ctrl as it is.
std::optional<bool> isCtrlHeld(const QEvent &event)
{
    switch (event.type()) {
    case QEvent::KeyPress:
    case QEvent::KeyRelease: // of Ctrl itself too, which only this class of event counts
        return static_cast<const QKeyEvent &>(event).modifiers() & Qt::ControlModifier;
    case QEvent::MouseMove:
    case QEvent::MouseButtonPress:
        return static_cast<const QMouseEvent &>(event).modifiers() & Qt::ControlModifier;
    default:
        return {};
    }
}
