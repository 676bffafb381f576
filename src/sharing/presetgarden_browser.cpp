/*
 * Runs the pane for finding shared presets, which shows either a status message or the search
 * controls above the list. The constructor builds the widgets and gives the model its first query,
 * but the model is initialized only when the pane is shown. Later searches from the controls or a
 * tag go through search(), which adds the chosen sort order. The model's signals drive the rest:
 * its state picks the visible part, and new rows teach the search terms. Activating a preset
 * disables the pane until its download is reported.
 */
#include "sharing/presetgarden_browser.h"

#include "base/named_object.h"
#include "base/settings.h"
#include "base/zoom.h"
#include "sharing/presetgarden_item_delegate.h"
#include "sharing/presetgarden_list_view.h"

#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

using namespace presetgarden;

namespace {

using Model = PresetgardenModel;

struct SortOrder {
    const char *label;
    SortKey key;
    Order order;

    // Such as "modified_desc", the form in which orderByFromName() finds the row again.
    QByteArray settingText() const { return orderByName(key) + '_' + orderName(order); }
};

// Only marked for translation here; createControls() translates them and puts the arrow in place
// of %1.
constexpr const char *modified = QT_TRANSLATE_NOOP("PresetgardenBrowser", "Modified %1"),
                     *views = QT_TRANSLATE_NOOP("PresetgardenBrowser", "Views %1"),
                     *downloads = QT_TRANSLATE_NOOP("PresetgardenBrowser", "Downloads %1"),
                     *likes = QT_TRANSLATE_NOOP("PresetgardenBrowser", "Likes %1");

// The row is the item of the combo box.
constexpr SortOrder sortOrders[] = {
    {modified,  SortKey::Modified,      Order::Descending},
    {modified,  SortKey::Modified,      Order::Ascending },
    {views,     SortKey::ViewCount,     Order::Descending},
    {views,     SortKey::ViewCount,     Order::Ascending },
    {downloads, SortKey::DownloadCount, Order::Descending},
    {downloads, SortKey::DownloadCount, Order::Ascending },
    {likes,     SortKey::LikeCount,     Order::Descending},
    {likes,     SortKey::LikeCount,     Order::Ascending },
};

const Setting<QByteArray> savedOrder{"presetgarden/order_by", "modified_desc"};

// Until the service has answered a search, well or not, the status has the place of the list.
bool hasAnswer(Model::State state)
{
    // A model in STATE_QUERYING shows the status in place of the list, while one in
    // STATE_QUERYING_MORE keeps its rows in view.
    return state == Model::STATE_QUERYING_MORE || state == Model::STATE_QUERYING_ERROR ||
           state == Model::STATE_IDLING;
}

int orderByFromName(const QByteArray &name)
{
    for (int row = 0; row < std::ssize(sortOrders); ++row) {
        // Every text ends in its order, so no row's text begins another's and the first match is
        // the only one: "view_count_asc" is row 3. An unknown name falls back to row 0, the latest
        // modified first.
        if (name.startsWith(sortOrders[row].settingText()))
            return row;
    }
    return 0;
}

} // namespace

// Members are initialized in the order of their declaration, so the list and the model must be
// declared before the delegate, which takes both.
PresetgardenBrowser::PresetgardenBrowser(const QByteArray &origin, QWidget *parent)
    : QWidget(parent), m_model(origin, this), m_statusFrame(named("statusFrame", new QFrame)),
      m_status(named("statusLabel", new QLabel)), m_controls(new QWidget),
      m_search(named("txtSearch", new QLineEdit)), m_orderBy(named("orderBy", new QComboBox)),
      m_list(named("pgview", new PresetgardenListView)),
      m_delegate(new PresetgardenItemDelegate(*m_list, m_model))
{
    setObjectName("PresetgardenBrowser");
    setWindowTitle(tr("Presetgarden"));
    resize(736, 394);
    auto *const layout = named("verticalLayoutMain", new QVBoxLayout(this));
    layout->setContentsMargins({});
    layout->addWidget(createStatus());
    layout->addWidget(createControls());
    layout->addWidget(m_list, 1);
    createList();

    using Self = PresetgardenBrowser;
    connect(&m_model, &Model::stateChanged, this, &Self::onStateChanged);
    connect(&m_model, &Model::progressIndicatorUpdated, this, &Self::onProgressIndicatorUpdated);
    connect(&m_model, &Model::rowsInserted, this, &Self::onRowsInserted);
    connect(&m_model, &Model::fileDownloaded, this, &Self::onPatchDownloaded);
    // Needs the combo box that createControls() has filled: while it is empty its current index is
    // -1, which is no row of sortOrders.
    m_model.setQuery(withOrder({}));
    // No signal has told of the state that the model starts in, so it is applied by hand.
    onStateChanged(m_model.state());
    onDpiChanged();
}

// The list goes before the model that it shows.
PresetgardenBrowser::~PresetgardenBrowser()
{
    // Members are destroyed before QWidget deletes its children. Left to that, the list would
    // outlive m_model.
    m_model.endTasks();
    delete m_list;
}

QWidget *PresetgardenBrowser::createStatus()
{
    m_statusFrame->setFrameShape(QFrame::StyledPanel);
    m_statusFrame->setFrameShadow(QFrame::Sunken);
    m_statusFrame->setBackgroundRole(QPalette::Base);
    m_statusFrame->setAutoFillBackground(true);
    m_status->setText(tr("Loading Presetgarden... -"));
    m_status->setForegroundRole(QPalette::Text);
    m_status->setAlignment(Qt::AlignCenter);
    m_status->setWordWrap(true);
    m_status->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    // The link is the one that onStateChanged() puts into the error message.
    connect(m_status, &QLabel::linkActivated, this, &PresetgardenBrowser::onRetryClicked);

    auto *const layout = new QVBoxLayout(m_statusFrame);
    layout->setContentsMargins({});
    layout->addWidget(m_status);
    return m_statusFrame;
}

QWidget *PresetgardenBrowser::createControls()
{
    auto *const button = named("btnSearch", new QPushButton(tr("Search")));
    auto *const label = named("orderByLabel", new QLabel(tr("Sort:")));
    label->setBuddy(m_orderBy);
    m_search->setPlaceholderText(tr("Search presets..."));
    m_search->setMinimumWidth(3 * fontMetrics().horizontalAdvance(m_search->placeholderText()) / 2);
    m_search->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    for (const SortOrder &sort : sortOrders)
        m_orderBy->addItem(tr(sort.label).arg(sort.order == Order::Descending ? "v" : "∧"));
    m_orderBy->setFixedHeight(button->sizeHint().height());

    using Self = PresetgardenBrowser;
    connect(m_search, &QLineEdit::returnPressed, this, &Self::onSearchClicked);
    connect(button, &QPushButton::clicked, this, &Self::onSearchClicked);
    // Connected after the items are added: the first of them becomes the current one, and the
    // signal for it would start a search from within the constructor.
    connect(m_orderBy, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &Self::onOrderByChanged);

    auto *const layout = new QHBoxLayout(m_controls);
    layout->setContentsMargins({});
    for (QWidget *const widget : QWidgetList{m_search, button, label, m_orderBy})
        layout->addWidget(widget);
    return m_controls;
}

void PresetgardenBrowser::createList()
{
    m_list->setAccessibleName(tr("Shared presets"));
    m_list->setModel(&m_model);
    m_list->setItemDelegate(m_delegate);
    connect(m_list, &QListView::activated, this, &PresetgardenBrowser::onPatchActivated);
    connect(m_list, &QListView::pressed, this, &PresetgardenBrowser::pressed);
    // A click on a tag is passed on at once, like a press on an item; only the search for the tag
    // waits for the event loop.
    connect(m_delegate, &PresetgardenItemDelegate::tagClicked, this, &PresetgardenBrowser::pressed);
    // The search empties the list, which must not happen in the middle of the press.
    connect(m_delegate, &PresetgardenItemDelegate::tagClicked, this,
            &PresetgardenBrowser::searchForTag, Qt::QueuedConnection);
}

void PresetgardenBrowser::loadSettings()
{
    // If this changes the row, onOrderByChanged() runs and hands the saved order to the model.
    m_orderBy->setCurrentIndex(orderByFromName(savedOrder.value()));
}

void PresetgardenBrowser::saveSettings() const
{
    savedOrder.set(sortOrders[m_orderBy->currentIndex()].settingText());
}

void PresetgardenBrowser::applySceneState(const QString &scene)
{
    m_model.applySceneState(scene);
    m_list->setCurrentIndex(m_model.index(0));
    // The new state may just have shown the list. Its geometry must be settled before it can
    // scroll to the right place.
    layout()->activate();
    if (m_model.state() == Model::STATE_IDLING)
        m_list->scrollToTop();
    else
        m_list->scrollToBottom();
}

void PresetgardenBrowser::onDpiChanged()
{
    setMinimumHeight(int(180 * zoomedScale(this)));
    layout()->setSpacing(style()->pixelMetric(QStyle::PM_DockWidgetSeparatorExtent, nullptr, this));
    m_search->setTextMargins(qRound(6 * screenScale(this)), 0, 0, 0);
    // Goes before doItemsLayout(), which asks the delegate for sizes again and must not get those
    // of the old scale.
    m_delegate->invalidateLayout();
    m_list->doItemsLayout();
}

void PresetgardenBrowser::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    // The clear button doubles as the mark that finishControls() has run. A second run would
    // connect its action twice.
    if (!m_search->isClearButtonEnabled())
        finishControls();
    // Called at every show, not just the first.
    m_model.initialize(m_caBundlePath);
}

// Not at the start: the arrow in the sort orders makes Qt search all fonts, and the clear button's
// icon makes it load the icon theme and every image plug-in.
void PresetgardenBrowser::finishControls()
{
    setMinimumWidth(m_controls->minimumSizeHint().width()); // also while the controls are hidden
    m_search->setClearButtonEnabled(true);
    // Qt creates this action when the clear button is enabled, under a name internal to QLineEdit,
    // so it cannot be looked up earlier. Clearing does not emit returnPressed, hence the
    // connection of its own.
    connect(m_search->findChild<QAction *>("_q_qlineeditclearaction"), &QAction::triggered, this,
            &PresetgardenBrowser::resetQuery);
}

QueryParams PresetgardenBrowser::withOrder(QueryParams params) const
{
    // Replaces whatever order the caller's copy holds: the combo box alone decides how results are
    // sorted.
    const SortOrder &sort = sortOrders[m_orderBy->currentIndex()];
    params.orderBy = sort.key;
    params.order = sort.order;
    return params;
}

void PresetgardenBrowser::search(const QueryParams &params)
{
    m_model.search(withOrder(params));
    // The selection and the scroll position belong to the former results.
    m_list->clearSelection();
    m_list->scrollToTop();
}

void PresetgardenBrowser::onSearchClicked() { search(m_terms.parse(m_search->text())); }

void PresetgardenBrowser::resetQuery() { search({}); }

void PresetgardenBrowser::searchForTag(const TaxonomyInline &tag, TagType type)
{
    // Setting the text starts no search. It shows what is being searched for, and lets a later
    // change of the sort order read the same term from the line again.
    m_search->setText(m_terms.termFor(type, tag.id));
    // Filters by the id itself rather than by reading the term back.
    search(SearchTerms::filterFor(type, tag.id));
}

void PresetgardenBrowser::onOrderByChanged()
{
    m_model.setQuery(withOrder({})); // for the first search, should the model not be on line yet
    // Takes the search line as it stands, with any text that was typed but not yet searched for.
    onSearchClicked();
}

void PresetgardenBrowser::onRetryClicked(const QString &link)
{
    if (link == "retry")
        m_model.initialize(m_caBundlePath);
}

void PresetgardenBrowser::onStateChanged(Model::State state)
{
    // The text for loading comes from onProgressIndicatorUpdated(); only the error is written
    // here.
    showList(hasAnswer(state));
    if (state == Model::STATE_INITIALIZING_ERROR)
        m_status->setText(tr("<p>Error loading Presetgarden. (code %1)</p>"
                             "<p>Please double-check whether the network is up.</p>"
                             "<p><a href=\"retry\">Retry?</a></p>")
                              .arg(m_model.lastError()));
}

// The focus stays in the pane: keys that are meant for the search must not reach the grid.
void PresetgardenBrowser::showList(bool isShown)
{
    QWidget *const focus = QApplication::focusWidget();
    // True only when the list and the status are about to change places while the focus is in this
    // pane. Without any focus widget, isAncestorOf() gives false.
    const bool movesFocus = isAncestorOf(focus) && isShown == m_list->isHidden();
    if (movesFocus)
        focus->clearFocus(); // hiding would pass it on to the next pane
    // Remembers, for instance, the search line, so that typing can go on there when the controls
    // come back.
    if (movesFocus && !isShown)
        m_focused = focus;
    m_statusFrame->setVisible(!isShown);
    m_controls->setVisible(isShown);
    m_list->setVisible(isShown);
    // Comes after the change of visibility, since a hidden widget would not get the focus at once.
    if (movesFocus)
        (isShown ? m_focused : m_statusFrame)->setFocus();
}

void PresetgardenBrowser::onProgressIndicatorUpdated(char c)
{
    // In any other state the text must stay: a late character would wipe out the error message and
    // its retry link.
    if (m_model.state() == Model::STATE_INITIALIZING || m_model.state() == Model::STATE_QUERYING)
        m_status->setText(tr("Loading Presetgarden %1").arg(c));
}

void PresetgardenBrowser::onRowsInserted(const QModelIndex &, int first, int last)
{
    // The last row is included, as Qt counts it in this signal.
    for (int row = first; row <= last; ++row)
        m_terms.learn(m_model.index(row).data(Model::ROLE_PATCH).value<Patch>());
}

void PresetgardenBrowser::onPatchActivated(const QModelIndex &index)
{
    if (Model::rowType(index) != Model::TYPE_ITEM)
        return;
    // Must come before the pane is disabled: Qt would otherwise move the focus on to another
    // widget, which would then receive the user's keys.
    m_list->clearFocus();
    setEnabled(false);
    // Set before the download starts, so that onPatchDownloaded() has it to compare with however
    // soon the answer comes.
    m_activated = index;
    m_model.downloadPatch(index);
}

void PresetgardenBrowser::onPatchDownloaded(const QPersistentModelIndex &index,
                                            const PresetDownload &download)
{
    // Comes first, as a disabled widget does not take the focus.
    setEnabled(true);
    // The focus returns to the list only if it is nowhere else in the window: the user may have
    // gone on to another pane meanwhile.
    if (!window()->focusWidget())
        m_list->setFocus();
    // The row can have gone during the download, for example through a new search. Invalid indexes
    // are equal to each other, so the comparison alone would not be enough.
    if (index.isValid() && index == m_activated)
        emit patchDownloaded(download);
}
