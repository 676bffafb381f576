#pragma once

#include "views/dialogs/port_name_commands.h"
#include "views/dialogs/port_name_rules.h"

#include <QDialog>

#include <deque>

class PortNameEdit;
class PortPreview;
class QGridLayout;
class QPushButton;
class QScrollArea;
class StatusLabel;

// Lists the ports that two presets name differently. For each the user keeps the present name,
// takes the incoming one or types another.
class MergePortNamesDialog final : public QDialog
{
    Q_OBJECT

public:
    MergePortNamesDialog(const PortNameMerge &names, const std::optional<PortNameChoices> &choices,
                         QWidget *parent);

    bool isEmpty() const { return m_rows.empty(); } // the presets agree
    PortNameSets mergedNames() const;
    PortNameChoices choices() const;

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    // What one of the presets calls a port. Where that is nothing, the name that the port shows.
    struct Offer {
        QString name, shownName;
        QPushButton *button = nullptr;
    };
    struct Row {
        PortNameSet set;
        int port; // numbered as in PortNames
        Offer present, incoming;
        PortNameEdit *merged = nullptr;
    };

    static Offer offer(const PortNameSets &names, PortNameSet set, int port);
    void layOut();
    void addRows(PortNameSet set, const std::optional<PortNameChoices> &choices);
    void addRow(Row &row);
    void addButton(const Row &row, Offer &offer);
    void takeName(const Row &row, const Offer &from);
    void markSource(const Row &row); // the button with the merged name, if any
    void onNameChanged(const Row &row);
    void showPreview(const Row &row);
    void refresh();
    PortNames shownNames(PortNameSet set) const;
    QString status(bool hasConflicts) const;
    bool moveFocus(int control, int key);

    const PortNameMerge m_names;
    std::deque<Row> m_rows;            // which stay where they are
    std::vector<QWidget *> m_controls; // three in each row, as the arrow keys go
    QScrollArea *m_rowsArea;
    QGridLayout *m_grid;
    PortPreview *m_preview;
    StatusLabel *m_status;
    bool m_isCopying = false; // Ctrl is held
};
