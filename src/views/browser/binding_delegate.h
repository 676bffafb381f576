#pragma once

#include <QStyledItemDelegate>

#include <functional>

class ParameterPickerModel;
class QListView;
struct PickerRow;

// Draws the parameters of the browser: names, addresses, and a button for each protocol.
class BindingDelegate final : public QStyledItemDelegate
{
    Q_OBJECT

public:
    // `results` is the view that shows the model.
    BindingDelegate(const ParameterPickerModel &model, QListView &results);

    // Called for a click on a button.
    std::function<void(const PickerRow &row, const QString &protocol)> onChoose;

    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;

protected:
    bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                     const QModelIndex &index) override;

private:
    const ParameterPickerModel &m_model;
    QListView &m_results;
    QPersistentModelIndex m_pressedIndex;
    int m_pressedButton = -1;
};
