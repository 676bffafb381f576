#pragma once

#include "views/browser/picker_data.h"

#include <QAbstractListModel>
#include <QFutureWatcher>

class IParameterCatalog;

// The parameters of a catalog that fit a search. What it shows is made once for each catalog, on
// another thread; until then it is empty.
class ParameterPickerModel final : public QAbstractListModel
{
    Q_OBJECT

public:
    // Starts that work, so that the first browser need not wait for it.
    static void prepare(const IParameterCatalog &catalog);

    ParameterPickerModel(const IParameterCatalog &catalog, bool ccOnly, QObject *parent = nullptr);

    bool isLoading() const { return !m_snapshot; }
    const PickerSnapshot &snapshot() const { return *m_snapshot; } // not while loading

    // Shows what has all words of the text. `device` is the id of a PickerDevice.
    void setFilter(const QString &text, int device);

    const PickerRow &rowAt(int row) const { return *m_visibleRows[row]; } // lives like the model
    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;

signals:
    void loaded();

private:
    void show(const PickerData &data);

    const bool m_ccOnly;
    QFutureWatcher<PickerData> m_watcher;
    std::shared_ptr<const PickerSnapshot> m_snapshot;
    QVector<const PickerRow *> m_visibleRows;
};
