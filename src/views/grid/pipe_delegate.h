#pragma once

#include <QStyledItemDelegate>

class IPipeContext;

// Paints the cells of the grid: pictures of pipes with their states, comments, and the last row.
class PipeDelegate : public QStyledItemDelegate
{
    Q_OBJECT

public:
    explicit PipeDelegate(QObject *parent);

    static QSize cellSize(); // of a pipe

    // Gives the names in the labels of pipes. Must be set while there is anything to paint.
    void setContext(const IPipeContext *context) { m_context = context; }

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                          const QModelIndex &index) const override;
    void setEditorData(QWidget *editor, const QModelIndex &index) const override;
    void setModelData(QWidget *editor, QAbstractItemModel *model,
                      const QModelIndex &index) const override;
    void updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                              const QModelIndex &index) const override;
    bool eventFilter(QObject *editor, QEvent *event) override;

signals:
    void commentCut(const QString &notice);

private:
    const IPipeContext *m_context = nullptr;
};
