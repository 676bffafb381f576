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

// The monitored events as a table of texts, without the events that the filters hide. It is made
// for millions of rows and thousands of events a second: new events wait a moment and are shown
// together.
class EventModel final : public QAbstractTableModel
{
    Q_OBJECT

public:
    using event_t = ProbeDecoder::event_t;
    enum Column { Timestamp, Type, Incoming, Outgoing, ColumnCount };
    enum Role { NoticeRole = Qt::UserRole }; // a notice of lost events, shown across the columns

    // `parameters` is the model of the probed pipe; it gives the names of changed parameters.
    explicit EventModel(const PipeModel &parameters, QObject *parent = nullptr);

    void addEvents(const std::vector<event_t> &events);
    void clear();

    // The time that is shown as 0, in the device's ticks.
    void setTimeOrigin(std::optional<quint32> ticks);
    bool decodes() const { return m_decodes; } // else MIDI events show their bytes
    void setDecodes(bool decodes);
    void refreshTexts();

    // `side` is the column Incoming or Outgoing.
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
    int m_checked = 0;       // lines that the filters have seen; later ones wait for m_gathering
    QTimer m_gathering;
};
