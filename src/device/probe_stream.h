#pragma once

#include "device/probe_decoder.h"

// Which events of a probed pipe the device reports: event types and channels, a bit each.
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

// Events are numbered from 1 on, across all slots.
struct ProbeBatchMetadata {
    quint64 firstSequence = 0, lastSequence = 0;
    quint8 slot = 0;
    pipe_id_t probedPipeId = 0;
};
