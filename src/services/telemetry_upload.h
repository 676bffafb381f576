#pragma once

#include <QByteArray>

#include <functional>

class TelemetryQueue;

// Posts one batch of the oldest events to the collector at "scheme://host[:port]", and takes them
// out of the queue when it has accepted them. Nothing to send counts as success. Blocks its thread.
// `isInTime` is asked when the connection stands; if it says no, no event goes out.
bool submitEvents(TelemetryQueue &queue, const QByteArray &collector,
                  const std::function<bool()> &isInTime);
