#pragma once

#include "engine/pipe.h"
#include "model/pipes/edit_values.h"

#include <QJsonArray>
#include <QString>

#include <functional>
#include <memory>

struct PickerCache;

// The synthesizer parameters that CC, RPN and NRPN pipes can address.
class IParameterCatalog
{
public:
    struct Product {
        QString manufacturer, name;
    };

    virtual ~IParameterCatalog() = default;

    // Makes another catalog of the same data, for use on another thread; empty when there is no
    // way.
    virtual std::function<std::shared_ptr<IParameterCatalog>()> pickerCatalogFactory() const
    {
        return {};
    }
    virtual bool productNames(std::uint16_t id, Product &product) const = 0;
    virtual bool productIdByName(const Product &product, std::uint16_t &id) const = 0;
    virtual QString errorString() const = 0;
    virtual EnumDefinitionPtr enumForPipe(const pipe_t &) const { return {}; }
    virtual QString parameterNameForPipe(const pipe_t &) const { return {}; }
    // Binding objects of one protocol: "CC", "NRPN" or "RPN". An error text that is given is
    // cleared.
    virtual QJsonArray queryByType(const QString &protocol, QString *error = nullptr) const
    {
        return queryByTypeAndProduct(protocol, 0, error);
    }
    virtual QJsonArray queryByTypeAndProduct(const QString &protocol, std::uint16_t product,
                                             QString *error = nullptr) const = 0;

    mutable std::shared_ptr<PickerCache> pickerCache; // belongs to the parameter browser
};
