#pragma once

#include <QDialog>
#include <QJsonObject>

class IParameterCatalog;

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
    QJsonObject m_chosenBinding;
};
