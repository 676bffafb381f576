#include "automation/api_probe_slots.h"

#include "automation/edit_request.h"
#include "automation/monitor_event_json.h"
#include "automation/pipe_object.h"
#include "workbench/workbench.h"

namespace {

constexpr int monitorSlot = Workbench::monitorSlot, firstHelper = monitorSlot + 1;
constexpr qint64 leaseLength = 180'000, retryDelay = 1000; // ms

QJsonObject filterJson(const pipe_probe_filter_t &filter)
{
    return {
        {"incomingMask",        static_cast<int>(filter.incomingMask)},
        {"outgoingMask",        static_cast<int>(filter.outgoingMask)},
        {"incomingChannelMask", filter.incomingChannelMask           },
        {"outgoingChannelMask", filter.outgoingChannelMask           }
    };
}

// Masks that are left out stay as they are. A channel mask keeps its low 16 bits.
Result<pipe_probe_filter_t> changedFilter(pipe_probe_filter_t filter, const QJsonValue &changes)
{
    if (!changes.isObject() && !changes.isNull() && !changes.isUndefined())
        return failed("filter must be an object when provided.");
    QString badKey;
    const auto read = [&]<typename Mask>(const QString &key, Mask &mask) {
        if (const std::optional<int> number = apiReadNonNegativeInt(changes[key]))
            mask = static_cast<Mask>(*number);
        else if (!changes[key].isUndefined() && badKey.isEmpty())
            badKey = key;
    };
    read("incomingMask", filter.incomingMask);
    read("outgoingMask", filter.outgoingMask);
    read("incomingChannelMask", filter.incomingChannelMask);
    read("outgoingChannelMask", filter.outgoingChannelMask);
    if (!badKey.isEmpty())
        return failed(notNonNegativeText(badKey));
    return filter;
}

// Without an address the pipe stays; null stops the probe.
Result<pipe_id_t> changedTarget(pipe_id_t pipe, const QJsonValue &address,
                                const PipelineModel &document)
{
    if (address.isUndefined())
        return pipe;
    if (address.isNull())
        return 0;
    return apiResolvePipeAddress(document, address).map([](const AddressedPipe &addressed) {
        return addressed.id;
    });
}

QJsonObject groupJson(const EventGroup &group)
{
    QJsonArray children;
    for (const ProbeDecoder::event_t &child : group.children)
        children << apiMonitorEventJson(child);
    return {
        {"seq",          QString::number(group.seq)                },
        {"firstOrderId", QString::number(group.batch.firstSequence)},
        {"lastOrderId",  QString::number(group.batch.lastSequence) },
        {"source",       apiMonitorEventJson(group.source)         },
        {"children",     children                                  }
    };
}

} // namespace

ApiProbeSlots::ApiProbeSlots(Workbench &bench, MillisecondClock clock)
    : m_bench(bench), m_now(std::move(clock))
{
    m_leaseTimer.setSingleShot(true);
    connect(&m_leaseTimer, &QTimer::timeout, this, &ApiProbeSlots::checkLeases);
    connect(&bench, &Workbench::probeSlotReleased, this,
            [this](int slot) { setDeadline(slot, {}); });
    // The last change of an edit: the device has the new pipes then.
    connect(&bench.document(), &PipelineModel::versionChanged, this, &ApiProbeSlots::followPipes);
}

ApiReply ApiProbeSlots::list()
{
    checkLeases();
    QJsonArray all;
    for (int slot = 0; slot < probeSlotCount; ++slot)
        all << slotJson(slot);
    return apiOk().with("connected", m_bench.sync().isSynced()).with("slots", all);
}

ApiReply ApiProbeSlots::set(const QJsonObject &body)
{
    if (m_bench.isBusy())
        return busyWithDevice();
    checkLeases();
    const Result<int, ApiReply> slot = applyProbeSlotRequestWithoutLease(body);
    if (!slot)
        return slot.error();
    renewProbeLease(*slot);
    return list().with("operation", "set_probe_slot");
}

ApiReply ApiProbeSlots::events(int slot, quint64 sinceSeq, int maxGroups)
{
    checkLeases();
    if (slot < 0 || slot >= probeSlotCount)
        return badRequest("Probe slot is out of range.");
    const auto read = m_bench.probedEvents().slot(slot).readSince(sinceSeq, maxGroups);
    QJsonArray groups;
    for (const EventGroup &group : read.groups)
        groups << groupJson(group);
    const QJsonObject page{
        {"oldestSeq",      QString::number(read.oldestSeq)     },
        {"latestSeq",      QString::number(read.latestSeq)     },
        {"resumeAfterSeq", QString::number(read.resumeAfterSeq)},
        {"hasMore",        read.latestSeq > read.resumeAfterSeq},
        {"truncated",      read.truncated                      },
        {"groups",         groups                              }
    };
    return apiOk(page).with(targetJson(slot));
}

pipe_id_t ApiProbeSlots::probedPipe(int slot) const
{
    return m_bench.sync().probeSlot(slot).probedPipeId;
}

QJsonObject ApiProbeSlots::targetJson(int slot) const
{
    const pipe_id_t pipe = probedPipe(slot);
    const Cell cell = m_bench.document().table().findPipe(pipe);
    return {
        {"slot",     slot                                            },
        {"readOnly", slot == monitorSlot                             },
        {"enabled",  pipe != 0                                       },
        {"active",   pipe != 0                                       },
        {"address",  cell.isValid() ? apiAddress(cell) : QJsonValue()}
    };
}

QJsonObject ApiProbeSlots::slotJson(int slot) const
{
    const ProbeSlot probe = m_bench.sync().probeSlot(slot);
    QJsonObject json = targetJson(slot);
    json["writable"] = slot != monitorSlot;
    json["selectionTicks"] = QString::number(probe.startSequence);
    json["filter"] = filterJson(probe.filter);
    if (slot == monitorSlot)
        json["description"] =
            "Read-only slot reflecting the pipe currently selected for probing in the editor UI.";
    return json;
}

Result<int, ApiReply> ApiProbeSlots::applyProbeSlotRequestWithoutLease(const QJsonObject &body)
{
    if (!m_bench.sync().isConnected())
        return failed(
            apiError(HttpStatus::Conflict, "A connected Zentrix firmware session is required."));
    const std::optional<int> slot = apiReadNonNegativeInt(body["slot"]);
    if (!slot)
        return failed(badRequest(notNonNegativeText("slot")));
    if (*slot < firstHelper || *slot >= probeSlotCount)
        return failed(apiError(HttpStatus::Forbidden,
                               "Only helper slots are writable through this endpoint."));
    if (const auto refusal = EditRequest(m_bench.document(), body).refusal())
        return failed(*refusal);
    const ProbeSlot before = m_bench.sync().probeSlot(*slot);
    const auto pipe = changedTarget(before.probedPipeId, body["address"], m_bench.document());
    const bool isReleased = pipe == 0 && before.probedPipeId != 0;
    const auto filter =
        changedFilter(isReleased ? pipe_probe_filter_t() : before.filter, body["filter"]);
    if (!filter || !pipe)
        return failed(badRequest(filter ? pipe.error() : filter.error()));

    if (const Result<> pointed = point(*slot, *pipe, *filter); !pointed)
        return failed(apiError(HttpStatus::BadGateway, pointed.error()));
    return *slot;
}

Result<> ApiProbeSlots::point(int slot, pipe_id_t pipe, const pipe_probe_filter_t &filter)
{
    ZentrixSync &sync = m_bench.sync();
    const ProbeSlot before = sync.probeSlot(slot);
    if (pipe != 0 && pipe == before.probedPipeId && filter == before.filter)
        return {};
    if ((sync.hasProbeFilters() || filter != before.filter) && !sync.setProbeFilter(slot, filter))
        return failed("Failed to update probe slot filter on device.");
    if (!sync.setProbedPipeId(slot, pipe)) {
        sync.setProbeFilter(slot, before.filter);
        return failed("Failed to update probe slot target on device.");
    }
    m_targets[slot] = m_bench.document().getIndexOfPipe(pipe);
    m_bench.releaseProbeSlot(slot);
    return {};
}

// The filter goes too, or the slot's next user would miss events.
bool ApiProbeSlots::release(int slot) { return point(slot, 0, {}).has_value(); }

void ApiProbeSlots::renewProbeLease(int slot)
{
    setDeadline(slot, probedPipe(slot) != 0 ? std::optional(m_now() + leaseLength) : std::nullopt);
}

void ApiProbeSlots::setDeadline(int slot, std::optional<qint64> deadline)
{
    m_deadlines[slot] = deadline;
    scheduleLeaseTimer();
}

void ApiProbeSlots::checkLeases()
{
    for (int slot = firstHelper; slot < probeSlotCount; ++slot) {
        if (!m_deadlines[slot] || *m_deadlines[slot] > m_now())
            continue;
        if (probedPipe(slot) == 0) // The link has ended.
            m_deadlines[slot].reset();
        else if (m_bench.isBusy() || !release(slot))
            m_deadlines[slot] = m_now() + retryDelay;
    }
    scheduleLeaseTimer();
}

void ApiProbeSlots::scheduleLeaseTimer()
{
    constexpr qint64 never = std::numeric_limits<qint64>::max();
    qint64 next = never;
    for (const std::optional<qint64> &deadline : m_deadlines)
        next = std::min(next, deadline.value_or(never));
    if (next == never)
        m_leaseTimer.stop();
    else
        m_leaseTimer.start(static_cast<int>(std::max<qint64>(0, next - m_now())));
}

// A pipe can get another number when it moves, and a later one that of a pipe that is gone.
void ApiProbeSlots::followPipes()
{
    for (int slot = firstHelper; slot < probeSlotCount; ++slot) {
        const pipe_id_t probed = probedPipe(slot);
        const pipe_id_t pipe = m_bench.document().getPipeIdAt(m_targets[slot]);
        if (probed != 0 && pipe == 0)
            release(slot);
        else if (probed != 0 && pipe != probed)
            m_bench.sync().setProbedPipeId(slot, pipe);
    }
}
