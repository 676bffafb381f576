/*
 * Opens a parameter database read-only, checks it and reads its products and aliases into memory.
 * The constructor does all of this, so a catalog is either complete or has an error, an empty
 * product list and the standard RPN names. The order in load() matters: the checks come before the
 * data is read, and the products before the aliases that refer to them.
 */
#include "catalog/parameter_catalog.h"

#include "base/search_fold.h"

#include <QFileInfo>

#include <algorithm>

using sqlite::Database;
using sqlite::Statement;

namespace {

constexpr int maxProduct = 2047; // a CC pipe has 11 bits for its product

// A query for no rows, which fails when the database lacks a column that the browser reads.
constexpr char readNoBindings[] =
    "SELECT p.id,p.parameter_id,p.product_id,p.manufacturer_name,p.product_name,p.section,"
    "p.parameter_name,p.parameter_description,p.parameter_notes,p.orientation,p.type,p.msb,p.lsb,"
    "p.resolution,p.min_value,p.max_value,p.default_value,p.channel,p.update_on,"
    "p.always_emit_select,p.always_emit_both_values,p.always_emit_end,p.usage_raw,p.usage_status,"
    "p.source_path,p.source_line,s.text "
    "FROM parameter_picker p LEFT JOIN search_index s ON s.binding_id=p.id LIMIT 0";

// A query that ends, unless the list for the browser does not.
constexpr char countBindings[] = "SELECT count(*)>=0 FROM parameter_picker p "
                                 "LEFT JOIN search_index s ON s.binding_id=p.id";

QString lookupKey(const IParameterCatalog::Product &product)
{
    // The zero character keeps the two parts apart: "AB" with "C" and "A" with "BC" would
    // otherwise share a key.
    return searchFold(product.manufacturer) + QChar(0) + searchFold(product.name);
}

// A name that two products share gets the id 0, and so finds neither.
void addId(QMap<QString, std::uint16_t> &ids, const IParameterCatalog::Product &product,
           std::uint16_t id)
{
    const QString key = lookupKey(product);
    // The same id may come again without harm. If ids 3 and 8 share a name, it gets 0, and a
    // further 3 or 9 differs from 0 and leaves it there.
    const bool isTaken = ids.contains(key) && ids[key] != id;
    ids[key] = isTaken ? 0 : id;
}

} // namespace

ParameterCatalog::ParameterCatalog(const QString &path)
    : m_path(path.isEmpty() ? path : QFileInfo(path).absoluteFilePath())
{
    // Comes first, so that these names are there even if the file cannot be loaded, and
    // loadParameters can add to them.
    loadStandardNames();
    const Result<> loaded = load();
    if (loaded)
        return;
    // The parameter and value names need no clearing: loadParameters is the last step and stores
    // its results only when it succeeds.
    m_error = loaded.error();
    m_database.close();
    m_products.clear();
    m_idsByName.clear();
    m_idsByAlias.clear();
}

std::function<std::shared_ptr<IParameterCatalog>()> ParameterCatalog::pickerCatalogFactory() const
{
    // Captures the path and not `this`, so the factory may outlive this catalog. Each call opens a
    // connection of its own, which another thread can then use.
    return [path = m_path] { return std::make_shared<ParameterCatalog>(path); };
}

std::optional<IParameterCatalog::Product> ParameterCatalog::productNames(std::uint16_t id) const
{
    return m_products.contains(id) ? std::optional(m_products[id]) : std::nullopt;
}

std::optional<std::uint16_t> ParameterCatalog::productIdByName(const Product &product) const
{
    const QString key = lookupKey(product);
    // Aliases count only where no product has the name itself.
    const std::uint16_t id = m_idsByName.value(key, m_idsByAlias.value(key));
    // 0 means an unknown name or a shared one. A shared product name does not fall back on the
    // aliases, because its key is present with the value 0.
    return id != 0 ? std::optional(id) : std::nullopt;
}

Result<> ParameterCatalog::load()
{
    // With an empty path the database stays closed, which the next test reports.
    if (!m_path.isEmpty())
        m_database = Database(m_path, Database::Access::ReadOnly);
    if (!m_database.isOpen())
        return failed("Parameter catalog is unavailable.");
    // The transaction stays open, so that later queries see the file as it was checked.
    if (!m_database.execute("BEGIN"))
        return failed("Cannot open parameter catalog read transaction.");
    // SQLite takes its snapshot at the first read after BEGIN, which is in checkDatabase. The
    // chain stops at the first step that fails.
    if (!checkDatabase() || !loadProducts() || !loadAliases() || !loadParameters())
        return failed("Parameter catalog has an invalid schema, ID range, or data.");
    return {};
}

bool ParameterCatalog::checkDatabase() const
{
    const struct {
        const char *sql;
        QStringList answer; // the first column
    } checks[] = {
        {"SELECT value FROM metadata WHERE key='schema_version'", {"1"} },
        {"PRAGMA user_version",                                   {"1"} },
        {readNoBindings,                                          {}    },
        {countBindings,                                           {"1"} },
        {"PRAGMA foreign_key_check",                              {}    },
        {"PRAGMA quick_check",                                    {"ok"}},
    };
    return std::all_of(std::begin(checks), std::end(checks), [this](const auto &check) {
        Statement row(m_database, check.sql);
        QStringList answer;
        while (row.next())
            answer << row.text(0);
        // A failed statement gives no rows either, so an empty answer counts only if the statement
        // ran to its end. That is what makes readNoBindings a test for missing columns.
        return row.isDone() && answer == check.answer;
    });
}

bool ParameterCatalog::loadProducts()
{
    Statement row(m_database, "SELECT p.id,m.name,p.name "
                              "FROM products p JOIN manufacturers m ON m.id=p.manufacturer_id");
    while (row.next()) {
        const qint64 id = row.integer(0);
        const Product product{row.text(1), row.text(2)};
        // Products beyond the range are left out without failing the catalog, whereas an id below
        // 1, an empty name or a repeated id rejects it. Both limits are tested before the id is
        // narrowed to 16 bits.
        if (id > maxProduct)
            continue;
        if (id < 1 || product.manufacturer.isEmpty() || product.name.isEmpty() ||
            m_products.contains(id))
            return false;
        m_products.insert(id, product);
        addId(m_idsByName, product, id);
    }
    return row.isDone() && !m_products.isEmpty();
}

// An alias is another product name, or "manufacturer/product".
bool ParameterCatalog::loadAliases()
{
    Statement row(m_database, "SELECT product_id,alias FROM product_aliases");
    while (row.next()) {
        const qint64 id = row.integer(0);
        const QString alias = row.text(1);
        if (id > maxProduct)
            continue;
        // Products above the limit were skipped just before, so an id that is missing here belongs
        // to no loaded product.
        if (id < 1 || !m_products.contains(id))
            return false;
        // "Maker/Synth" names the product "Synth" of "Maker". Without a slash, or with one at the
        // very start, the whole alias is a name under the product's own manufacturer. "Maker/"
        // leaves the name empty and is rejected.
        const int slash = alias.indexOf('/');
        const Product named = slash > 0 ? Product{alias.left(slash), alias.mid(slash + 1)}
                                        : Product{m_products[id].manufacturer, alias};
        if (named.name.isEmpty())
            return false;
        addId(m_idsByAlias, named, id);
    }
    return row.isDone();
}
