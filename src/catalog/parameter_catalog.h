#pragma once

#include "model/i_parameter_catalog.h"
#include "sqlite/database.h"

#include <QHash>

// The parameters of known synthesizers, from one database file. Whatever comes with each CC pipe is
// in memory; the long list for the parameter browser is read when it is asked for.
//
// A file that is missing or broken makes a catalog as well: errorString() tells why, and it still
// knows the standard RPNs. A catalog is used on one thread at a time.
class ParameterCatalog : public IParameterCatalog
{
public:
    explicit ParameterCatalog(const QString &path);

    // The catalog of the program, for the GUI thread. The first call opens the newest file there
    // is. Nobody keeps the reference: loadFromPath() replaces it.
    static const ParameterCatalog &instance();
    // Takes another file for the catalog of the program. False, with an error, when it is no good.
    static bool loadFromPath(const QString &path, QString &error);
    static QString updateFolder(); // of downloaded databases

    const QString &databasePath() const { return m_path; }

    std::function<std::shared_ptr<IParameterCatalog>()> pickerCatalogFactory() const override;
    bool productNames(std::uint16_t id, Product &product) const override;
    bool productIdByName(const Product &product, std::uint16_t &id) const override;
    QString errorString() const override { return m_error; }
    EnumDefinitionPtr enumForPipe(const pipe_t &pipe) const override;
    QString parameterNameForPipe(const pipe_t &pipe) const override;
    QJsonArray queryByType(const QString &protocol, QString *error = nullptr) const override;
    QJsonArray queryByTypeAndProduct(const QString &protocol, std::uint16_t product,
                                     QString *error = nullptr) const override;

private:
    using ProductIds = QHash<QString, std::uint16_t>; // 0: several products have the name

    QString load(); // returns what went wrong
    bool checkDatabase() const;
    bool loadProducts();
    bool loadAliases();
    void loadStandardNames();
    void loadParameters();
    QJsonArray queryBindings(const QString &protocol, std::uint16_t product,
                             const QByteArray &columns, QString *error) const;

    const QString m_path;
    QHash<std::uint16_t, Product> m_products;
    ProductIds m_idsByName, m_idsByAlias;
    QHash<std::uint32_t, QString> m_parameterNames;       // by Binding::key
    QHash<std::uint32_t, EnumDefinitionPtr> m_valueNames; // by Binding::exactKey
    sqlite::Database m_database;
    QString m_error;
};
