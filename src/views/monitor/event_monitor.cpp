/*
 * Builds the pane from a bar of controls over a table of m_events, and keeps both up to date.
 * addEvents hands a batch to the model and also feeds its clock events to one tempo estimator for
 * each side. The single-shot m_refreshTimer calls refresh, which writes the tempo and reports when
 * the pane has become hidden. Two scroll bar signals keep the table at its end. Column widths,
 * filters and the display mode go through loadSettings and saveSettings, which the pane does not
 * call itself.
 */
#include "views/monitor/event_monitor.h"

#include "base/settings.h"
#include "base/zoom.h"
#include "views/dialogs/export_file.h"
#include "views/dialogs/progress_dialog.h"
#include "views/empty_hint.h"
#include "views/monitor/event_csv.h"
#include "views/monitor/event_filter_dialog.h"
#include "views/monitor/event_monitor_item_delegate.h"

#include <QBoxLayout>
#include <QDateTime>
#include <QFocusEvent>
#include <QHeaderView>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QScrollBar>
#include <QTableView>

namespace {

constexpr Setting<bool> decodesEvents{"event_monitor/decode_events", true};
constexpr char longestEvent[] = "Ch. 10 Pitch Bend -8192"; // of the usual ones
// Outgoing has no entry: it is the last column and stretches over the space that is left.
constexpr struct {
    EventModel::Column column;
    const char *text; // a sample that sets the first width of the column
    Setting<int> width;
} columns[] = {
    {EventModel::Timestamp, " 00:00.000",        {"event_monitor/timestamp_width"}},
    {EventModel::Type,      "Mapped Event Drop", {"event_monitor/type_width"}     },
    {EventModel::Incoming,  longestEvent,        {"event_monitor/incoming_width"} },
};
constexpr struct {
    EventModel::Column side;
    Setting<quint32> messages;
    Setting<int> channels;
} filters[] = {
    {EventModel::Incoming,
     {"event_monitor/incoming_filter_mask"},
     {"event_monitor/incoming_ch_mask"}},
    {EventModel::Outgoing,
     {"event_monitor/outgoing_filter_mask"},
     {"event_monitor/outgoing_ch_mask"}},
};

constexpr int refreshInterval = 500; // ms

int columnWidth(const QString &text, const QWidget &view)
{
    return EventMonitorItemDelegate::cellWidth(text, view) + view.fontMetrics().averageCharWidth();
}

QTableView *makeTable(EventModel &events)
{
    auto *const view = new QTableView;
    view->setObjectName("eventView");
    view->setAccessibleName(EventMonitor::tr("MIDI events"));
    view->setModel(&events);
    view->setItemDelegate(new EventMonitorItemDelegate(view));
    view->setVerticalScrollMode(QTableView::ScrollPerPixel);
    view->setSelectionBehavior(QTableView::SelectRows);
    view->setSelectionMode(QTableView::SingleSelection);
    view->setTabKeyNavigation(false);
    view->setShowGrid(false);
    view->setWordWrap(false);
    view->verticalHeader()->hide();
    view->verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    QHeaderView &header = *view->horizontalHeader();
    header.setStretchLastSection(true);
    header.setSectionsClickable(false);
    header.setHighlightSections(false);
    header.setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    header.setMinimumSectionSize(4 * view->fontMetrics().averageCharWidth());
    for (const auto &column : columns)
        header.resizeSection(column.column, columnWidth(column.text, *view));
    showWhileEmpty(
        *view,
        EventMonitor::tr(
            "With a Zentrix connected, the events that pass the selected pipe appear here."));
    return view;
}

} // namespace

EventMonitor::EventMonitor(const PipeModel &parameters, QWidget *parent)
    : QWidget(parent), m_events(parameters), m_bar(new QHBoxLayout), m_bpm(new QLabel("0.0")),
      m_view(makeTable(m_events))
{
    // The layout has to exist first, since onDpiChanged sets its spacing.
    layOut();
    onDpiChanged();

    const QScrollBar *const scrollBar = m_view->verticalScrollBar();
    connect(scrollBar, &QScrollBar::valueChanged, this, &EventMonitor::noticeEnd);
    connect(scrollBar, &QScrollBar::rangeChanged, this, &EventMonitor::followEnd);
    m_refreshTimer.setSingleShot(true);
    connect(&m_refreshTimer, &QTimer::timeout, this, &EventMonitor::refresh);
}

void EventMonitor::layOut()
{
    auto *const clear = new QPushButton(tr("&Clear"));
    clear->setObjectName("clear");
    connect(clear, &QPushButton::pressed, this, &EventMonitor::clear);

    auto *const settings = new QPushButton(tr("&Settings..."));
    settings->setObjectName("settings");
    auto *const menu = new QMenu(settings);
    // Filled at each opening, so that the check marks show the state of that moment.
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { fillSettingsMenu(*menu); });
    settings->setMenu(menu);

    m_bpm->setObjectName("bpm");
    m_bpm->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_bar->addWidget(new QLabel(tr("BPM:")));
    m_bar->addWidget(m_bpm);
    m_bar->addWidget(clear);
    m_bar->addWidget(settings);
    m_bar->addStretch();
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addLayout(m_bar);
    layout->addWidget(m_view);

    // This comes last because the widgets are children of the pane only once the layouts have
    // taken them; one added later would not be watched by eventFilter.
    for (QWidget *const widget : findChildren<QWidget *>())
        widget->installEventFilter(this);
}

QSize EventMonitor::sizeHint() const
{
    // longestEvent stands for the column Outgoing, which `columns` leaves out.
    int width = 2 * m_view->frameWidth() + m_view->verticalScrollBar()->sizeHint().width() +
                columnWidth(longestEvent, *m_view);
    for (const auto &column : columns)
        width += columnWidth(column.text, *m_view);
    return {width, QWidget::sizeHint().height()};
}

void EventMonitor::addEvents(const std::vector<ProbeDecoder::event_t> &events)
{
    m_events.addEvents(events);
    // The line made here has no answer, so an event counts for its own side only.
    for (const ProbeDecoder::event_t &event : events)
        feedTempo({event});
    // A timer that runs is not started anew, or steady events would keep the tempo from being
    // written.
    if (isVisible() && !m_refreshTimer.isActive())
        m_refreshTimer.start(refreshInterval);
}

void EventMonitor::clear()
{
    m_events.clear();
    m_incomingTempo.clear();
    m_outgoingTempo.clear();
    // Written here because the timer may be at rest.
    showTempo();
}

void EventMonitor::onDpiChanged()
{
    m_bpm->setMinimumWidth(m_view->fontMetrics().horizontalAdvance("120.0"));
    const int spacing = static_cast<int>(4 * zoomedScale(this));
    layout()->setSpacing(spacing);
    m_bar->setContentsMargins(spacing, spacing, spacing, 0);
    // The vertical header is hidden, but its section size still sets the height of the rows.
    m_view->verticalHeader()->setDefaultSectionSize(m_view->fontMetrics().height() + spacing);
}

void EventMonitor::loadSettings()
{
    for (const auto &column : columns) {
        // A width of 0 counts as not saved, and the column keeps the width of its sample text.
        if (const int width = column.width.value())
            m_view->setColumnWidth(column.column, width);
    }
    for (const auto &[side, messages, channels] : filters)
        m_events.setFilter(side, {messages.value(), static_cast<quint16>(channels.value())});
    m_events.setDecodes(decodesEvents.value());
}

void EventMonitor::saveSettings() const
{
    for (const auto &column : columns)
        column.width.set(m_view->columnWidth(column.column));
    for (const auto &[side, messages, channels] : filters) {
        messages.set(m_events.filter(side).messages);
        channels.set(m_events.filter(side).channels);
    }
    decodesEvents.set(m_events.decodes());
}

void EventMonitor::fillSettingsMenu(QMenu &menu)
{
    menu.clear();
    QAction *const raw = menu.addAction(tr("&Raw Display"));
    raw->setCheckable(true);
    raw->setChecked(!m_events.decodes());
    // Connected after setChecked, so that filling the menu does not itself change the display.
    connect(raw, &QAction::toggled, this, [this](bool isRaw) { m_events.setDecodes(!isRaw); });

    const std::pair<QString, EventModel::Column> sides[] = {
        {tr("&Incoming Filters..."), EventModel::Incoming},
        {tr("&Outgoing Filters..."), EventModel::Outgoing},
    };
    for (const auto &[text, side] : sides) {
        QAction *const action =
            menu.addAction(text, this, [this, side = side] { promptFilter(side); });
        // A check mark tells that the side has a filter. Without one the action is not checkable,
        // so a click leaves no mark.
        const bool hidesEvents = !m_events.filter(side).isEmpty();
        action->setCheckable(hidesEvents);
        action->setChecked(hidesEvents);
    }
    menu.addSeparator();
    menu.addAction(tr("Export as &CSV..."), this, &EventMonitor::exportCsv);
}

void EventMonitor::promptFilter(EventModel::Column side)
{
    EventFilterDialog dialog(m_events.filter(side), this);
    if (dialog.exec() == QDialog::Accepted)
        m_events.setFilter(side, dialog.filter());
}

void EventMonitor::exportCsv()
{
    // While the user chooses the file, an AI client can remove the probed pipe.
    bool isEmptied = false;
    // As the receiver of the connection, this object ends it when the function returns. It is
    // declared after isEmptied and so goes first, before the lambda's reference would dangle.
    const QObject untilTheEnd;
    connect(&m_events, &EventModel::modelReset, &untilTheEnd, [&isEmptied] { isEmptied = true; });

    // The list cannot change while it is written, since nothing here handles events then.
    const auto write = [this, &isEmptied](QTextStream &file) {
        constexpr int manyEvents = 100000; // take longer than a moment
        SizedProgressDialog progress(tr("Exporting events..."), {}, 0, m_events.rowCount(), this,
                                     SizedProgressDialog::withoutCloseButton);
        // With 250000 rows the dialog shows at once. As long as it is not visible, no progress is
        // passed on to it.
        if (m_events.rowCount() > manyEvents)
            progress.showAtOnce();
        // The rows that were to be exported are gone by now, so the stream is marked as failed
        // instead of getting a list without them.
        if (isEmptied)
            return file.setStatus(QTextStream::WriteFailed);
        writeEventsCsv(file, m_events, [&progress](int done) {
            if (progress.isVisible())
                progress.setValue(done);
        });
    };
    exportFile(this, tr("Export as CSV..."), tr("CSV files (*.csv)"), "csv", write);
}

bool EventMonitor::eventFilter(QObject *watched, QEvent *event)
{
    // Only a click counts, not the Tab key. The event goes on to its widget as usual.
    if (event->type() == QEvent::FocusIn &&
        static_cast<const QFocusEvent *>(event)->reason() == Qt::MouseFocusReason)
        emit focusGained();
    return QWidget::eventFilter(watched, event);
}

void EventMonitor::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    // This replaces a timeout of 0 that hideEvent may have set: when a pane is hidden and shown
    // again at once, refresh finds it visible and does not report it as hidden.
    m_refreshTimer.start(refreshInterval);
    emit visibilityChanged(true);
}

// Panes are also hidden for a moment when they move to another place. That sends no signal.
void EventMonitor::hideEvent(QHideEvent *event)
{
    QWidget::hideEvent(event);
    // The check waits until control is back in the event loop, where isVisible tells whether the
    // pane has been shown again.
    m_refreshTimer.start(0);
}

// The timer goes on only while there is a tempo, which falls to 0 once the clock has stopped.
void EventMonitor::refresh()
{
    const double bpm = showTempo();
    if (!isVisible())
        emit visibilityChanged(false);
    else if (bpm > 0)
        m_refreshTimer.start(refreshInterval);
}

void EventMonitor::noticeEnd()
{
    constexpr int tolerance = 3; // pixels
    const QScrollBar &bar = *m_view->verticalScrollBar();
    // With a maximum of 1000, the end begins at 997.
    m_isAtEnd = bar.value() >= bar.maximum() - tolerance;
}

void EventMonitor::followEnd()
{
    // m_isAtEnd still tells how things were before the range changed: at 1000 of 1000, a growth to
    // 1200 moves the view to 1200, while a view at 400 stays there.
    if (m_isAtEnd)
        m_view->verticalScrollBar()->setValue(m_view->verticalScrollBar()->maximum());
    // setValue calls noticeEnd through its signal only if the value changes, but a new range can
    // alter the answer even for a view that did not move.
    noticeEnd();
}

void EventMonitor::feedTempo(const EventLine &line)
{
    const auto feed = [&line](TempoEstimator &tempo, const midi_event_t &event) {
        if (midi_packet_get_filter_type(event) == filter_type::clock)
            tempo.addClock(line.event.ticks, QDateTime::currentMSecsSinceEpoch());
    };
    feed(m_incomingTempo, line.incoming());
    feed(m_outgoingTempo, line.outgoing());
}

// Both sides are asked: a pipe may drop the incoming clock, or send a clock of its own.
double EventMonitor::showTempo()
{
    const qint64 now = QDateTime::currentMSecsSinceEpoch();
    const double outgoing = m_outgoingTempo.bpm(now);
    // With 60 going out and 120 coming in, 60.0 is shown; with nothing going out, 120.0. refresh
    // gets the number unrounded.
    const double bpm = outgoing > 0 ? outgoing : m_incomingTempo.bpm(now);
    m_bpm->setText(QString::number(bpm, 'f', 1));
    return bpm;
}
