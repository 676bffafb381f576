#pragma once

#include "engine/pipe.h"
#include "model/i_pipe_name_provider.h"

#include <QAbstractItemView>
#include <QPersistentModelIndex>
#include <QPointer>
#include <QStyledItemDelegate>

class PipelineModel;

// Edits and paints the cells of the properties table, whose model is a PipeModel. While an editor
// is open, each change goes to the model as a preview; closing it makes one final edit, and Escape
// puts the first value back.
class ParamDelegate : public QStyledItemDelegate
{
    Q_OBJECT

public:
    explicit ParamDelegate(QAbstractItemView *view);

    // The pipe whose free ports the port editor offers.
    void setPipe(pipe_id_t id, const PipelineModel *document, const IPipeNameProvider *names);
    // The cell whose edit the model applies at the moment: its button is drawn at rest.
    void setApplyingIndex(const QModelIndex &index) { m_applyingIndex = index; }
    // False again as soon as closeEditor() is emitted.
    bool isEditorOpen() const { return m_openEditor; }

    static constexpr char selectText[] = QT_TR_NOOP("Select..."); // opens the parameter browser
    // Which button of that cell of the map column is under the mouse: 0, 1, or -1 for none.
    int mappingButtonAt(const QModelIndex &index) const;

private:
    QAbstractItemView *view() const { return static_cast<QAbstractItemView *>(parent()); }

    pipe_id_t m_pipe = 0;
    QPointer<const PipelineModel> m_document;
    const IPipeNameProvider *m_names = nullptr;
    QPersistentModelIndex m_applyingIndex;
    QPointer<QWidget> m_openEditor;
};
