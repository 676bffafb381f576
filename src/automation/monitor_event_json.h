#pragma once

#include "device/probe_decoder.h"

#include <QJsonObject>

// An event that the device saw at a probe, as clients read it.
QJsonObject apiMonitorEventJson(const ProbeDecoder::event_t &event);
