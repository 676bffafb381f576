#pragma once

#include "automation/api_values.h"
#include "automation/steady_clock.h"
#include "device/probe_stream.h"

#include <QPersistentModelIndex>
#include <QTimer>

class Workbench;

// The device's probe slots as clients use them. They may read the monitor's slot, and point each of
// the others, the helpers, at a pipe. A helper is leased: it stops three minutes after the last
// request that set it.
class ApiProbeSlots : public QObject
{
public:
    explicit ApiProbeSlots(Workbench &bench, MillisecondClock clock = steadyMilliseconds);

    ApiReply list();
    ApiReply set(const QJsonObject &body);
    ApiReply events(int slot, quint64 sinceSeq, int maxGroups);

private:
    pipe_id_t probedPipe(int slot) const;
    QJsonObject targetJson(int slot) const;
    QJsonObject slotJson(int slot) const;
    // Gives the slot that was set.
    Result<int, ApiReply> applyProbeSlotRequestWithoutLease(const QJsonObject &body);
    Result<> point(int slot, pipe_id_t pipe, const pipe_probe_filter_t &filter);
    bool release(int slot);

    void renewProbeLease(int slot);
    void setDeadline(int slot, std::optional<qint64> deadline);
    void checkLeases();
    void scheduleLeaseTimer();
    void followPipes();

    Workbench &m_bench;
    const MillisecondClock m_now;
    std::array<std::optional<qint64>, probeSlotCount> m_deadlines;
    std::array<QPersistentModelIndex, probeSlotCount> m_targets; // of the helpers
    QTimer m_leaseTimer;
};
