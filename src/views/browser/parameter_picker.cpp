/*
 * A dialog that narrows the parameters of a catalog by text and device and closes once one binding
 * is chosen. Changes of the text or the device lead to refresh(), which passes both to the model
 * and updates the status line. A click on a protocol button calls chooseBinding() directly, while
 * Return on a row first asks for the protocol with a menu. chooseBinding() accepts a single
 * binding at once and offers several in a second menu. While the model loads, the list and the
 * device controls are disabled.
 */
#include "views/browser/parameter_picker.h"

#include "base/settings.h"
#include "base/zoom.h"
#include "views/browser/binding_delegate.h"
#include "views/browser/device_filter.h"
#include "views/browser/parameter_picker_model.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QPushButton>
#include <QShortcut>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

const Setting<QByteArray> windowGeometry{"parameterpickerwindow/geometry"};

} // namespace

ParameterPicker::ParameterPicker(const IParameterCatalog &catalog, std::uint16_t device,
                                 bool ccOnly, QWidget *parent, bool startWithRpns)
    : QDialog(parent), m_model(new ParameterPickerModel(catalog, ccOnly, this)),
      m_search(new QLineEdit), m_deviceFilter(new DeviceFilter), m_clearDevice(new QToolButton),
      m_results(new QListView), m_status(new QLabel)
{
    setWindowTitle(tr("Parameter Browser"));
    setMinimumSize(QSize(480, 320) * dialogScale(this));
    resize(QSize(740, 520) * dialogScale(this));
    layOutControls();
    nameControls();
    showModel();
    connectControls();

    // The registered parameters win over a device that is passed as well.
    const int firstDevice = startWithRpns ? PickerDevice::Registered
                            : device == 0 ? PickerDevice::All
                                          : device;
    // May run long after the constructor, so it holds firstDevice by value. setDevices() goes back
    // to all devices, so setDevice() must follow it; neither calls onChanged, hence the refresh().
    const auto showCatalog = [this, firstDevice] {
        m_deviceFilter->setDevices(m_model->snapshot().devices);
        m_deviceFilter->setDevice(firstDevice);
        refresh();
    };
    connect(m_model, &ParameterPickerModel::loaded, this, showCatalog);
    // A model whose data was ready at construction emits no loaded(), so its devices are shown
    // here. Otherwise refresh() only disables the controls and shows the loading text.
    if (m_model->isLoading())
        refresh();
    else
        showCatalog();
    // Comes after the default size, which a saved geometry or the parent's window replaces.
    restoreWindowGeometry();
}

void ParameterPicker::layOutControls()
{
    auto *const deviceRow = new QHBoxLayout;
    deviceRow->addWidget(new QLabel(tr("Device:")));
    deviceRow->addWidget(m_deviceFilter, 1);
    deviceRow->addWidget(m_clearDevice);
    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Cancel);
    // Return in the search field does not cancel.
    buttons->button(QDialogButtonBox::Cancel)->setAutoDefault(false);
    connect(buttons, &QDialogButtonBox::rejected, this, &ParameterPicker::reject);

    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(m_search);
    layout->addLayout(deviceRow);
    layout->addWidget(m_results, 1);
    layout->addWidget(m_status);
    layout->addWidget(buttons);
    m_search->setFocus();
}

void ParameterPicker::nameControls()
{
    m_search->setObjectName("parameterSearch");
    m_search->setPlaceholderText(tr("Search parameters, synths, manufacturers..."));
    m_search->setClearButtonEnabled(true);
    m_clearDevice->setObjectName("clearDevice");
    m_clearDevice->setText("x");
    m_clearDevice->setToolTip(tr("Clear device filter"));
    m_clearDevice->setAccessibleName(m_clearDevice->toolTip());
    m_results->setObjectName("parameterResults");
    m_results->setAccessibleName(tr("Parameters; press Enter to choose a protocol"));
    m_status->setObjectName("parameterStatus");
    m_status->setTextFormat(Qt::PlainText);
    m_status->setWordWrap(true);
}

void ParameterPicker::showModel()
{
    auto *const delegate = new BindingDelegate(*m_model, *m_results);
    // The click came from the mouse, so a menu that is still needed opens at the cursor.
    delegate->onChoose = [this](const PickerRow &row, const QString &protocol) {
        chooseBinding(row, protocol, QCursor::pos());
    };
    m_results->setModel(m_model);
    m_results->setItemDelegate(delegate);
    // Without tracking, the delegate would get moves only while a mouse button is held, and
    // hovering would not repaint its buttons.
    m_results->setMouseTracking(true);
    // Holds because the delegate's sizeHint() does not depend on the row; the view can then
    // measure one item for all.
    m_results->setUniformItemSizes(true);
    m_results->setEditTriggers(QListView::NoEditTriggers);
    m_results->setVerticalScrollMode(QListView::ScrollPerPixel);
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter}) {
        auto *const shortcut = new QShortcut(key, m_results);
        // Works only while the list itself has the focus, so Return in the search field keeps its
        // own meaning.
        shortcut->setContext(Qt::WidgetShortcut);
        connect(shortcut, &QShortcut::activated, this, &ParameterPicker::showProtocolMenu);
    }
}

void ParameterPicker::connectControls()
{
    // Each keystroke starts the 100 ms again, so the rows are filtered once the typing pauses.
    m_typing.setSingleShot(true);
    m_typing.setInterval(100);
    connect(m_search, &QLineEdit::textChanged, &m_typing, qOverload<>(&QTimer::start));
    connect(&m_typing, &QTimer::timeout, this, &ParameterPicker::refresh);
    // Return does not wait for the timer, and moves the focus to the list, where the next Return
    // opens the protocol menu.
    connect(m_search, &QLineEdit::returnPressed, this, [this] {
        refresh();
        m_results->setFocus();
    });
    m_deviceFilter->onChanged = [this] { refresh(); };
    connect(m_clearDevice, &QToolButton::clicked, this, [this] {
        m_deviceFilter->setDevice(PickerDevice::All);
        refresh();
    });
}

void ParameterPicker::refresh()
{
    // Whoever calls this, a pending timer would only repeat the same work.
    m_typing.stop();
    const bool isLoaded = !m_model->isLoading();
    const int device = m_deviceFilter->deviceId();
    m_deviceFilter->setEnabled(isLoaded);
    m_clearDevice->setEnabled(isLoaded && device != PickerDevice::All);
    m_results->setEnabled(isLoaded);
    if (!isLoaded) {
        m_status->setText(tr("Loading parameters..."));
        return;
    }
    m_model->setFilter(m_search->text(), device);
    // setFilter() resets the model, which loses the current row. Without rows index(0) is invalid,
    // and nothing is current.
    m_results->setCurrentIndex(m_model->index(0));

    const int count = m_model->rowCount();
    QString status = count > 0 ? tr("%1 parameters").arg(count) : tr("No matching parameters");
    // The error is that of the snapshot, not of this search, so the notice can also follow a count
    // of found parameters.
    if (!m_model->snapshot().errorText.isEmpty() && device != PickerDevice::Registered)
        status += " — " + tr("Synth catalog unavailable. Choose Registered Parameters (RPN) for "
                             "standard controls.");
    m_status->setText(status);
}

void ParameterPicker::showProtocolMenu()
{
    const QModelIndex current = m_results->currentIndex();
    if (!current.isValid())
        return;
    // The lower left corner of the row in global coordinates, kept for a second menu, which then
    // opens at the same place.
    const QPoint place =
        m_results->viewport()->mapToGlobal(m_results->visualRect(current).bottomLeft());
    const PickerRow &row = m_model->rowAt(current.row());
    Choices choices;
    for (const QString &protocol : bindingProtocols(row)) {
        // The row may be captured by reference, as it lives like the model, which the dialog owns.
        // The protocol is copied, because its list is gone when the menu calls this.
        const auto choose = [this, &row, protocol, place] { chooseBinding(row, protocol, place); };
        choices.append({protocol, choose});
    }
    showMenu("protocolMenu", choices, place);
}

void ParameterPicker::chooseBinding(const PickerRow &row, const QString &protocol,
                                    const QPoint &menuPlace)
{
    Choices choices;
    for (const QJsonObject &binding : row.bindings) {
        if (binding["type"] != protocol)
            continue;
        const QString msb = QString::number(binding["msb"].toInt()),
                      lsb = QString::number(binding["lsb"].toInt()),
                      resolution = binding["resolution"].toString();
        // Copies the binding, since a menu may call this after chooseBinding() has returned. It is
        // stored before accept(), so that chosenBinding() is set when exec() returns.
        const auto choose = [this, binding] {
            m_chosenBinding = binding;
            accept();
        };
        choices.append({QString("%1 %2:%3 (%4)").arg(protocol, msb, lsb, resolution), choose});
    }
    // There is at least one choice, as the protocols offered come from the row's own bindings;
    // showMenu() relies on that for its first action.
    if (choices.size() == 1)
        choices.first().choose();
    else
        showMenu("bindingMenu", choices, menuPlace);
}

void ParameterPicker::showMenu(const char *name, const Choices &choices, const QPoint &place)
{
    // popup() returns at once, so the menu cannot live on the stack; it deletes itself when it
    // closes.
    auto *const menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->setObjectName(name);
    for (const Choice &choice : choices)
        menu->addAction(choice.text, this, choice.choose);
    // With the first entry active, Return is enough to take it.
    menu->setActiveAction(menu->actions().first());
    menu->popup(place);
}

void ParameterPicker::done(int result)
{
    // accept() and reject() both pass through here, so the geometry is saved however the dialog
    // ends.
    windowGeometry.set(saveGeometry());
    QDialog::done(result);
}

void ParameterPicker::restoreWindowGeometry()
{
    // Fails when nothing usable is saved. A dialog without a parent then keeps its default size;
    // otherwise it takes 80% of the parent's window, 800 x 640 for 1000 x 800, and is centered on
    // it. The resize must come first, because rect() is used for centering.
    if (restoreGeometry(windowGeometry.value()) || !parentWidget())
        return;
    const QRect window = parentWidget()->window()->frameGeometry();
    resize(window.size() * 0.8);
    move(window.center() - rect().center());
}
