// What the catalog knows about a pipe: the names of its parameter and of that parameter's values.

#include "catalog/binding.h"
#include "catalog/parameter_catalog.h"
#include "catalog/standard_rpn.h"

#include <set>

using sqlite::Statement;

namespace {

QString shownName(const Statement &row, int column)
{
    return row.text(column).left(IParameterCatalog::longestShown);
}

// The value names by enumeration id. One bad entry spoils its enumeration. Here, too, hash tables
// could take hours.
QMap<qint64, EnumDefinitionPtr> readEnumerations(const sqlite::Database &database)
{
    // The position in the list is stored as the kind, so the order must follow the enumeration. An
    // unknown text gives -1 and spoils the entry.
    static const QStringList kinds = {"point", "discrete", "continuous"}; // EnumDefinition::Kind
    constexpr qint64 maxValue = 16383;

    QMap<qint64, EnumDefinitionPtr> enumerations;
    std::set<qint64> spoilt;
    Statement row(database, "SELECT v.enum_id,v.value_min,v.value_max,v.kind,v.label "
                            "FROM enum_values v JOIN enums e ON e.id=v.enum_id "
                            "WHERE e.parse_status='valid' ORDER BY v.enum_id,v.value_min");
    // The rows are sorted by enumeration, so `current` belongs to the id of the row at hand. The
    // map shares the object, which later rows go on filling.
    std::shared_ptr<EnumDefinition> current;
    while (row.next()) {
        const qint64 id = row.integer(0), minimum = row.integer(1), maximum = row.integer(2);
        const int kind = kinds.indexOf(row.text(3));
        const QString label = shownName(row, 4);
        if (!enumerations.contains(id)) {
            current = std::make_shared<EnumDefinition>();
            enumerations.insert(id, current);
        }
        std::vector<EnumDefinition::Entry> &entries = current->entries;
        // Ranges must ascend without overlap, but gaps are allowed: after 0 to 63 the next may
        // start at 64 or 70, not at 60.
        const int lowest = entries.empty() ? 0 : entries.back().maximum + 1;
        if (minimum < lowest || maximum < minimum || maximum > maxValue || label.isEmpty() ||
            kind < 0 || (kind == EnumDefinition::Point && minimum != maximum))
            spoilt.insert(id);
        else
            entries.push_back({static_cast<int>(minimum), static_cast<int>(maximum), kind, label});
    }
    // Removed only after the loop. Removed earlier, a spoilt enumeration would start afresh with
    // its next row and pass as valid.
    for (const qint64 id : spoilt)
        enumerations.remove(id);
    return row.isDone() ? enumerations : QMap<qint64, EnumDefinitionPtr>();
}

} // namespace

void ParameterCatalog::loadStandardNames()
{
    for (const QJsonValue &parameter : standardRpnBindings()) {
        // key() leaves the resolution out for RPNs, so the last 0 has no effect.
        const Binding binding{0, Binding::RPN, parameter["msb"].toInt(), parameter["lsb"].toInt(),
                              0};
        m_parameterNames.insert(binding.key(), parameter["parameter_name"].toString());
    }
}

// Without these names the catalog is still of use, unless they have used up what it is given.
bool ParameterCatalog::loadParameters()
{
    const auto enumerations = readEnumerations(m_database);
    // Work goes on in copies, which replace the members only after the last row. A read that
    // breaks off leaves just the standard names.
    auto names = m_parameterNames;
    auto valueNames = m_valueNames;
    Statement row(m_database, "SELECT p.product_id,b.type,b.msb,b.lsb,b.resolution,"
                              "p.parameter_name,b.enum_id "
                              "FROM bindings b JOIN parameters p ON p.id=b.parameter_id "
                              "WHERE p.product_id BETWEEN 1 AND 2047");
    while (row.next()) {
        const auto number = [&row](int column) { return static_cast<int>(row.integer(column)); };
        const Binding binding{number(0), Binding::protocolFromText(row.text(1)), number(2),
                              number(3), Binding::resolutionFromText(row.text(4))};
        names.insert(binding.key(), shownName(row, 5));
        // An address that two parameters share gets no value names: they could be the wrong ones.
        const std::uint32_t key = binding.exactKey();
        // The first row for an address brings its value names; a second finds the key and replaces
        // them with null, and so does a third. A first row without value names blocks later ones
        // in the same way. An enumeration that was spoilt or not valid also gives null.
        const bool hasNames = !row.value(6).isNull() && !valueNames.contains(key);
        valueNames.insert(key, hasNames ? enumerations.value(row.integer(6)) : nullptr);
    }
    // Tested before isDone, because this failure rejects the whole catalog, while other read
    // errors only cost the names.
    if (m_database.hasReachedLimits())
        return false;
    if (row.isDone()) {
        m_parameterNames = names;
        m_valueNames = valueNames;
    }
    return true;
}

QString ParameterCatalog::parameterNameForPipe(const pipe_t &pipe) const
{
    std::optional<Binding> binding = Binding::ofPipe(pipe);
    if (!binding)
        return {};
    const QString name = m_parameterNames.value(binding->key());
    // The product's own name comes first. Only an RPN is looked up again, as product 0: RPN 0/0 of
    // product 12 gets the standard name if that product has none for it.
    if (!name.isEmpty() || binding->protocol != Binding::RPN)
        return name;
    binding->product = 0;
    return m_parameterNames.value(binding->key());
}

EnumDefinitionPtr ParameterCatalog::enumForPipe(const pipe_t &pipe) const
{
    const std::optional<Binding> binding = Binding::ofPipe(pipe);
    // The resolution is part of this key, so a 7-bit pipe does not get the value names of a 14-bit
    // binding. There is no second lookup with product 0, as value names are stored only for
    // products 1 to 2047.
    return binding ? m_valueNames.value(binding->exactKey()) : nullptr;
}
