#pragma once

#include "views/monitor/event_model.h"
#include "views/monitor/tempo_estimator.h"

#include <QWidget>

class QHBoxLayout;
class QLabel;
class QMenu;
class QTableView;

// The pane that lists the events at the probed pipe, and tells the tempo of the MIDI clock among
// them.
class EventMonitor final : public QWidget
{
    Q_OBJECT

public:
    // `parameters` is the model of the probed pipe; it gives the names of changed parameters.
    explicit EventMonitor(const PipeModel &parameters, QWidget *parent = nullptr);

    void addEvents(const std::vector<ProbeDecoder::event_t> &events);
    void clear();

    // The time that is shown as 0, in the device's ticks.
    void setTimeOrigin(quint32 ticks) { m_events.setTimeOrigin(ticks); }
    void clearTimeOrigin() { m_events.setTimeOrigin({}); }

    QSize sizeHint() const override; // wide enough for the usual events

    void loadSettings();
    void saveSettings() const;

public slots:
    void onDpiChanged();
    void refreshData() { m_events.refreshTexts(); } // after notes have got other names
    void exportCsv();

signals:
    void visibilityChanged(bool visible); // Events are needed while it is visible.
    void focusGained();                   // by a click

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    void layOut();
    void fillSettingsMenu(QMenu &menu);
    void promptFilter(EventModel::Column side);
    // A view that is scrolled to the last row stays at the last row when more come.
    void noticeEnd();
    void followEnd();
    void feedTempo(const EventLine &line);
    double showTempo(); // and gives it
    void refresh();

    EventModel m_events;
    TempoEstimator m_incomingTempo, m_outgoingTempo;
    QTimer m_refreshTimer;
    QHBoxLayout *m_bar;
    QLabel *m_bpm;
    QTableView *m_view;
    bool m_isAtEnd = true;
};
