#pragma once

#include "model/preset/preset_content.h"
#include "views/dialogs/port_name_rules.h"

#include <QDialog>

class PortNameEdit;
class PortPreview;
class QGridLayout;
class StatusLabel;

// Edits one of the two sets of port names. While Ctrl is held, a click takes over the name that the
// port has in the other set.
class PortNamesDialog final : public QDialog
{
    Q_OBJECT

public:
    // Begins with the name of `port`, numbered as in PortNames.
    PortNamesDialog(const IPipeNameProvider &names, PortNameSet set, int port, QWidget *parent);

    PortNames portNames() const;

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    struct Box {
        PortNameEdit *edit = nullptr;
        QString otherName;                        // in the other set
        int origin = IPipeNameProvider::NoOrigin; // of the name that the port had
    };

    void layOut();
    void hideVirtualPorts();
    void addPort(QGridLayout &grid, int port);
    void readNames(const IPipeNameProvider &names);
    int indexOf(const QObject *object) const; // -1: no box
    bool isOverridden(const Box &box) const;  // a default name, by one of the preset
    void copyOtherName(const Box &box);
    void setCopying(bool isCopying);
    void showPreview(int index);
    void refresh();
    QString toolTip(const Box &box) const;
    QString status(bool hasConflicts) const;

    const PortNameSet m_set;
    std::array<Box, namedPortCount> m_boxes;
    PortPreview *m_preview;
    StatusLabel *m_status;
    bool m_isCopying = false;
};
