/*
 * Builds a dialog with read-only commands, extra arguments and environment variable names for
 * copying by hand. The constructor stacks an introduction, the grid of commands, the group of
 * variables if there are any, and the bottom row. The grid and the group take their copy buttons
 * from makeCopyButton. The texts are copied from the reply during construction, so the reply need
 * not outlive it. The constructor chooses the first size, and resizeEvent then keeps the minimum
 * height in step with the width.
 */
#include "ai-tools/manual_instructions_dialog.h"

#include "base/pages.h"
#include "base/zoom.h"

#include <QApplication>
#include <QClipboard>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

namespace {

QLabel *wrappedLabel(const QString &text, QWidget *parent)
{
    auto *const label = new QLabel(text, parent);
    label->setWordWrap(true);
    return label;
}

} // namespace

ManualInstructionsDialog::ManualInstructionsDialog(const ConfiguratorManualReply &manual,
                                                   QWidget *parent)
    : QDialog(parent)
{
    setWindowTitle(tr("Manual MCP Instructions"));
    setWindowFlag(Qt::WindowContextHelpButtonHint, false);
    setWindowModality(Qt::WindowModal);

    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(
        wrappedLabel(tr("Configure one Zentrix MCP command and one Zentrix Augury MCP "
                        "command in your tool of choice."),
                     this));
    // The grid is made without a parent; adding it here gives it to the outer layout.
    layout->addLayout(makeCommandRows(manual));
    if (!manual.passthroughEnvironment.isEmpty())
        layout->addWidget(makeEnvironmentGroup(manual.passthroughEnvironment));
    // Takes up spare height, so that the parts above stay together when the dialog is made higher.
    layout->addStretch();
    layout->addLayout(makeBottomRow());

    // At a scale of 1.5 this is 1276.5, rounded to 1277. The height follows from the width, since
    // narrower labels wrap into more lines.
    const int width = qRound(851 * dialogScale(this));
    resize(width, layout->totalHeightForWidth(width));
}

QLabel *ManualInstructionsDialog::makeInformationLine(QWidget *parent)
{
    const QString page = makerPageUrl("/zentrix/docs/ai-tools/").toString();
    QLabel *const line =
        wrappedLabel(tr("More information <a href=\"%1\">here</a>.").arg(page), parent);
    line->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    // Without this a click would only emit linkActivated, which nothing here handles.
    line->setOpenExternalLinks(true);
    return line;
}

// Qt does not keep a window as high as its wrapped labels need.
void ManualInstructionsDialog::resizeEvent(QResizeEvent *event)
{
    QDialog::resizeEvent(event);
    // Setting the minimum may cause another resize, but the same width gives the same height, so
    // this settles.
    setMinimumHeight(layout()->totalHeightForWidth(width()));
}

QLayout *ManualInstructionsDialog::makeCommandRows(const ConfiguratorManualReply &manual)
{
    // clang-format off
    const struct {
        QString caption;
        // A command is a list of one word, so its row is shown in any case; only the rows of extra
        // arguments can drop out.
        QStringList words; // none: no row
        const char *edit, *button;
    } rows[] = {
        {tr("Zentrix MCP Command:"),                {manual.mcpCommand},    "mcpValueEdit",    "copyMcpButton"},
        {tr("Zentrix MCP Extra Arguments:"),        manual.mcpArguments,    "mcpArgEdit",      "copyMcpArgButton"},
        {tr("Zentrix Augury MCP Command:"),         {manual.auguryCommand}, "auguryValueEdit", "copyAuguryButton"},
        {tr("Zentrix Augury MCP Extra Arguments:"), manual.auguryArguments, "auguryArgEdit",   "copyAuguryArgButton"},
    };
    // clang-format on
    auto *const grid = new QGridLayout;
    for (const auto &row : rows) {
        if (row.words.isEmpty())
            continue;
        // The words "--a" and "b" show as "--a b", and the copy button below takes this same text.
        auto *const edit = new QLineEdit(row.words.join(' '), this);
        edit->setObjectName(row.edit);
        edit->setReadOnly(true);
        // The cursor starts at the end of the text, which would scroll a long command so that its
        // beginning is hidden.
        edit->setCursorPosition(0);
        auto *const label = new QLabel(row.caption, this);
        // Ties the caption to the field, also for screen readers. The environment field below has
        // no caption and sets an accessible name instead.
        label->setBuddy(edit);
        const int line = grid->rowCount();
        grid->addWidget(label, line, 0);
        grid->addWidget(edit, line, 1);
        grid->addWidget(makeCopyButton(row.button, edit->text()), line, 2);
    }
    return grid;
}

QWidget *ManualInstructionsDialog::makeEnvironmentGroup(const QStringList &names)
{
    auto *const group = new QGroupBox(this);
    auto *const edit = new QPlainTextEdit(names.join('\n'), group);
    edit->setObjectName("auguryEnvironmentEdit");
    edit->setAccessibleName(tr("Zentrix Augury MCP passthrough environment variables"));
    edit->setReadOnly(true);
    edit->setLineWrapMode(QPlainTextEdit::NoWrap);
    // Room for three lines and a margin: a line spacing of 15 gives 61 pixels. Longer lists
    // scroll.
    edit->setFixedHeight(3 * edit->fontMetrics().lineSpacing() + 16);

    auto *const grid = new QGridLayout(group);
    const QString help = tr("Linux only: configure these as passthrough environment variables for "
                            "Zentrix Augury MCP in your AI client's MCP configuration.");
    grid->addWidget(wrappedLabel(help, group), 0, 0, 1, 2);
    grid->addWidget(edit, 1, 0);
    grid->addWidget(makeCopyButton("copyAuguryEnvironmentButton", edit->toPlainText()), 1, 1);
    return group;
}

QLayout *ManualInstructionsDialog::makeBottomRow()
{
    auto *const close = new QPushButton(tr("Close"), this);
    close->setObjectName("closeButton");
    connect(close, &QPushButton::pressed, this, &QDialog::reject);
    auto *const row = new QHBoxLayout;
    // The stretch of 1 gives the spare width to the text and pushes the button to the right edge.
    row->addWidget(makeInformationLine(this), 1);
    row->addWidget(close);
    return row;
}

QWidget *ManualInstructionsDialog::makeCopyButton(const char *name, const QString &text)
{
    auto *const button = new QPushButton(tr("Copy"), this);
    button->setObjectName(name);
    button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    // The text is captured by value, because the click comes long after the caller's string is
    // gone.
    connect(button, &QPushButton::clicked, this,
            [text] { QApplication::clipboard()->setText(text); });
    return button;
}
