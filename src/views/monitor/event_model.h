#pragma once

#include "views/monitor/event_filter.h"
#include "views/monitor/event_line.h"

#include <QAbstractTableModel>
#include <QTimer>

#include <array>
#include <deque>
#include <optional>
#include <vector>

class PipeModel;

// The monitored events as a table of texts, without those that nobody wants to see. It is made for
// millions of rows, and takes thousands of events a second: they wait a moment, then come together.
class EventModel final : public QAbstractTableModel
{
    Q_OBJECT

public:
    using event_t = ProbeDecoder::event_t;
    enum Column { Timestamp, Type, Incoming, Outgoing, ColumnCount };
    enum Role { NoticeRole = Qt::UserRole }; // what the device's monitor says, in place of texts

    // Those of the probed pipe: they tell the names of parameters.
    explicit EventModel(const PipeModel &parameters, QObject *parent = nullptr);

    void addEvents(const std::vector<event_t> &events);
    void clear();

    // Times count from this one, in the device's ticks.
    void setTimeOrigin(std::optional<quint32> ticks);
    bool decodes() const { return m_decodes; } // else MIDI events show their bytes
    void setDecodes(bool decodes);
    void refreshTexts();

    // Of the columns Incoming and Outgoing
    const EventFilter &filter(Column side) const { return m_filters.at(side); }
    void setFilter(Column side, const EventFilter &filter);

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

    const EventLine &line(int row) const { return m_lines[m_rows[row]]; }
    QString text(const EventLine &line, int column, bool decode) const;
    QString groupTimeText(int row) const; // when the group of the row's line began

private:
    void append(const event_t &event);
    void showLines();
    void showAnswer(int line);
    bool isWanted(int line) const;
    const EventLine &firstOfGroup(int line) const { return m_lines[line - m_lines[line].place]; }
    QString timeText(const EventLine &line) const;

    const PipeModel &m_parameters;
    std::optional<quint32> m_timeOrigin;
    bool m_decodes = true;
    std::array<EventFilter, ColumnCount> m_filters;

    std::deque<EventLine> m_lines;
    std::vector<int> m_rows; // the lines that are shown
    int m_checked = 0;       // lines; the others wait
    QTimer m_gathering;
};
