#pragma once

#include <QListView>

// The list of shared presets. Its busy row and its error row never become current or selected.
class PresetgardenListView final : public QListView
{
    Q_OBJECT

public:
    explicit PresetgardenListView(QWidget *parent = nullptr);

    QModelIndex indexAt(const QPoint &position) const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &index,
                                                         const QEvent *event) const override;
    void resizeEvent(QResizeEvent *event) override;
};
