#pragma once

#include "mcp-common/configurator.h"

#include <QDialog>

class QLabel;

// The commands of the two MCP servers, to be copied into a client that we cannot link.
class ManualInstructionsDialog : public QDialog
{
    Q_OBJECT

public:
    ManualInstructionsDialog(const ConfiguratorManualReply &manual, QWidget *parent);

    // The line that leads to the maker's page about the AI tools.
    static QLabel *makeInformationLine(QWidget *parent);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    QLayout *makeCommandRows(const ConfiguratorManualReply &manual);
    QWidget *makeEnvironmentGroup(const QStringList &names);
    QLayout *makeBottomRow();
    QWidget *makeCopyButton(const char *name, const QString &text);
};
