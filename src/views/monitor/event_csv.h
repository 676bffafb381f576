#pragma once

#include <functional>

class EventModel;
class QTextStream;

// Writes the events that the monitor shows now, a line each, always decoded. Tells now and then how
// many are written.
void writeEventsCsv(QTextStream &file, const EventModel &events,
                    const std::function<void(int)> &showProgress);
