/*
 * Turns the bindings of a catalog into the rows and devices that the browser shows.
 * readParameters() groups bindings by parameter in sorted order, addRow() makes a row from those
 * of certain protocols, and devicesOf() collects the products of the finished rows. Search texts
 * are folded here in advance and typed text is folded by searchWords(), so hasAllWords() needs
 * only a plain substring test.
 */
#include "views/browser/picker_data.h"

#include "base/search_fold.h"
#include "engine/kinds/cc_value_settings.h"
#include "model/i_parameter_catalog.h"

#include <QCoreApplication>
#include <QHash>
#include <QSet>

#include <algorithm>
#include <map>

namespace {

// All parameters of the catalog, in the order of the browser. They have no texts for searches yet.
using Parameters = std::multimap<QString, PickerRow>;

// Both at once: a query that fails leaves the parameters of the other protocols usable.
struct Reading {
    Parameters parameters;
    QString errorText; // of the last query that failed
};

QString addressLabel(const QJsonObject &binding)
{
    using Settings = cc_value_settings_t;
    const QString protocol = binding["type"].toString();
    const int msb = binding["msb"].toInt(), lsb = binding["lsb"].toInt();
    const int resolution = binding["zentrix_resolution"].toInt();
    // The number after "#" joins both halves, 7 bits each: MSB 1 and LSB 20 give 1 * 128 + 20 =
    // 148.
    if (protocol != "CC")
        return QCoreApplication::translate("ParameterPicker", "%1 MSB %2, LSB %3 (#%4)")
            .arg(protocol)
            .arg(msb)
            .arg(lsb)
            .arg(msb * 128 + lsb);
    if (resolution == Settings::FourteenBit)
        return QCoreApplication::translate("ParameterPicker", "CC MSB %1, LSB %2")
            .arg(msb)
            .arg(lsb);
    // A 7-bit controller has one number, taken from the LSB field only if the resolution says so.
    return QString("CC %1").arg(resolution == Settings::SevenBitLSB ? lsb : msb);
}

// Called for the first binding of a parameter only, so names that differ in later ones are not
// seen. addRow() fills in the label and the search text.
PickerRow parameterOf(const QJsonObject &binding)
{
    return {
        .parameterName = binding["parameter_name"].toString(),
        .manufacturerName = binding["manufacturer_name"].toString(),
        .productName = binding["product_name"].toString(),
        .section = binding["section"].toString(),
        .productId = binding["product_id"].toInt(),
        .standard = binding["origin"] == "standard_rpn",
    };
}

// Bindings with the same identity become one row. The colon keeps the numbers apart: product 1
// with parameter 23 gives "db:1:23", product 12 with parameter 3 "db:12:3".
QString identity(const QJsonObject &binding)
{
    if (binding["origin"] == "standard_rpn")
        return binding["standard_key"].toString();
    return QString("db:%1:%2")
        .arg(binding["product_id"].toInt())
        .arg(binding["parameter_id"].toInt());
}

Reading readParameters(const IParameterCatalog &catalog)
{
    Reading reading;
    // Points into the multimap, whose elements stay in place when others are inserted.
    QHash<QString, PickerRow *> known;
    // This order is also that of the bindings in a row, and so of its labels and buttons.
    for (const char *protocol : {"CC", "NRPN", "RPN"}) {
        const Result<QJsonArray> bindings = catalog.queryByType(protocol);
        if (!bindings) {
            reading.errorText = bindings.error();
            continue;
        }
        for (const QJsonValue &value : *bindings) {
            const QJsonObject binding = value.toObject();
            // A reference to the slot in the hash, which is null for a new identity, so the
            // assignment below also registers the parameter.
            PickerRow *&parameter = known[identity(binding)];
            if (!parameter) {
                const PickerRow row = parameterOf(binding);
                const QStringList order = {row.parameterName, row.manufacturerName, row.productName,
                                           row.section};
                // Sorts by parameter name, then manufacturer, product and section. Different
                // parameters with equal keys are all kept, as this is a multimap.
                const QString sortKey = searchFold(order.join(QChar(0x1f)));
                parameter = &reading.parameters.emplace(sortKey, row)->second;
            }
            parameter->bindings.append(binding);
        }
    }
    return reading;
}

// Adds the parameter as far as it can be set by these protocols.
void addRow(QVector<PickerRow> &rows, PickerRow parameter, const QStringList &protocols)
{
    // The parameter was passed by value, so removing bindings leaves the original whole for the
    // next call.
    QVector<QJsonObject> &bindings = parameter.bindings;
    const auto isOther = [&protocols](const QJsonObject &binding) {
        return !protocols.contains(binding["type"].toString());
    };
    bindings.erase(std::remove_if(bindings.begin(), bindings.end(), isOther), bindings.end());
    // Hence each row has at least one binding, which first() relies on here and in devicesOf().
    if (bindings.isEmpty())
        return;

    QStringList labels,
        texts = {parameter.parameterName, parameter.manufacturerName, parameter.productName,
                 parameter.section, bindings.first()["product_aliases"].toString()};
    for (const QJsonObject &binding : std::as_const(bindings)) {
        labels << addressLabel(binding);
        texts << binding["search_text"].toString() << binding["type"].toString();
    }
    parameter.protocolLabel = labels.join("   |   ");
    texts << parameter.protocolLabel;
    std::transform(texts.begin(), texts.end(), texts.begin(), searchFold);
    // A search word contains no space, so it cannot match across the end of one text and the start
    // of the next.
    parameter.searchText = texts.join(' ');

    // Cuts the texts only after the search text is made, so words beyond the cut are still found.
    for (QString *const shown :
         {&parameter.parameterName, &parameter.manufacturerName, &parameter.productName,
          &parameter.section, &parameter.protocolLabel})
        shown->truncate(IParameterCatalog::longestShown);
    rows.append(parameter);
}

QVector<PickerDevice> devicesOf(const QVector<PickerRow> &rows)
{
    QSet<int> known;
    std::multimap<QString, PickerDevice> sorted;
    for (const PickerRow &row : rows) {
        // Standard parameters belong to no device; of the others, the first row of a product
        // stands for it.
        if (row.standard || known.contains(row.productId))
            continue;
        known.insert(row.productId);
        const QString label = row.manufacturerName + " / " + row.productName;
        const QString aliases = row.bindings.first()["product_aliases"].toString();
        // Sorted by the folded label. Two products with the same label both stay, told apart by
        // their ids.
        sorted.insert({
            searchFold(label), {row.productId, label, searchFold(label + ' ' + aliases)}
        });
    }
    QVector<PickerDevice> devices;
    for (const auto &[sortKey, device] : sorted)
        devices.append(device);
    return devices;
}

} // namespace

PickerData makePickerData(const IParameterCatalog &catalog)
{
    const auto [parameters, errorText] = readParameters(catalog);
    PickerSnapshot full, ccOnly;
    full.errorText = ccOnly.errorText = errorText;
    for (const auto &[sortKey, parameter] : parameters) {
        // A parameter with CC and RPN bindings appears in both lists, each time with only the
        // bindings that belong there.
        addRow(full.rows, parameter, {"CC", "NRPN"});
        addRow(full.rpnRows, parameter, {"RPN"});
        // The snapshot for CC gets no RPN rows, so its list of registered parameters is empty.
        addRow(ccOnly.rows, parameter, {"CC"});
    }
    // Made from these rows only, so a product that has nothing but RPNs is not offered as a
    // device.
    full.devices = devicesOf(full.rows);
    ccOnly.devices = devicesOf(ccOnly.rows);
    return {std::make_shared<const PickerSnapshot>(full),
            std::make_shared<const PickerSnapshot>(ccOnly)};
}

// Keeps the order of first appearance: CC, CC, NRPN gives CC, NRPN. The delegate uses the
// positions as button numbers when it paints and when it handles clicks, so the order must be the
// same on each call.
QStringList bindingProtocols(const PickerRow &row)
{
    QStringList protocols;
    for (const QJsonObject &binding : row.bindings)
        protocols << binding["type"].toString();
    protocols.removeDuplicates();
    return protocols;
}

QStringList searchWords(const QString &text)
{
    // Empty or blank text gives no words at all.
    return searchFold(text).simplified().split(' ', Qt::SkipEmptyParts);
}

bool hasAllWords(const QString &searchText, const QStringList &words)
{
    // True for an empty list, so an empty search shows everything. Words may stand in any order
    // and match inside longer ones: "cut" finds "cutoff".
    return std::all_of(words.begin(), words.end(),
                       [&](const QString &word) { return searchText.contains(word); });
}
