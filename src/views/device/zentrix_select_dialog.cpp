/*
 * Lets the user pick a device while the ports are searched again and again. Each refresh has the
 * finder search; what it finds comes back through devicesChanged and becomes rows. The dialog then
 * either accepts a lone row by itself or starts the timer for the next round. Rows and devices are
 * tied together by the label alone, up to the result of getSelectedDevice. However the dialog
 * ends, done stops the timer and closes the ports that the selected device doesn't use.
 */
#include "views/device/zentrix_select_dialog.h"

#include "base/zoom.h"
#include "workbench/device_texts.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

constexpr int searchInterval = 1000; // ms

} // namespace

ZentrixSelectDialog::ZentrixSelectDialog(ICommAPI &ports, QString selected, bool autoAcceptSingle,
                                         QWidget *parent)
    : QDialog(parent, Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint),
      m_ports(ports), m_finder(ports), m_selected(std::move(selected)),
      m_autoAcceptSingle(autoAcceptSingle), m_status(new QLabel), m_list(new QListWidget)
{
    layOut();
    // The listener has to be set before the first refresh, or that search would add no rows and
    // the selection below would have nothing to match.
    m_finder.setListener(this);
    m_nextSearch.setSingleShot(true);
    connect(&m_nextSearch, &QTimer::timeout, this, &ZentrixSelectDialog::refresh);
    refresh();
    for (QListWidgetItem *const row : m_list->findItems(m_selected, Qt::MatchExactly))
        row->setSelected(true);
}

void ZentrixSelectDialog::layOut()
{
    setObjectName("ZentrixSelectionDialog");
    setWindowTitle(tr("Connect"));
    resize(QSize(466, 277) * dialogScale(this));
    m_status->setObjectName("statusText");
    m_list->setObjectName("zentrixList");
    m_list->setAccessibleName(tr("Zentrix devices"));

    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QPushButton *const ok = buttons->button(QDialogButtonBox::Ok);
    // OK is enabled just while a row is selected, which lets the accepted handler take first() of
    // the selection without a check.
    ok->setEnabled(false);
    connect(m_list, &QListWidget::itemSelectionChanged, ok,
            [this, ok] { ok->setEnabled(!m_list->selectedItems().isEmpty()); });
    connect(m_list, &QListWidget::itemDoubleClicked, this, &ZentrixSelectDialog::choose);
    connect(buttons, &QDialogButtonBox::accepted, this,
            [this] { choose(m_list->selectedItems().first()); });
    connect(buttons, &QDialogButtonBox::rejected, this, &ZentrixSelectDialog::reject);

    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(m_status);
    layout->addWidget(m_list);
    layout->addWidget(buttons);
}

void ZentrixSelectDialog::refresh()
{
    m_finder.refresh(true);
    const int count = m_list->count();
    // Rows are greyed but not removed, so two devices found at once keep the count at 2, and
    // unplugging one doesn't get the other accepted unasked.
    if (m_autoAcceptSingle && count == 1) {
        choose(m_list->item(0));
        return;
    }
    m_status->setText(
        count > 0 ? tr("Select the Zentrix to connect to:")
                  : unusableDevicesTexts(m_ports).value(0, tr("Looking for Zentrix devices...")));
    m_nextSearch.start(searchInterval);
}

// A device that was unplugged stays in the list, in grey.
void ZentrixSelectDialog::devicesChanged(const std::vector<ZentrixFinder::Zentrix> &added,
                                         const std::vector<ZentrixFinder::Zentrix> &removed)
{
    for (const ZentrixFinder::Zentrix &device : added) {
        if (QListWidgetItem *const row = rowOf(device))
            row->setFlags(row->flags() | Qt::ItemIsEnabled);
        else
            m_list->addItem(device.label);
    }
    for (const ZentrixFinder::Zentrix &device : removed) {
        QListWidgetItem *const row = rowOf(device);
        // Clearing the enabled flag doesn't deselect a row, and OK would stay enabled for a device
        // that is gone.
        row->setSelected(false);
        row->setFlags(row->flags() & ~Qt::ItemIsEnabled);
    }
}

QListWidgetItem *ZentrixSelectDialog::rowOf(const ZentrixFinder::Zentrix &device) const
{
    return m_list->findItems(device.label, Qt::MatchExactly).value(0);
}

void ZentrixSelectDialog::choose(const QListWidgetItem *row)
{
    m_selected = row->text();
    accept();
}

std::optional<ZentrixFinder::Zentrix> ZentrixSelectDialog::getSelectedDevice() const
{
    return m_finder.findByLabel(m_selected);
}

void ZentrixSelectDialog::done(int result)
{
    m_nextSearch.stop();
    // The last search has also left those ports open where nothing answered.
    const std::optional<ZentrixFinder::Zentrix> selected = getSelectedDevice();
    // After a cancel m_selected may still be the label given to the constructor; the ports of that
    // device then stay open if the finder knows it.
    for (const CommHandle &port : m_ports.handles()) {
        if (!selected || (port != selected->input && port != selected->output))
            m_ports.close(port.port);
    }
    QDialog::done(result);
}
