#include "views/properties/properties_pane.h"

#include "base/settings.h"
#include "views/properties/param_delegate.h"
#include "views/properties/pipe_preview.h"

#include <QDataStream>
#include <QHeaderView>
#include <QScrollBar>
#include <QSplitter>
#include <QToolBar>
#include <QTreeView>
#include <QVBoxLayout>

using namespace property;

namespace {

const Setting<QByteArray> previewSection{"previewSection"};
constexpr int nameLetters = 18; // that the first column has room for at first

// What a view remembers of its rows, whatever their places are.
struct ViewState {
    explicit ViewState(const QByteArray &bytes)
    {
        QDataStream stream(bytes);
        stream >> openParams >> column >> param >> mapping >> scrollPosition;
    }
    explicit ViewState(const QTreeView &view)
    {
        for (int row = 0; row < view.model()->rowCount(); ++row) {
            const QModelIndex index = view.model()->index(row, NameColumn);
            if (view.isExpanded(index))
                openParams << index.data(ParamIdRole).toInt();
        }
        const QModelIndex current = view.currentIndex();
        const bool isMapping = current.parent().isValid();
        column = current.column();
        param = (isMapping ? current.parent() : current).data(ParamIdRole).toInt();
        mapping =
            isMapping ? current.data(MappingInfoRole).value<MidiMappings::param_info_t>().id : 0;
        scrollPosition = view.verticalScrollBar()->value();
    }
    QByteArray bytes() const
    {
        QByteArray bytes;
        QDataStream stream(&bytes, QIODevice::WriteOnly);
        stream << openParams << column << param << mapping << scrollPosition;
        return bytes;
    }

    QVector<int> openParams;
    int column = -1; // of the current cell; -1: none
    int param = 0;
    quint16 mapping = 0; // its number when the current row is one
    int scrollPosition = 0;
};

// The row of a mapping below its parameter, or else the parameter's.
QModelIndex rowOfMapping(const QModelIndex &paramRow, quint16 mapping)
{
    const QAbstractItemModel *const model = paramRow.model();
    for (int row = 0; mapping != 0 && row < model->rowCount(paramRow); ++row) {
        const QModelIndex index = model->index(row, NameColumn, paramRow);
        if (index.data(MappingInfoRole).value<MidiMappings::param_info_t>().id == mapping)
            return index;
    }
    return paramRow;
}

QTreeView *makeTable(PipeModel &model)
{
    auto *const view = new QTreeView;
    view->setObjectName("propertiesView");
    view->setAccessibleName(PropertiesPane::tr("Properties"));
    view->setModel(&model);
    view->setItemDelegate(new ParamDelegate(view));
    view->setUniformRowHeights(true);
    view->setTextElideMode(Qt::ElideMiddle); // many a long name differs at its end alone
    QHeaderView &header = *view->header();
    header.setStretchLastSection(false);
    header.setSectionResizeMode(ValueColumn, QHeaderView::Stretch);
    header.setSectionResizeMode(MapColumn, QHeaderView::ResizeToContents);
    header.resizeSection(NameColumn, nameLetters * view->fontMetrics().averageCharWidth());
    return view;
}

} // namespace

PropertiesPane::PropertiesPane(const IPipeNameProvider &names, QWidget *parent)
    : QWidget(parent), m_model(names), m_splitter(new QSplitter(Qt::Vertical)),
      m_view(makeTable(m_model)), m_actions(new QToolBar)
{
    setFocusProxy(m_view);

    m_splitter->setChildrenCollapsible(false);
    m_splitter->addWidget(m_view);
    m_splitter->setStretchFactor(0, 1); // the table gets what the preview does not need
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(m_actions);
    layout->addWidget(m_splitter);
    m_actions->hide();

    connect(&m_model, &PipeModel::modelAboutToBeReset, this, [this] { m_stateBefore = state(); });
    connect(&m_model, &PipeModel::pipeShown, this, &PropertiesPane::onPipeShown);
    // Only mappings come as single rows. The user wants to see a new one.
    connect(&m_model, &PipeModel::rowsInserted, m_view, &QTreeView::expand);
    connect(&m_model, &PipeModel::dataChanged, this, [this] {
        if (m_preview)
            m_preview->setPipe(m_model.record());
    });
    connect(&m_model, &PipeModel::previewResetRequested, this, [this] {
        if (m_preview)
            m_preview->reset();
    });
}

PropertiesPane::~PropertiesPane()
{
    removePreview();
    delete m_splitter; // the view goes before its model
}

void PropertiesPane::onPipeShown(bool isAnother)
{
    if (isAnother)
        replacePreview();
    else
        restoreState(m_stateBefore);
    m_actions->clear();
    const QStringList actions = m_model.actions();
    for (const QString &label : actions)
        m_actions->addAction(label, &m_model, [this, label] { m_model.runAction(label); });
    m_actions->setVisible(!actions.isEmpty());
}

void PropertiesPane::replacePreview()
{
    removePreview();
    m_preview = createPipePreview(m_model.record(), nullptr);
    if (!m_preview)
        return;
    m_splitter->addWidget(m_preview);
    if (!m_splitter->restoreState(previewSection.value()))
        m_splitter->setSizes({height(), 0}); // no higher than it has to be
}

void PropertiesPane::removePreview()
{
    if (m_preview)
        previewSection.set(m_splitter->saveState());
    delete m_preview;
}

QByteArray PropertiesPane::state() const { return ViewState(*m_view).bytes(); }

void PropertiesPane::restoreState(const QByteArray &bytes)
{
    const ViewState state(bytes);
    for (int row = 0; row < m_model.rowCount(); ++row) {
        const QModelIndex index = m_model.index(row, NameColumn);
        m_view->setExpanded(index, state.openParams.contains(index.data(ParamIdRole).toInt()));
    }
    QModelIndex current = state.column < 0 ? QModelIndex() : m_model.indexOfParam(state.param);
    if (!current.isValid() && m_model.focusParam() != -1)
        current = m_model.indexOfParam(m_model.focusParam());
    if (current.isValid())
        m_view->setCurrentIndex(rowOfMapping(current, state.mapping)
                                    .siblingAtColumn(std::max<int>(state.column, NameColumn)));
    m_view->doItemsLayout();
    m_view->verticalScrollBar()->setValue(state.scrollPosition);
}
