#pragma once

#include "device/zentrix_finder.h"

#include <QDialog>
#include <QTimer>

class QLabel;
class QListWidget;
class QListWidgetItem;

// Lists the devices at the ports, and looks again every second. The window stands still meanwhile.
class ZentrixSelectDialog final : public QDialog, private ZentrixFinder::IListener
{
    Q_OBJECT

public:
    // `selected` is the label of a device. The first search is over when this returns, and may have
    // ended with the only device being accepted.
    ZentrixSelectDialog(ICommAPI &ports, QString selected, bool autoAcceptSingle, QWidget *parent);

    std::optional<ZentrixFinder::Zentrix> getSelectedDevice() const;
    void done(int result) override; // closes all other ports

private:
    void layOut();
    void refresh();
    void devicesChanged(const std::vector<ZentrixFinder::Zentrix> &added,
                        const std::vector<ZentrixFinder::Zentrix> &removed) override;
    QListWidgetItem *rowOf(const ZentrixFinder::Zentrix &device) const; // null: never found yet
    void choose(const QListWidgetItem *row);

    ICommAPI &m_ports;
    ZentrixFinder m_finder;
    QTimer m_nextSearch;
    QString m_selected;
    const bool m_autoAcceptSingle;
    QLabel *m_status;
    QListWidget *m_list; // a row for each device that was ever found
};
