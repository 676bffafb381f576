#pragma once

#include <QStyledItemDelegate>
#include <QTimer>

class PipeModel;
class QTreeView;
struct ParamButton;

// Edits and paints the cells of the properties table, whose model is a PipeModel. While an editor
// is open, each change goes to the model as a preview; closing it makes one final edit, and Escape
// takes the previews back. Cells with buttons and check boxes work by mouse and by keys.
class ParamDelegate : public QStyledItemDelegate
{
    Q_OBJECT

public:
    explicit ParamDelegate(QTreeView *view);

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    bool helpEvent(QHelpEvent *event, QAbstractItemView *view, const QStyleOptionViewItem &option,
                   const QModelIndex &index) override;

    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                          const QModelIndex &index) const override;
    void setEditorData(QWidget *editor, const QModelIndex &index) const override;
    void setModelData(QWidget *editor, QAbstractItemModel *model,
                      const QModelIndex &index) const override;

    bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                     const QModelIndex &index) override;
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    // What is entered in the open editor
    struct Edit {
        QVariant original;         // the value that Escape gives back
        QVariant before;           // the record before the previews, if there are any
        bool isTyped = false;      // The text is a value, be it the one that was shown already.
        bool isTakenOver = false;  // A part has become a step before others edited the preset.
        QString shownBeforeOthers; // what the cell showed then; null after the next entry
    };

    PipeModel &model() const;
    void commitAs(int role, QWidget *editor);
    void takeOver(QWidget *editor);
    void takeOverEntry(QWidget *editor, const QModelIndex &index);
    void renewUntouched(QWidget *editor);
    bool isChangedByOthers(const QModelIndex &index) const;

    void edit(const QModelIndex &index);
    void press(const QModelIndex &index, const QPoint &position);
    void release(const QPoint &position);
    void click(const QModelIndex &index, const ParamButton &button);

    bool pressKey(const QKeyEvent &key);
    void releaseKey(const QKeyEvent &key);
    bool moveAcross(int step);
    void useCurrentCell();
    bool clickButtonNamed(const QString &key);

    QTreeView &m_view;
    QTimer m_keyRelease;             // runs from the release of a key that holds a button
    int m_commitRole = Qt::EditRole; // what the commit under way is to the model
    mutable Edit m_edit;             // Qt wants createEditor() and others to be const.
};
