#pragma once

#include "model/i_parameter_catalog.h"
#include "sqlite/database.h"

#include <QHash>
#include <QMap>

// The parameters of known synthesizers, from one database file. What CC pipes show, the names of
// parameters and values, is kept in memory; the long list for the parameter browser is read when it
// is asked for.
//
// A file that is missing or broken makes a catalog as well: errorString() tells why, and it still
// knows the standard RPNs. A catalog is used on one thread at a time.
class ParameterCatalog : public IParameterCatalog
{
public:
    explicit ParameterCatalog(const QString &path);

    // The catalog of the program, for the GUI thread: the newest file there is. Do not keep the
    // reference, since loadFromPath() replaces the catalog.
    static const ParameterCatalog &instance();
    // Opens it on another thread, and then calls `onOpened` on this one unless the receiver is
    // gone. Who needs the catalog before that waits in instance().
    static void openAhead(QObject &receiver, const std::function<void()> &onOpened);
    // Takes another file for the catalog of the program.
    static Result<> loadFromPath(const QString &path);
    // The same in two steps. The first one can take seconds, and any thread may do it.
    static Result<std::shared_ptr<const ParameterCatalog>> openFile(const QString &path);
    static void replaceInstance(const std::shared_ptr<const ParameterCatalog> &catalog);
    static QString updateFolder(); // of downloaded databases

    const QString &databasePath() const { return m_path; }

    std::function<std::shared_ptr<IParameterCatalog>()> pickerCatalogFactory() const override;
    std::optional<Product> productNames(std::uint16_t id) const override;
    std::optional<std::uint16_t> productIdByName(const Product &product) const override;
    QString errorString() const override { return m_error; }
    EnumDefinitionPtr enumForPipe(const pipe_t &pipe) const override;
    QString parameterNameForPipe(const pipe_t &pipe) const override;
    Result<QJsonArray> queryByType(const QString &protocol) const override;
    Result<QJsonArray> queryByTypeAndProduct(const QString &protocol,
                                             std::uint16_t product) const override;

private:
    // 0: several products have the name. No hash table: it would take hours over a million names
    // that a stranger has chosen to be alike for it.
    using ProductIds = QMap<QString, std::uint16_t>;

    Result<> load();
    bool checkDatabase() const;
    bool loadProducts();
    bool loadAliases();
    void loadStandardNames();
    bool loadParameters();
    Result<QJsonArray> queryBindings(const QString &protocol, std::uint16_t product,
                                     const QByteArray &columns) const;

    const QString m_path;
    QHash<std::uint16_t, Product> m_products;
    ProductIds m_idsByName, m_idsByAlias;
    QHash<std::uint32_t, QString> m_parameterNames;       // by Binding::key
    QHash<std::uint32_t, EnumDefinitionPtr> m_valueNames; // by Binding::exactKey
    sqlite::Database m_database;
    QString m_error;
};
