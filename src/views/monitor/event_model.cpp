/*
 * Stores the monitored events as lines in the order they come, and shows those that pass both
 * filters as table rows. append puts an event into m_lines at once, while m_rows gets the line's
 * index later, when m_gathering runs out and showLines tests the lines from m_checked on. A line's
 * place leads back to the first line of its group, which decides with it whether it is shown.
 * Texts are made on demand, so a new time origin or display mode needs only a repaint, but a new
 * filter rebuilds the rows.
 */
#include "views/monitor/event_model.h"

#include "device/event_group_store.h"
#include "views/monitor/event_texts.h"
#include "views/properties/pipe_model.h"

#include <algorithm>

namespace {

// Null for an event that is no notice
QString noticeText(const ProbeDecoder::event_t &event)
{
    switch (event.type) {
    case ProbeDecoder::event_t::Overflow:
        return EventModel::tr("Monitor behind...");
    case ProbeDecoder::event_t::OverflowSummary:
        return EventModel::tr("Monitor caught up, %1 input and %2 output events not shown.")
            .arg(event.firstNumber())
            .arg(event.secondNumber());
    default:
        return {};
    }
}

} // namespace

EventModel::EventModel(const PipeModel &parameters, QObject *parent)
    : QAbstractTableModel(parent), m_parameters(parameters)
{
    constexpr int gatheringTime = 50; // ms
    m_gathering.setSingleShot(true);
    m_gathering.setInterval(gatheringTime);
    connect(&m_gathering, &QTimer::timeout, this, &EventModel::showLines);
}

void EventModel::addEvents(const std::vector<event_t> &events)
{
    for (const event_t &event : events)
        append(event);
    // A running timer is left alone: with a batch every 10 ms, starting it anew would put the
    // timeout off again and again, and no line would show.
    if (!m_gathering.isActive())
        m_gathering.start();
}

void EventModel::append(const event_t &event)
{
    const int newest = static_cast<int>(m_lines.size()) - 1;
    if (startsGroup(event, m_lines.empty() ? nullptr : &firstOfGroup(newest).event)) {
        m_lines.push_back({event});
        return;
    }
    if (m_lines.empty())
        return;
    EventLine &last = m_lines.back();
    // An input followed by three outputs of its group takes three lines: the first output fills
    // the input's answer, and the other two get the places 1 and 2, since the last line is then no
    // longer an input without an answer.
    if (last.event.direction == event_t::Input && last.answer == midi_event_t()) {
        last.answer = event.midiEvent();
        showAnswer(newest);
    } else {
        m_lines.push_back({event, last.place + 1});
    }
}

// A line may get its answer when it is on the screen already.
void EventModel::showAnswer(int line)
{
    // The newest line can only be the last row. If it is not there, it is hidden or still waits
    // for showLines, which will see the answer.
    if (m_rows.empty() || m_rows.back() != line)
        return;
    const int row = rowCount() - 1;
    if (isWanted(line)) {
        emit dataChanged(index(row, Outgoing), index(row, Outgoing));
        return;
    }
    beginRemoveRows({}, row, row);
    m_rows.pop_back();
    endRemoveRows();
}

void EventModel::showLines()
{
    // The rows are collected first because beginInsertRows has to be told the exact range: 3 new
    // ones after 10 give 10 to 12.
    std::vector<int> rows;
    for (const int count = static_cast<int>(m_lines.size()); m_checked < count; ++m_checked) {
        if (isWanted(m_checked))
            rows.push_back(m_checked);
    }
    if (rows.empty())
        return;
    beginInsertRows({}, rowCount(), rowCount() + static_cast<int>(rows.size()) - 1);
    m_rows.insert(m_rows.end(), rows.begin(), rows.end());
    endInsertRows();
}

// The lines of a group are hidden when its first line is.
bool EventModel::isWanted(int line) const
{
    const auto passes = [this](const EventLine &tested) {
        return !filter(Incoming).hides(tested.incoming()) &&
               !filter(Outgoing).hides(tested.outgoing());
    };
    return passes(m_lines[line]) && passes(firstOfGroup(line));
}

void EventModel::clear()
{
    beginResetModel();
    m_gathering.stop();
    m_lines.clear();
    m_rows.clear();
    // Were this left at 500, the next 500 lines would never be tested and so never shown.
    m_checked = 0;
    endResetModel();
}

void EventModel::setFilter(Column side, const EventFilter &filter)
{
    m_filters.at(side) = filter;
    beginResetModel();
    m_rows.clear();
    // showLines then tests all lines again, those still waiting for the timer too. It is called
    // after the reset has ended, as it announces its own insertion.
    m_checked = 0;
    endResetModel();
    showLines();
}

void EventModel::setTimeOrigin(std::optional<quint32> ticks)
{
    m_timeOrigin = ticks;
    refreshTexts();
}

void EventModel::setDecodes(bool decodes)
{
    m_decodes = decodes;
    refreshTexts();
}

void EventModel::refreshTexts()
{
    if (rowCount() > 0)
        emit dataChanged(index(0, 0), index(rowCount() - 1, ColumnCount - 1));
}

int EventModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_rows.size());
}

int EventModel::columnCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : ColumnCount;
}

QVariant EventModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    const QString titles[] = {tr("Timestamp"), tr("Type"), tr("Incoming"), tr("Outgoing")};
    if (orientation == Qt::Horizontal && role == Qt::DisplayRole)
        return titles[section];
    return QAbstractTableModel::headerData(section, orientation, role);
}

QVariant EventModel::data(const QModelIndex &index, int role) const
{
    if (role == NoticeRole)
        return noticeText(line(index.row()).event);
    if (role != Qt::DisplayRole)
        return {};
    return text(line(index.row()), index.column(), m_decodes);
}

QString EventModel::text(const EventLine &line, int column, bool decode) const
{
    const event_t &event = line.event;
    const auto midiText = [decode](const midi_event_t &midi) {
        return decode ? midiEventText(midi) : midiBytesText(midi);
    };
    switch (column) {
    case Timestamp:
        return ' ' + timeText(line);
    case Type:
        return line.place == 0 ? eventTypeText(event.type) : QString();
    case Incoming:
        if (event.type == event_t::OverflowSummary)
            return QString::number(event.firstNumber());
        if (event.type == event_t::ParamSet && event.direction == event_t::Input)
            return m_parameters.indexOfParam(static_cast<int>(event.firstNumber()))
                .data()
                .toString();
        return midiText(line.incoming());
    default:
        if (event.type == event_t::OverflowSummary)
            return QString::number(event.secondNumber());
        return midiText(line.outgoing());
    }
}

QString EventModel::groupTimeText(int row) const { return timeText(firstOfGroup(m_rows[row])); }

// The device's clock wraps around. An event from before the origin shows the time 0.
QString EventModel::timeText(const EventLine &line) const
{
    const quint32 ticks = line.event.ticks;
    if (!m_timeOrigin)
        return eventTimeText(ticks);
    // The unsigned difference stays right across a wrap: an origin of 4294967290 and ticks of 10
    // give 16. As a signed number, a difference of 2^31 or more is negative and becomes 0.
    return eventTimeText(std::max(static_cast<qint32>(ticks - *m_timeOrigin), 0));
}
