#pragma once

#include "mcp-common/configurator.h"

#include <QTableWidget>

// The AI clients, a row each: the name as a link to the client's web page, the status, and a
// button that links or unlinks it.
class ToolsTable : public QTableWidget
{
    Q_OBJECT

public:
    enum Column { ToolColumn, StatusColumn, ActionColumn, ColumnCount };

    explicit ToolsTable(QWidget *parent);

    void populate(const QVector<ConfiguratorToolEntry> &tools);
    // Of the rows that are there now. The focus comes back to the row that had it.
    void setButtonsEnabled(bool enabled);

signals:
    void actionClicked(const ConfiguratorToolEntry &tool);

protected:
    bool viewportEvent(QEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    void setTexts(int row, const ConfiguratorToolEntry &tool);
    QWidget *addButton(int row, const ConfiguratorToolEntry &tool);
    QString linkAt(const QPoint &position) const; // empty beside the names

    int m_rowWithFocus = -1; // while its button is disabled
};
