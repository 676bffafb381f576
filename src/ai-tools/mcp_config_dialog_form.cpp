/*
 * Builds the dialog's widgets and works out their state and texts from what the dialog currently
 * knows. createForm() has to run first, because updateControls() dereferences the widgets it
 * makes. The buttons start operations that live elsewhere in the class. updateControls() reads the
 * running operation, the switch and the tool lists afresh each time, so a change of these shows
 * only after another call.
 */
#include "ai-tools/mcp_config_dialog.h"

#include "ai-tools/manual_instructions_dialog.h"
#include "ai-tools/tools_table.h"
#include "base/zoom.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QGroupBox>
#include <QLabel>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>

void McpConfigDialog::createForm()
{
    setWindowTitle(tr("AI Tool Configuration"));
    setWindowFlag(Qt::WindowContextHelpButtonHint, false);
    // The scaled size is capped at 90 percent of the available screen in each direction, so a
    // large scale cannot push the buttons out of reach.
    resize((QSize(1175, 773) * dialogScale(this)).boundedTo(screen()->availableSize() * 0.9));

    m_switch = new QCheckBox(tr("AI &Tools Enabled"), this);
    m_switch->setObjectName("aiToolsEnabled");
    auto *const group = new QGroupBox(tr("AI Tools"), this);
    m_table = new ToolsTable(group);
    m_table->setObjectName("toolsTable");
    m_status = new QLabel(group);
    m_status->setObjectName("statusLabel");
    // Failure texts end up here. By default a QLabel would render text that looks like HTML as
    // rich text.
    m_status->setTextFormat(Qt::PlainText);
    m_status->setAlignment(Qt::AlignTop | Qt::AlignLeft);
    m_status->setWordWrap(true);
    // Room for three lines, such as a status line, the blank line and the restart hint, so the
    // layout need not jump when the hint appears.
    m_status->setMinimumHeight(3 * m_status->fontMetrics().lineSpacing());

    auto *const inside = new QVBoxLayout(group);
    inside->addWidget(m_table);
    inside->addWidget(m_status);
    inside->addLayout(createActionButtons());
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(m_switch);
    layout->addWidget(group);
    layout->addLayout(createBottomRow());
}

QLayout *McpConfigDialog::createActionButtons()
{
    // The row has no parent yet; addLayout() in createForm() gives it to the layout of the group.
    auto *const row = new QHBoxLayout;
    m_refresh = addButton(*row, "btnRefresh", tr("&Refresh"));
    m_updateAll = addButton(*row, "btnUpdateAll", tr("Up&date All"));
    m_linkAll = addButton(*row, "btnLinkAll", tr("&Link All"));
    m_unlinkAll = addButton(*row, "btnUnlinkAll", tr("&Unlink All"));
    m_showManual = addButton(*row, "btnManualInstructions", tr("&Manual Instructions..."));
    row->addStretch();
    connect(m_refresh, &QPushButton::clicked, this, &McpConfigDialog::runCheck);
    connect(m_updateAll, &QPushButton::clicked, this,
            [this] { changeAllTools(Operation::Update); });
    connect(m_linkAll, &QPushButton::clicked, this, [this] { changeAllTools(Operation::Link); });
    connect(m_unlinkAll, &QPushButton::clicked, this,
            [this] { changeAllTools(Operation::Unlink); });
    connect(m_showManual, &QPushButton::clicked, this,
            &McpConfigDialog::onManualInstructionsClicked);
    return row;
}

QLayout *McpConfigDialog::createBottomRow()
{
    auto *const row = new QHBoxLayout;
    row->addWidget(ManualInstructionsDialog::makeInformationLine(this), 1);
    m_ok = addButton(*row, "btnOk", tr("&OK"));
    m_ok->setDefault(true);
    m_cancel = addButton(*row, "btnCancel", tr("&Cancel"));
    connect(m_ok, &QPushButton::clicked, this, &QDialog::accept);
    connect(m_cancel, &QPushButton::clicked, this, &QDialog::reject);
    return row;
}

QPushButton *McpConfigDialog::addButton(QLayout &row, const char *name, const QString &text)
{
    // The row belongs to no widget yet and cannot give the button a parent, so the dialog owns it
    // at first.
    auto *const button = new QPushButton(text, this);
    button->setObjectName(name);
    row.addWidget(button);
    return button;
}

void McpConfigDialog::updateControls()
{
    const bool idle = isIdle(), canChange = idle && m_isEnabled;
    m_switch->setEnabled(idle);
    // Only the switch greys the table. During an operation just its buttons are blocked, so it can
    // still be scrolled.
    m_table->setEnabled(m_isEnabled);
    m_table->setButtonsEnabled(idle);
    // These two ignore the switch, so the dialog can be closed with the tools turned off, but not
    // while an operation runs.
    for (QPushButton *const button : {m_ok, m_cancel})
        button->setEnabled(idle);
    for (QPushButton *const button : {m_refresh, m_showManual})
        button->setEnabled(canChange);
    m_updateAll->setEnabled(canChange && !toolsFor(Operation::Update).isEmpty());
    m_linkAll->setEnabled(canChange && !toolsFor(Operation::Link).isEmpty());
    m_unlinkAll->setEnabled(canChange && !toolsFor(Operation::Unlink).isEmpty());
    // Each failure gets a line of its own below the status. Without a restart hint the text ends
    // in two line breaks.
    m_status->setText((QStringList(statusText()) + m_tools.failures).join('\n') + "\n\n" +
                      restartHint());
}

QString McpConfigDialog::statusText() const
{
    if (const QString progress = progressText(); !progress.isEmpty())
        return progress;
    // After a failed attempt to disable, the flag lets the message through instead, so the failure
    // is not hidden behind this text.
    if (!m_isEnabled && !m_hasFailedToDisable)
        return tr("AI Tools are disabled.");
    return m_message.isEmpty() ? summary() : m_message;
}

QString McpConfigDialog::progressText() const
{
    switch (m_operation) {
    case Operation::Check:
        // A check has no text of its own and shows the counts as they are at that moment.
        return summary();
    case Operation::Manual:
        return tr("Loading manual instructions...");
    case Operation::Link:
        return tr("Linking...");
    case Operation::Update:
        return tr("Updating...");
    case Operation::Unlink:
        return tr("Unlinking...");
    default:
        // An empty text tells statusText() to go on to its other cases.
        return {};
    }
}

QString McpConfigDialog::summary() const
{
    const int linked = toolsFor(Operation::Unlink).size();
    // Tools that can be unlinked plus those that can be linked; a tool in both lists would count
    // twice. One of each gives "Found 2 tools, 1 linked."
    const int found = linked + toolsFor(Operation::Link).size();
    const QString text =
        found == 1 ? tr("Found %1 tool, %2 linked.") : tr("Found %1 tools, %2 linked.");
    return text.arg(found).arg(linked);
}

QString McpConfigDialog::restartHint() const
{
    // Sorts a copy, so m_restartNames keeps its own order.
    QStringList names = m_restartNames;
    std::sort(names.begin(), names.end(),
              [](const QString &a, const QString &b) { return a.localeAwareCompare(b) < 0; });
    return names.isEmpty() ? QString() : tr("Restart recommended for: %1").arg(names.join(", "));
}

bool McpConfigDialog::confirmDisabling()
{
    QMessageBox question(QMessageBox::Warning, tr("Disable AI Tools"), tr("Disable AI Tools?"),
                         QMessageBox::Yes | QMessageBox::No, this);
    question.setInformativeText(tr("All linked AI tools will be unlinked."));
    // No is the default, so a hasty Enter leaves the tools linked.
    question.setDefaultButton(QMessageBox::No);
    return question.exec() == QMessageBox::Yes;
}
