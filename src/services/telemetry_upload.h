#pragma once

#include <QByteArray>

class TelemetryQueue;

// Posts one batch of the oldest events to the collector at "scheme://host[:port]", and takes them
// out of the queue when it has accepted them. Nothing to send counts as success. Blocks its thread.
bool submitEvents(TelemetryQueue &queue, const QByteArray &collector);
