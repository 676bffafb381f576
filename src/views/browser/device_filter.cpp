/*
 * A push button, drawn as a combo box, that opens a popup with a search field and a list of
 * devices. m_devices holds all of them; each search builds the list items anew from it, and an
 * item carries only the device's id, in Qt::UserRole. A click, an activation or Return ends in
 * choose(), which sets the device, closes the popup and calls onChanged. setDevice() alone does
 * not call onChanged, so code that uses it has to update its own view.
 */
#include "views/browser/device_filter.h"

#include "base/plain_tool_tip.h"
#include "base/search_fold.h"
#include "base/zoom.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QScreen>
#include <QStylePainter>
#include <QVBoxLayout>

#include <algorithm>

DeviceFilter::DeviceFilter(QWidget *parent)
    : QPushButton(parent), m_popup(new QFrame(this, Qt::Popup)), m_search(new QLineEdit),
      m_results(new QListWidget)
{
    setObjectName("deviceFilter");
    setAccessibleName(tr("Device"));
    // Otherwise Return in another field of a dialog could press this button and open the popup.
    setAutoDefault(false);
    // The layout ignores the width of the label, so a long device name cannot widen the window.
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);

    m_popup->setObjectName("devicePopup");
    m_popup->setFrameShape(QFrame::StyledPanel);
    // A click on this button closes the popup, and must not open it again.
    m_popup->setAttribute(Qt::WA_NoMouseReplay);
    auto *const layout = new QVBoxLayout(m_popup);
    layout->addWidget(m_search);
    layout->addWidget(m_results);
    m_search->setObjectName("deviceSearch");
    m_search->setPlaceholderText(tr("Search devices..."));
    m_search->setClearButtonEnabled(true);
    m_search->installEventFilter(this);
    m_results->setObjectName("deviceResults");

    connect(this, &QPushButton::clicked, this, &DeviceFilter::showPopup);
    connect(m_search, &QLineEdit::textChanged, this, &DeviceFilter::search);
    connect(m_search, &QLineEdit::returnPressed, this, &DeviceFilter::choose);
    connect(m_results, &QListWidget::itemClicked, this, &DeviceFilter::choose);
    connect(m_results, &QListWidget::itemActivated, this, &DeviceFilter::choose);
    // Puts in the two fixed entries, so that m_devices is never empty and setDevice() can fall
    // back on the first.
    setDevices({});
}

void DeviceFilter::setDevices(const QVector<PickerDevice> &devices)
{
    const QString registered = tr("Registered Parameters (RPN)");
    // "All devices" has to stay first: setDevice() falls back on it, and search() counts on its
    // row. It needs no search text, as search() lets it through untested.
    m_devices = {
        {PickerDevice::All,        tr("All devices"), {}                    },
        {PickerDevice::Registered, registered,        searchFold(registered)},
    };
    m_devices += devices;
    // Drops the former choice, so a caller that wants a certain device sets it after this.
    setDevice(PickerDevice::All);
}

void DeviceFilter::setDevice(int id)
{
    const auto found =
        std::find_if(m_devices.cbegin(), m_devices.cend(),
                     [id](const PickerDevice &device) { return device.productId == id; });
    m_device = found == m_devices.cend() ? m_devices.first() : *found;
    // A single "&" in a button's text marks a shortcut key; doubled, it stands for itself.
    // paintEvent() draws the plain label instead.
    setText(QString(m_device.label).replace('&', "&&") + " v");
    setToolTip(plainToolTip(m_device.label));
}

void DeviceFilter::showPopup()
{
    m_search->clear();
    // Clearing an empty field emits no textChanged, so the list is filled explicitly.
    search({});
    // Moves the selection from the row that search() picked to the device in use.
    for (int row = 0; row < m_results->count(); ++row) {
        if (m_results->item(row)->data(Qt::UserRole) == deviceId())
            m_results->setCurrentRow(row);
    }

    const QSize smallest = QSize(360, 320) * dialogScale(this);
    m_popup->resize(smallest.expandedTo({width(), 0}));
    // Opens below the button, or above it if the screen ends too soon: with the button at y = 900,
    // 30 high, and a popup of 320, 930 + 320 passes a bottom of 1050, so the popup starts at 580.
    QPoint corner = mapToGlobal({0, height()});
    if (corner.y() + m_popup->height() > screen()->availableGeometry().bottom())
        corner = mapToGlobal({0, -m_popup->height()});
    m_popup->move(corner);
    m_popup->show();
    m_results->scrollToItem(m_results->currentItem());
    m_search->setFocus();
}

void DeviceFilter::hidePopup()
{
    m_popup->hide();
    setFocus();
}

void DeviceFilter::search(const QString &text)
{
    const QStringList words = searchWords(text);
    m_results->clear();
    for (const PickerDevice &device : std::as_const(m_devices)) {
        if (device.productId != PickerDevice::All && !hasAllWords(device.searchText, words))
            continue;
        auto *const item = new QListWidgetItem(device.label, m_results);
        item->setData(Qt::UserRole, device.productId);
        item->setToolTip(plainToolTip(device.label));
        item->setSizeHint({1, fontMetrics().height() + 6}); // as wide as the list, not wider
    }
    // The first one found: "All devices" is always there.
    m_results->setCurrentRow(m_results->count() > 1 ? 1 : 0);
}

void DeviceFilter::choose()
{
    // Uses the current item, not the one a signal passes, so Return in the search field takes the
    // row that search() selected.
    const QListWidgetItem *const item = m_results->currentItem();
    if (!item)
        return;
    setDevice(item->data(Qt::UserRole).toInt());
    // By the time onChanged runs, the popup is hidden and deviceId() gives the new device.
    hidePopup();
    if (onChanged)
        onChanged();
}

bool DeviceFilter::eventFilter(QObject *watched, QEvent *event)
{
    // The filter is installed on the search field only; events other than key presses count as key
    // 0 and go on to the base class.
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->key() : 0;
    if (key == Qt::Key_Down)
        m_results->setFocus();
    else if (key == Qt::Key_Escape)
        hidePopup();
    else
        return QPushButton::eventFilter(watched, event);
    return true;
}

// Looks like a combo box, whose arrow takes the place of the "v".
void DeviceFilter::paintEvent(QPaintEvent *)
{
    QStyleOptionComboBox option;
    option.initFrom(this);
    option.state.setFlag(QStyle::State_Sunken, isDown());
    const QRect field =
        style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    const int textWidth = field.width() - 2; // the style leaves a pixel at each side
    option.currentText = fontMetrics().elidedText(m_device.label, Qt::ElideRight, textWidth);
    QStylePainter painter(this);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}
