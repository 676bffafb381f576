#pragma once

#include "core/result.h"
#include "engine/pipe.h"
#include "model/enum_definition.h"

#include <QJsonArray>
#include <QString>

#include <functional>
#include <memory>
#include <optional>

struct PickerCache;

// The synthesizer parameters that CC, RPN and NRPN pipes can address.
class IParameterCatalog
{
public:
    struct Product {
        QString manufacturer, name;
    };

    // So many letters of a name are shown. Tens of thousands would take a second to draw, and
    // their tool tip would cover the screen.
    static constexpr int longestShown = 500;

    virtual ~IParameterCatalog() = default;

    // Makes another catalog of the same data, for use on another thread; empty when there is no
    // way.
    virtual std::function<std::shared_ptr<IParameterCatalog>()> pickerCatalogFactory() const
    {
        return {};
    }
    virtual std::optional<Product> productNames(std::uint16_t id) const = 0;
    // None for a name that no product has, or several.
    virtual std::optional<std::uint16_t> productIdByName(const Product &product) const = 0;
    virtual QString errorString() const = 0; // why the catalog knows no products; else empty
    virtual EnumDefinitionPtr enumForPipe(const pipe_t &) const { return {}; }
    virtual QString parameterNameForPipe(const pipe_t &) const { return {}; }
    // Binding objects of one protocol: "CC", "NRPN" or "RPN".
    virtual Result<QJsonArray> queryByType(const QString &protocol) const
    {
        return queryByTypeAndProduct(protocol, 0);
    }
    virtual Result<QJsonArray> queryByTypeAndProduct(const QString &protocol,
                                                     std::uint16_t product) const = 0; // 0: all

    mutable std::shared_ptr<PickerCache> pickerCache; // belongs to the parameter browser
};
