#pragma once

#include "device/probe_decoder.h"
#include "engine/pipe.h"

#include <QByteArray>

// The events of a probed pipe that the device leaves out: event types and channels, a bit each.
struct pipe_probe_filter_t {
    quint32 incomingMask = 0, outgoingMask = 0;
    quint16 incomingChannelMask = 0, outgoingChannelMask = 0;

    friend bool operator==(const pipe_probe_filter_t &, const pipe_probe_filter_t &) = default;
};

struct ProbeSlot {
    pipe_id_t probedPipeId = 0; // 0: none
    pipe_probe_filter_t filter;
    quint32 startSequence = 0; // the device's event counter when the pipe was chosen
};
constexpr int probeSlotCount = 4;
using ProbeSlots = std::array<ProbeSlot, probeSlotCount>;

// Events are numbered from 1 on, across all slots.
struct ProbeBatchMetadata {
    quint64 firstSequence = 0, lastSequence = 0;
    quint8 slot = 0;
    pipe_id_t probedPipeId = 0;
};

// The stream of probed events as it arrives in pieces. The stream has only the low 15 bits of the
// device's clock; this class gives each event its full time.
class ProbeStream
{
public:
    struct Batch {
        ProbeBatchMetadata metadata; // without the pipe
        std::vector<ProbeDecoder::event_t> events;
    };

    explicit ProbeStream(bool isExtended = false, quint32 ticks = 0)
        : m_isExtended(isExtended), m_ticks(ticks)
    {}

    std::vector<Batch> feed(const QByteArray &bytes);
    quint32 ticks() const { return m_ticks; }
    void setTicks(quint32 ticks); // as the device's clock shows
    // Events were lost: the clock must be read again.
    bool needsTicks() const { return m_needsTicks; }

private:
    void followTicks();
    Batch batchOf(ProbeDecoder::Group &group);
    void startAnew();

    bool m_isExtended;
    ProbeDecoder m_decoder{m_isExtended};
    QByteArray m_pending;
    quint32 m_ticks;
    std::optional<quint32> m_offset; // from the decoder's ticks to the device's
    bool m_needsTicks = false;
    quint64 m_lastSequence = 0;
};
