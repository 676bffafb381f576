/*
 * Puts one pipe into a fresh document, model and tree view, so that a test can click cells, open
 * their editors and read back what was stored. Call init() before each test, then show(), and only
 * then the other methods, which rely on the objects that these two set up.
 */
#pragma once

#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"
#include "views/properties/param_delegate.h"
#include "views/properties/pipe_model.h"

#include <QTest>
#include <QTreeView>

// The parameters of a pipe in a view, for tests that edit them there
struct ShownPipe {
    void init()
    {
        // Old objects go before what they use: the view, then the model, the document and last the
        // undo stack.
        m_view.reset();
        m_model = std::make_unique<PipeModel>(m_names);
        m_document.reset();
        m_undo = std::make_unique<QUndoStack>();
        m_document = std::make_unique<PipelineModel>(*m_undo, m_sync);
        m_view = std::make_unique<QTreeView>();
        m_view->setModel(m_model.get());
        // A view doesn't own its delegate; the parent deletes it.
        m_view->setItemDelegate(new ParamDelegate(m_view.get()));
        m_view->resize(400, 500);
        m_view->show();
        QVERIFY(QTest::qWaitForWindowActive(m_view.get()));
    }
    void show(const pipe_t &record)
    {
        QModelIndex place = m_document->addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
        if (record.kind() != kind::input)
            place = m_document->addNewPipe({record, {}, {}}, m_document->index(0, 1), false);
        // Adding the pipes must not count among the undo steps of the test.
        m_undo->clear();
        m_model->setPipe(m_document->getPipeIdAt(place), m_document.get());
    }
    void show(const char *kind) { show(*pipeFromTypeName(kind)); }
    QModelIndex cell(ParamIndex param, property::Column column = property::ValueColumn) const
    {
        return m_model->indexOfParam(param).siblingAtColumn(column);
    }
    QPoint placeOf(const QModelIndex &index) const
    {
        // The index needs a visible row; an empty rectangle would give the point (8, 8).
        return m_view->visualRect(index).topLeft() + QPoint(8, 8);
    }
    void click(const QModelIndex &index)
    {
        QTest::mouseClick(m_view->viewport(), Qt::LeftButton, {}, placeOf(index));
    }
    template <typename Editor = QWidget> Editor *open(ParamIndex param)
    {
        click(cell(param));
        // Null if the click opened no editor, or one of another type.
        return qobject_cast<Editor *>(m_view->indexWidget(cell(param)));
    }
    pipe_t pipe() const { return m_document->getPipeById(m_model->pipeIndex()); }
    int stored(ParamIndex param) const { return static_cast<int>(pipe_get_param(pipe(), param)); }

    // Declared so that destruction follows the order in init().
    DummySync m_sync;
    BasePipeNameProvider m_names;
    std::unique_ptr<QUndoStack> m_undo;
    std::unique_ptr<PipelineModel> m_document;
    std::unique_ptr<PipeModel> m_model;
    std::unique_ptr<QTreeView> m_view;
};
