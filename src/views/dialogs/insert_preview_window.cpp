/*
 * Previews a preset before insertion, with its description above the grid if it has one, and lets
 * the user edit a copy. Each change of the copy's undo index updates two labels: the room left,
 * which also decides whether inserting is possible, and the number of the open preset's port names
 * that would change. Name dialogs work on the same copy and are counted for the usage record.
 * Closing the window settles the device's names, records the counts and saves the geometry;
 * preset() hands out the copy, which can outlive the window.
 */
#include "views/dialogs/insert_preview_window.h"

#include "base/finish_editing.h"
#include "base/settings.h"
#include "base/usage.h"
#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_name_provider.h"
#include "model/dummy_sync.h"
#include "views/description/pg_description_browser.h"
#include "views/dialogs/port_name_widgets.h"
#include "views/grid/pipeline_view.h"
#include "views/properties/properties_pane.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QShortcut>
#include <QSplitter>
#include <QTreeView>
#include <QVBoxLayout>

namespace {

const Setting<QByteArray> savedGeometry{"insertpreviewwindow/geometry"};
constexpr int propertiesLetters = 56; // that their table has room for at first

// How many of the names that ports have got are others in `after`.
int changedNames(const PortNames &before, const PortNames &after)
{
    // A port that had no name doesn't count: "Bass" turned into "Lead" adds 1, an empty name
    // turned into "Lead" adds 0.
    int count = 0;
    for (int i = 0; i < namedPortCount; ++i)
        count += !before[i].isEmpty() && before[i] != after[i];
    return count;
}

// Returns the views themselves when there is no description, otherwise a splitter that has taken
// them over. The caller adds just the returned widget to its layout.
QWidget *withDescription(QWidget *views, const IModelDataProvider::Description &description)
{
    constexpr int heightAtFirst = 150;
    if (description.html.isEmpty())
        return views;
    auto *const text = new PGDescriptionBrowser;
    text->setObjectName("previewDescription");
    text->setImage(description.image);
    text->setHtml(description.html);

    auto *const both = new QSplitter(Qt::Vertical);
    both->setChildrenCollapsible(false);
    both->addWidget(text);
    both->addWidget(views);
    both->setStretchFactor(1, 1);
    both->setSizes({heightAtFirst, 1});
    return both;
}

} // namespace

// The document refers to the sync and the undo stack, and the names refer to the document, so each
// is declared after what it needs. On destruction the document is gone before the undo stack.
struct InsertPreviewWindow::EditedPreset {
    explicit EditedPreset(const PresetContent &preset) : document(preset, undoStack, sync)
    {
        document.setAllowedEdits(~PipelineModel::AddEdit);
    }

    DummySync sync;
    QUndoStack undoStack;
    PipelineModel document;
    const SyncedPipeNameProvider names{document};
};

InsertPreviewWindow::InsertPreviewWindow(const PresetContent &preset,
                                         const IModelDataProvider::Insertion &insertion,
                                         const PipelineModel &open, IModelDataProvider &provider,
                                         QWidget *parent)
    : QDialog(parent), m_preset(std::make_shared<EditedPreset>(preset)), m_open(open),
      m_freePipes(insertion.freePipeSlots), m_freeMappings(insertion.freeMappings),
      m_mergesDefaultNames(open.isSynced()), m_isShared(!insertion.description.html.isEmpty()),
      m_grid(new PipelineView), m_properties(new PropertiesPane(m_preset->names)),
      m_room(new QLabel), m_nameChanges(new QLabel)
{
    // Done before createViews, so that the views get a document that already has the catalog
    // source of the open preset.
    m_preset->document.setCatalogSource(open.catalogSource());
    setObjectName("InsertPreviewWindow");
    setWindowTitle((insertion.atEnd ? tr("Append %1") : tr("Insert %1")).arg(insertion.title));
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(withDescription(createViews(provider), insertion.description), 1);
    layout->addLayout(layOutEnd(insertion.atEnd));
    m_insert->setDefault(true);
    addShortcut("Ctrl+Z", &QUndoStack::undo);
    addShortcut("Ctrl+Shift+Z", &QUndoStack::redo);

    connect(&m_preset->undoStack, &QUndoStack::indexChanged, this, &InsertPreviewWindow::showRoom);
    connect(&m_preset->undoStack, &QUndoStack::indexChanged, this,
            &InsertPreviewWindow::showNameChanges);
    showRoom();
    m_insert->setFocus(); // In the grid, Enter would open the comment in the first row.
    showNameChanges();
    // Without valid saved geometry the window takes 80% of its parent's size, 1200 x 800 for 1500
    // x 1000. With no parent either, the layout decides.
    if (!restoreGeometry(savedGeometry.value()) && parent)
        resize(parent->size() * 0.8);
}

// The views go before the preset that they show, and its undo stack reports even its own end.
InsertPreviewWindow::~InsertPreviewWindow()
{
    // This window's connections last until its QObject base is destroyed, which is after m_preset
    // is released. A signal from the dying stack would have showRoom read a document that is
    // already destroyed.
    m_preset->undoStack.disconnect(this);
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
    // The properties name the port whose name is to be edited; the button for names goes the same
    // way with port 0.
    connect(&m_properties->model(), &PipeModel::editPortNameRequested, this,
            &InsertPreviewWindow::editNamesFrom);
    m_grid->setDocument(&m_preset->document, &provider);

    auto *const views = new QSplitter;
    views->setChildrenCollapsible(false);
    views->addWidget(m_grid);
    views->addWidget(m_properties);
    views->setStretchFactor(0, 1);
    // The width follows the font: letters of 7 pixels on average make 392 pixels. Later growth of
    // the window goes to the grid.
    views->setSizes({1, propertiesLetters * fontMetrics().averageCharWidth()});
    return views;
}

QPushButton *InsertPreviewWindow::createButton(const char *name, const QString &text,
                                               void (InsertPreviewWindow::*click)())
{
    auto *const button = new QPushButton(text);
    button->setObjectName(name);
    // The click is connected here for buttons inside and outside the button box. The box only
    // places its two, and its own accepted and rejected must stay unconnected, or one click would
    // close the window twice.
    connect(button, &QPushButton::clicked, this, click);
    return button;
}

QLayout *InsertPreviewWindow::layOutEnd(bool atEnd)
{
    m_room->setObjectName("lblRoom");
    m_nameChanges->setObjectName("lblNameChanges");
    m_room->setMargin(fontMetrics().height() / 4);
    m_insert = createButton("btnInsert", atEnd ? tr("&Append") : tr("&Insert"),
                            &InsertPreviewWindow::accept);
    auto *const buttons = new QDialogButtonBox;
    buttons->addButton(m_insert, QDialogButtonBox::AcceptRole);
    buttons->addButton(createButton("btnCancel", tr("&Cancel"), &InsertPreviewWindow::reject),
                       QDialogButtonBox::RejectRole);

    auto *const end = new QHBoxLayout;
    end->addWidget(m_room);
    end->addStretch();
    end->addWidget(m_nameChanges);
    end->addWidget(createButton("btnMergePortNames", tr("&Merge Port Names..."),
                                &InsertPreviewWindow::mergeNames));
    end->addWidget(
        createButton("btnPortNames", tr("Port &Names..."), &InsertPreviewWindow::editNames));
    end->addSpacing(fontMetrics().height());
    end->addWidget(buttons);
    return end;
}

void InsertPreviewWindow::addShortcut(const char *keys, void (QUndoStack::*step)())
{
    connect(new QShortcut(QKeySequence(keys), this), &QShortcut::activated, this, [this, step] {
        // Turns an edit in progress into a step of its own, which undo can then take back.
        finishEditing();
        (m_preset->undoStack.*step)();
    });
}

void InsertPreviewWindow::showRoom()
{
    const PipelineModel &document = m_preset->document;
    const int pipes = document.getPipes().usedCount() - 1; // without slot 0
    const int mappings = document.getMappings().countMappings();
    // The first arg call fills %1 and %2 together with the finished phrases for singular or
    // plural; the later ones fill the lowest placeholder left, %3 and then %4.
    m_room->setText(tr("%1, %2; room for %3 and %4.")
                        .arg(pipes == 1 ? tr("1 pipe") : tr("%1 pipes").arg(pipes),
                             mappings == 1 ? tr("1 mapping") : tr("%1 mappings").arg(mappings))
                        .arg(m_freePipes)
                        .arg(m_freeMappings));
    // Having too few free mappings is shown in the text but doesn't prevent inserting. With 12
    // free pipes, 12 fit and 13 don't.
    const bool fits = pipes <= m_freePipes;
    m_insert->setEnabled(fits);
    // A fresh palette sets no colours of its own, so the label looks normal again once an undo or
    // deletion makes the pipes fit.
    QPalette colors;
    if (!fits) {
        colors.setColor(QPalette::Window, conflictColor);
        colors.setColor(QPalette::WindowText, Qt::black);
    }
    m_room->setPalette(colors);
    // A label doesn't paint its window colour unless it fills its background.
    m_room->setAutoFillBackground(!fits);
}

void InsertPreviewWindow::showNameChanges()
{
    const PortNames present = m_open.getPortNames(PresetNames);
    // The merge is only computed here: the names that would result are compared with the present
    // ones, and the open preset isn't touched.
    const int count =
        changedNames(present, mergedNames(present, m_preset->document.getPortNames(PresetNames)));
    m_nameChanges->setText(tr("%1 of your port names will change.").arg(count));
    m_nameChanges->setVisible(count > 0);
}

void InsertPreviewWindow::editNamesFrom(int port)
{
    // Counted before the dialog opens, so started includes the dialogs that are left without
    // accepting, and accepted can't exceed it.
    ++m_nameEdits.started;
    if (editInsertedPortNames(m_preset->document, this, port))
        ++m_nameEdits.accepted;
}

void InsertPreviewWindow::mergeNames()
{
    ++m_merges.started;
    // m_choices is handed over on each call, so a later merge can start from the choices of the
    // last one.
    if (mergePortNames(m_open, m_preset->document, m_mergesDefaultNames, m_choices, this))
        ++m_merges.accepted;
}

// Accepting, cancelling and closing the window all lead here. The preset keeps its own default
// names only if merges cover them and at least one merge was accepted; otherwise those of the open
// preset replace them.
void InsertPreviewWindow::done(int result)
{
    // The device keeps its names, unless the user has chosen others.
    if (!m_mergesDefaultNames || m_merges.accepted == 0)
        m_preset->document.setPortNames(DeviceNames, m_open.getPortNames(DeviceNames), false);
    // The record holds the result, 1 for accepted and 0 for rejected, a flag and four counts, but
    // no names or contents of the preset.
    const QVariantMap event{
        {"s",     m_isShared ? 1 : 0  },
        {"r",     result              },
        {"mst",   m_merges.started    },
        {"mat",   m_merges.accepted   },
        {"snamt", m_nameEdits.started },
        {"snait", m_nameEdits.accepted},
    };
    recordUsage("insert_preview", event);
    savedGeometry.set(saveGeometry());
    QDialog::done(result);
}

std::shared_ptr<PipelineModel> InsertPreviewWindow::preset() const
{
    // Shares ownership of the whole EditedPreset while pointing to its document, so that the
    // caller's copy keeps its undo stack and sync after the window is gone.
    return {m_preset, &m_preset->document};
}
