// The bindings as JSON objects, for the parameter browser.

#include "catalog/binding.h"
#include "catalog/parameter_catalog.h"
#include "catalog/standard_rpn.h"
#include "engine/kinds/cc_pipes.h"

#include <QJsonObject>

using sqlite::Statement;

namespace {

// Turns the current row into one JSON object. The names must stand in the order of the statement's
// columns, as each value is fetched by its index.
QJsonObject bindingObject(const Statement &row, const QStringList &columns)
{
    QJsonObject binding;
    for (int column = 0; column < columns.size(); ++column)
        binding[columns[column]] = QJsonValue::fromVariant(row.value(column));

    // Pipes count all values in 14 bits, and a 7-bit MSB is the upper half of them.
    const int resolution = Binding::resolutionFromText(binding["resolution"].toString());
    // With "7_msb" a maximum of 127 becomes 127 * 128 = 16256 and a default of 64 becomes 8192;
    // with "14" a maximum of 127 stays 127. The raw "_value" members keep the numbers of the
    // database.
    const double step = resolution == cc_value_settings_t::SevenBitMSB ? 128 : 1;
    binding["zentrix_resolution"] = resolution;
    // A limit that is NULL in the database stays null here, since toInt() would turn it into a
    // real value of 0.
    for (const char *limit : {"min", "max", "default"}) {
        const QJsonValue value = binding[QString("%1_value").arg(limit)];
        binding[QString("zentrix_%1").arg(limit)] =
            value.isNull() ? QJsonValue() : value.toInt() * step;
    }
    binding["origin"] = "database";
    return binding;
}

} // namespace

// Product 0 lifts the product filter. The columns are listed one by one, which leaves out others
// of the view, such as source_line.
Result<QJsonArray> ParameterCatalog::queryByType(const QString &protocol) const
{
    return queryBindings(protocol, 0,
                         "p.id,p.parameter_id,p.product_id,p.manufacturer_name,p.product_name,"
                         "p.section,p.parameter_name,p.type,p.msb,p.lsb,p.resolution,p.min_value,"
                         "p.max_value,p.default_value,p.channel,p.update_on,p.always_emit_select,"
                         "p.always_emit_both_values,p.always_emit_end");
}

// Gives the view's full set of columns; product 0 selects all products here, too.
Result<QJsonArray> ParameterCatalog::queryByTypeAndProduct(const QString &protocol,
                                                           std::uint16_t product) const
{
    return queryBindings(protocol, product, "p.*");
}

// The columns become part of the SQL text, so callers pass constants, while protocol and product
// are bound as values. Protocol names are compared with their case: "cc" is an error.
Result<QJsonArray> ParameterCatalog::queryBindings(const QString &protocol, std::uint16_t product,
                                                   const QByteArray &columns) const
{
    // Answered ahead of the check for an open database, so these bindings are there without a
    // file. The product is not looked at.
    if (protocol == "RPN")
        return standardRpnBindings();
    if (protocol != "CC" && protocol != "NRPN")
        return failed("Unknown parameter protocol.");
    if (!m_database.isOpen())
        return failed(m_error);

    // The left joins keep bindings that have no search text or aliases. Aliases are grouped by
    // product before the join; otherwise a product with six of them would give each binding six
    // times. The ID comes last in the order, to settle equal names.
    Statement row(
        m_database,
        "SELECT " + columns +
            ",s.text AS search_text,a.aliases AS product_aliases "
            "FROM parameter_picker p LEFT JOIN search_index s ON s.binding_id=p.id "
            "LEFT JOIN (SELECT product_id,group_concat(alias,char(10)) AS aliases "
            "FROM product_aliases GROUP BY product_id) a ON a.product_id=p.product_id "
            "WHERE p.type=?1 AND p.product_id BETWEEN 1 AND 2047 "
            "AND (?2=0 OR p.product_id=?2) "
            "ORDER BY p.manufacturer_name,p.product_name,p.section,p.parameter_name,p.id");
    if (!row.isValid())
        return failed("Cannot query parameter catalog bindings.");
    row.bind(1, protocol);
    row.bind(2, product);
    QStringList names;
    for (int column = 0; column < row.columnCount(); ++column)
        names << row.columnName(column);
    QJsonArray bindings;
    while (row.next())
        bindings.append(bindingObject(row, names));
    // next() also returns false when a step fails. Without this check, a list cut short would pass
    // for a complete one.
    if (!row.isDone())
        return failed("Cannot finish parameter catalog query.");
    return bindings;
}
