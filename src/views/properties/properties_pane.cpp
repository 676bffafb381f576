#include "views/properties/properties_pane.h"

#include "base/finish_editing.h"
#include "base/settings.h"
#include "model/pipes/kind_table.h"
#include "views/empty_hint.h"
#include "views/grid/pipe_icon.h"
#include "views/properties/param_delegate.h"
#include "views/properties/pipe_preview.h"

#include <QDataStream>
#include <QHeaderView>
#include <QLabel>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QSplitter>
#include <QToolBar>
#include <QTreeView>
#include <QVBoxLayout>

using namespace property;

namespace {

const Setting<QByteArray> previewSection{"previewSection"};

// What a view remembers of its rows, whatever their places are.
struct ViewState {
    // No bytes read as zeros: a pipe that is shown first begins at its first parameter.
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

// What the names below `parent` need, also those of mappings that are folded away.
int widestName(const QTreeView &view, const QModelIndex &parent = {})
{
    int widest = 0;
    for (int row = 0; row < view.model()->rowCount(parent); ++row) {
        const QModelIndex name = view.model()->index(row, NameColumn, parent);
        widest = std::max({widest, view.sizeHintForIndex(name).width(), widestName(view, name)});
    }
    return widest + view.indentation();
}

QTreeView *makeTable(PipeModel &model)
{
    auto *const view = new QTreeView;
    view->setObjectName("propertiesView");
    view->setAccessibleName(PropertiesPane::tr("Properties"));
    view->setModel(&model);
    view->setItemDelegate(new ParamDelegate(view));
    view->setUniformRowHeights(true);
    view->setIndentation(view->fontMetrics().height());
    view->setTextElideMode(Qt::ElideMiddle); // many a long name differs at its end alone
    QHeaderView &header = *view->header();
    header.setStretchLastSection(false);
    header.setSectionResizeMode(ValueColumn, QHeaderView::Stretch);
    header.setSectionResizeMode(MapColumn, QHeaderView::ResizeToContents);
    showWhileEmpty(*view, PropertiesPane::tr("Select a pipe to see its parameters here."));
    return view;
}

} // namespace

PropertiesPane::PropertiesPane(const IPipeNameProvider &names, QWidget *parent)
    : QWidget(parent), m_model(names), m_splitter(new QSplitter(Qt::Vertical)),
      m_view(makeTable(m_model)), m_heading(new QWidget), m_sign(new QLabel), m_name(new QLabel),
      m_actions(new QToolBar)
{
    setFocusProxy(m_view);
    layOut();

    connect(m_splitter, &QSplitter::splitterMoved, this, [this] { m_isPreviewResized = true; });
    connect(m_view->header(), &QHeaderView::sectionResized, this,
            [this](int column, int, int width) {
                if (column == NameColumn && !m_isFitting)
                    m_chosenNameWidth = width;
            });
    connect(&m_model, &PipeModel::modelAboutToBeReset, this, [this] { m_stateBefore = state(); });
    connect(&m_model, &PipeModel::pipeShown, this, &PropertiesPane::onPipeShown);
    // Only mappings come as single rows. The user wants to see a new one.
    connect(&m_model, &PipeModel::rowsInserted, m_view, &QTreeView::expand);
    connect(&m_model, &PipeModel::rowsInserted, this, &PropertiesPane::fitNames);
    connect(&m_model, &PipeModel::dataChanged, this, &PropertiesPane::onPipeChanged);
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

void PropertiesPane::layOut()
{
    QFont bold;
    bold.setBold(true);
    m_name->setFont(bold);
    m_name->setObjectName("pipeName");
    const int space = fontMetrics().height() / 4;
    auto *const heading = new QHBoxLayout(m_heading);
    heading->setContentsMargins(0, 0, 0, space);
    heading->addWidget(m_sign);
    heading->addWidget(m_name, 1);
    heading->addWidget(m_actions);
    m_actions->hide();
    m_heading->hide();

    m_splitter->setChildrenCollapsible(false);
    m_splitter->addWidget(m_view);
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(m_heading);
    layout->addWidget(m_splitter, 1);
}

void PropertiesPane::onPipeShown(bool isAnother)
{
    // The choice of a controller can change the kind of its pipe.
    if (isAnother || m_model.record().kind() != m_previewedKind)
        replacePreview();
    if (!isAnother)
        restoreState(m_stateBefore);
    showActions(m_model.actions());
    m_heading->setVisible(m_model.pipeIndex() != 0);
    onPipeChanged();
}

// The button of an action that has just run keeps the focus.
void PropertiesPane::showActions(const QStringList &labels)
{
    if (labels == m_actionLabels)
        return;
    m_actionLabels = labels;
    const QList<QAction *> formerActions = m_actions->actions();
    for (QAction *const action : formerActions)
        action->deleteLater(); // It may be the one that runs.
    m_actions->clear();
    QWidget *lastTabStop = m_view;
    for (const QString &label : labels) {
        QAction *const action = m_actions->addAction(label, &m_model, [this, label] {
            finishEditing();
            m_model.runAction(label);
        });
        QWidget *const button = m_actions->widgetForAction(action);
        button->setFocusPolicy(Qt::TabFocus);
        setTabOrder(std::exchange(lastTabStop, button), button);
    }
    m_actions->setVisible(!labels.isEmpty());
}

// A parameter can change the sign and the name of its pipe, and the names of other parameters.
void PropertiesPane::onPipeChanged()
{
    const pipe_t &pipe = m_model.record();
    const double signScale = fontMetrics().height() / 20.0; // a line and a half
    m_sign->setPixmap(pipeSign(pipe, signScale, devicePixelRatioF()));
    m_name->setText(getPipeDisplayName(pipe));
    if (m_preview)
        m_preview->setPipe(pipe);
    fitNames();
}

void PropertiesPane::setNameWidth(int width)
{
    m_chosenNameWidth = width;
    fitNames();
}

// Most pipes get the same third of the pane, so that the values stay in their place.
void PropertiesPane::fitNames()
{
    const int needed = widestName(*m_view) + fontMetrics().averageCharWidth();
    const QScopedValueRollback fitting(m_isFitting, true);
    m_view->setColumnWidth(NameColumn, m_chosenNameWidth > 0
                                           ? m_chosenNameWidth
                                           : std::clamp(needed, width() / 3, width() * 3 / 5));
}

void PropertiesPane::resizeEvent(QResizeEvent *event)
{
    QWidget::resizeEvent(event);
    fitNames();
}

void PropertiesPane::replacePreview()
{
    removePreview();
    m_previewedKind = m_model.record().kind();
    m_preview = createPipePreview(m_model.record());
    if (!m_preview)
        return;
    m_preview->setMinimumHeight(6 * fontMetrics().height()); // a low pane needs its rows more
    m_splitter->addWidget(m_preview);
    if (!m_splitter->restoreState(previewSection.value()))
        m_splitter->setSizes({2 * height(), height()}); // in proportion: the preview gets a third
}

void PropertiesPane::removePreview()
{
    if (m_preview && std::exchange(m_isPreviewResized, false))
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
