#pragma once

#include <QDialog>
#include <QJsonObject>
#include <QTimer>

#include <functional>

class DeviceFilter;
class IParameterCatalog;
class ParameterPickerModel;
class QLabel;
class QLineEdit;
class QListView;
class QToolButton;
struct PickerRow;

// The parameter browser: the user looks for a parameter of a synthesizer and chooses one of the
// controllers, NRPNs or RPNs that set it.
class ParameterPicker final : public QDialog
{
    Q_OBJECT

public:
    // Shows the parameters of `device` first (0: of all), or the registered ones.
    ParameterPicker(const IParameterCatalog &catalog, std::uint16_t device, bool ccOnly,
                    QWidget *parent, bool startWithRpns = false);

    // What exec() accepted; pipeFromCatalogBinding makes a pipe of it.
    const QJsonObject &chosenBinding() const { return m_chosenBinding; }

    void done(int result) override;

private:
    struct Choice {
        QString text;
        std::function<void()> choose;
    };
    using Choices = QVector<Choice>;

    void layOutControls();
    void nameControls();
    void showModel();
    void connectControls();
    void refresh();
    void showProtocolMenu();
    // Asks with a menu at this place when the parameter has several bindings of the protocol.
    void chooseBinding(const PickerRow &row, const QString &protocol, const QPoint &menuPlace);
    void showMenu(const char *name, const Choices &choices, const QPoint &place);
    void restoreWindowGeometry();

    ParameterPickerModel *m_model;
    QLineEdit *m_search;
    DeviceFilter *m_deviceFilter;
    QToolButton *m_clearDevice;
    QListView *m_results;
    QLabel *m_status;
    QTimer m_typing;
    QJsonObject m_chosenBinding;
};
