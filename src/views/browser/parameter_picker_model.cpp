/*
 * Has the browser's data made once for each catalog and serves a filtered part of it as a list.
 * The catalog keeps the future, so later models share its result. A model takes one of the two
 * snapshots, and its visible rows are pointers into that snapshot, which m_snapshot keeps alive.
 */
#include "views/browser/parameter_picker_model.h"

#include "base/plain_tool_tip.h"
#include "model/i_parameter_catalog.h"

#include <QtConcurrent>

struct PickerCache {
    QFuture<PickerData> data;
};

namespace {

// Wraps data that is already there, so the constructor treats both ways of making it alike.
QFuture<PickerData> finishedFuture(const PickerData &data)
{
    QFutureInterface<PickerData> promise;
    promise.reportStarted();
    promise.reportFinished(&data);
    return promise.future();
}

} // namespace

void ParameterPickerModel::prepare(const IParameterCatalog &catalog)
{
    if (catalog.pickerCache)
        return;
    // A catalog is used on one thread only, so the other one gets a catalog of its own.
    const auto makeCatalog = catalog.pickerCatalogFactory();
    // The factory is captured by value, as the other thread may run after prepare() has returned.
    // Without a factory the data is made right here, and the caller waits for it.
    catalog.pickerCache = std::make_shared<PickerCache>(PickerCache{
        makeCatalog ? QtConcurrent::run([makeCatalog] { return makePickerData(*makeCatalog()); })
                    : finishedFuture(makePickerData(catalog))});
}

ParameterPickerModel::ParameterPickerModel(const IParameterCatalog &catalog, bool ccOnly,
                                           QObject *parent)
    : QAbstractListModel(parent), m_ccOnly(ccOnly)
{
    prepare(catalog);
    const QFuture<PickerData> data = catalog.pickerCache->data;
    // In this case loaded() is not emitted, since nobody can be connected yet; the creator asks
    // isLoading() instead.
    if (data.isFinished()) {
        show(data.result());
        return;
    }
    connect(&m_watcher, &QFutureWatcherBase::finished, this, [this] {
        show(m_watcher.result());
        emit loaded();
    });
    // Set after the connection, so that the end of the work cannot be missed.
    m_watcher.setFuture(data);
}

void ParameterPickerModel::show(const PickerData &data)
{
    // Must precede setFilter(), which does nothing while there is no snapshot.
    m_snapshot = m_ccOnly ? data.ccOnly : data.full;
    setFilter({}, PickerDevice::All);
}

void ParameterPickerModel::setFilter(const QString &text, int device)
{
    if (isLoading())
        return;
    // The two special ids are no products: "registered" switches to the separate RPN rows, and
    // "all" shows the other rows without a check of the product.
    const bool showsRpns = device == PickerDevice::Registered;
    const bool showsProduct = !showsRpns && device != PickerDevice::All;
    const QStringList words = searchWords(text);
    beginResetModel();
    m_visibleRows.clear();
    for (const PickerRow &row : showsRpns ? m_snapshot->rpnRows : m_snapshot->rows) {
        // Stores the address of a row in the constant snapshot, not of a copy, so it stays valid
        // across later filters.
        if ((!showsProduct || row.productId == device) && hasAllWords(row.searchText, words))
            m_visibleRows.append(&row);
    }
    endResetModel();
}

int ParameterPickerModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : m_visibleRows.size();
}

QVariant ParameterPickerModel::data(const QModelIndex &index, int role) const
{
    if (!checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    const PickerRow &row = rowAt(index.row());
    switch (role) {
    case Qt::DisplayRole:
        return row.parameterName;
    case Qt::ToolTipRole:
        return plainToolTip(QStringList{row.parameterName, row.manufacturerName, row.productName,
                                        row.section, row.protocolLabel}
                                .join('\n'));
    case Qt::AccessibleTextRole:
        return QStringList{row.parameterName, row.manufacturerName, row.productName,
                           row.protocolLabel}
            .join(", ");
    default:
        return {};
    }
}
