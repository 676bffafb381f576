/*
 * Shows a preset in a grid with its properties and lets the user edit a copy of it before it is
 * inserted. The copy lives in an EditedPreset together with its own undo stack, whose index
 * changes drive the text about the room left and the state of the insert button. Undo, redo and
 * closing first finish an open editor, so that its value counts. On closing, done settles the
 * device's port names, and preset() then hands out the copy.
 */
#include "views/dialogs/insert_preview.h"

#include "base/settings.h"
#include "base/zoom.h"
#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_names.h"
#include "model/dummy_sync.h"
#include "views/grid/pipeline_view.h"
#include "views/properties/properties_pane.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QShortcut>
#include <QSplitter>
#include <QTreeView>
#include <QVBoxLayout>

namespace {

const Setting<QByteArray> savedGeometry{"insertpreviewwindow/geometry"};

} // namespace

// The order of the members matters. The document is built with references to the undo stack and
// the sync, so both come before it; the names refer to the document and come after it. Destruction
// runs the other way round. The provider is set in the body, when all members exist.
struct InsertPreviewWindow::EditedPreset {
    explicit EditedPreset(const PresetContent &preset) : document(preset, undoStack, sync)
    {
        document.setPipeNameProvider(&names);
        document.setAllowedEdits(~PipelineModel::AddEdit);
    }

    DummySync sync;
    QUndoStack undoStack;
    PipelineModel document;
    const SyncedPipeNameProvider names{sync, document};
};

InsertPreviewWindow::InsertPreviewWindow(const PresetContent &preset,
                                         const IModelDataProvider::Insertion &insertion,
                                         const PipelineModel &open, IModelDataProvider &provider,
                                         QWidget *parent)
    : QDialog(parent), m_preset(std::make_shared<EditedPreset>(preset)), m_open(open),
      m_freePipes(insertion.freePipeSlots), m_freeMappings(insertion.freeMappings),
      m_mergesDefaultNames(open.isSynced()), m_grid(new PipelineView),
      m_properties(new PropertiesPane(m_preset->names)), m_room(new QLabel)
{
    setObjectName("InsertPreviewWindow");
    setWindowTitle((insertion.atEnd ? tr("Append %1") : tr("Insert %1")).arg(insertion.title));
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(createViews(provider), 1);
    layout->addWidget(createButtons(insertion.atEnd));
    addShortcut("Ctrl+Z", &QUndoStack::undo);
    addShortcut("Ctrl+Shift+Z", &QUndoStack::redo);

    // The signal comes with each new step, undo and redo, but not for the state at the start,
    // hence the direct call after it.
    connect(&m_preset->undoStack, &QUndoStack::indexChanged, this, &InsertPreviewWindow::showRoom);
    showRoom();
    resize(QSize(960, 600) * dialogScale(this));
    // Comes after resize, so that the scaled 960 x 600 remains when no valid geometry has been
    // saved.
    restoreGeometry(savedGeometry.value());
}

// The views go before the preset that they show.
InsertPreviewWindow::~InsertPreviewWindow()
{
    // Left to the QWidget base, the children would be deleted after the members, when m_preset may
    // already have let go of the document.
    delete m_grid;
    delete m_properties;
}

QWidget *InsertPreviewWindow::createViews(IModelDataProvider &provider)
{
    m_grid->setObjectName("previewGrid");
    m_grid->setAccessibleName(tr("Preset"));
    m_properties->view().setObjectName("previewProperties");
    connect(m_grid, &PipelineView::selectedPipeChanged, this, [this](const QModelIndex &cell) {
        PipelineModel &document = m_preset->document;
        m_properties->model().setPipe(document.getPipeIdAt(cell), &document);
    });
    m_grid->setDocument(&m_preset->document, &provider);

    auto *const views = new QSplitter;
    views->setChildrenCollapsible(false);
    views->addWidget(m_grid);
    views->addWidget(m_properties);
    views->setStretchFactor(0, 1);
    // The pane starts with 340 pixels times the scale, 510 at a scale of 1.5. The grid's 1 is just
    // a token, and its stretch factor gives it the width gained when the window grows.
    views->setSizes({1, qRound(340 * dialogScale(this))});
    return views;
}

QWidget *InsertPreviewWindow::createButtons(bool atEnd)
{
    auto *const buttons = new QDialogButtonBox;
    const auto add = [buttons](const char *name, const QString &text,
                               QDialogButtonBox::ButtonRole role) {
        QPushButton *const button = buttons->addButton(text, role);
        button->setObjectName(name);
        return button;
    };
    const QPushButton *const names =
        add("btnPortNames", tr("Port &Names..."), QDialogButtonBox::ActionRole);
    const QPushButton *const merge =
        add("btnMergePortNames", tr("&Merge Port Names..."), QDialogButtonBox::ActionRole);
    m_insert =
        add("btnInsert", atEnd ? tr("&Append") : tr("&Insert"), QDialogButtonBox::AcceptRole);
    m_insert->setDefault(true);
    add("btnCancel", tr("&Cancel"), QDialogButtonBox::RejectRole);
    // Buttons with the action role trigger neither accepted nor rejected of the box, so these two
    // need connections of their own.
    connect(names, &QPushButton::clicked, this,
            [this] { editPortNames(m_preset->document, this); });
    connect(merge, &QPushButton::clicked, this, &InsertPreviewWindow::mergeNames);
    connect(buttons, &QDialogButtonBox::accepted, this, &InsertPreviewWindow::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &InsertPreviewWindow::reject);

    m_room->setObjectName("lblRoom");
    auto *const end = new QWidget;
    auto *const layout = new QHBoxLayout(end);
    layout->setContentsMargins({});
    layout->addWidget(m_room, 1);
    layout->addWidget(buttons);
    return end;
}

void InsertPreviewWindow::addShortcut(const char *keys, void (QUndoStack::*step)())
{
    connect(new QShortcut(QKeySequence(keys), this), &QShortcut::activated, this, [this, step] {
        // An edit still open becomes a step first, so that undo takes back that edit and not the
        // one before it.
        finishEditing();
        (m_preset->undoStack.*step)();
    });
}

// An open editor's value is not in the preset yet. Leaving the editor is the final edit.
void InsertPreviewWindow::finishEditing()
{
    for (QWidget *const view : std::initializer_list<QWidget *>{m_grid, &m_properties->view()}) {
        // A widget is not its own ancestor, so a view that has the focus itself is left alone, and
        // no focus at all gives false as well.
        if (view->isAncestorOf(QApplication::focusWidget()))
            view->setFocus();
    }
}

void InsertPreviewWindow::showRoom()
{
    const PipelineModel &document = m_preset->document;
    const int pipes = document.getPipes().usedCount() - 1; // without slot 0
    m_room->setText(tr("%1 pipes, %2 mappings; room for %3 and %4.")
                        .arg(pipes)
                        .arg(document.getMappings().countMappings())
                        .arg(m_freePipes)
                        .arg(m_freeMappings));
    // Only pipes decide: with 12 free, a used count of 13 means 12 pipes and still fits. Too many
    // mappings don't disable the button.
    m_insert->setEnabled(pipes <= m_freePipes);
}

void InsertPreviewWindow::mergeNames()
{
    // When this returns false the flag stays as it is, so an earlier merge of default names still
    // counts.
    if (mergePortNames(m_open, m_preset->document, m_mergesDefaultNames, m_choices, this))
        m_hasMergedDefaultNames = m_mergesDefaultNames;
}

void InsertPreviewWindow::done(int result)
{
    // Accepting and cancelling both end here. The open editor is finished before the names are set
    // and before the caller can ask for the preset.
    finishEditing();
    // The device keeps its names, unless the user has chosen others.
    if (!m_hasMergedDefaultNames)
        m_preset->document.setPortNames(DeviceNames, m_open.getPortNames(DeviceNames), false);
    savedGeometry.set(saveGeometry());
    QDialog::done(result);
}

std::shared_ptr<PipelineModel> InsertPreviewWindow::preset() const
{
    // The pointer leads to the document but shares ownership of the whole EditedPreset, so the
    // undo stack and sync that the document refers to live as long as it does.
    return {m_preset, &m_preset->document};
}
