#pragma once

class EventModel;
class QTextStream;

// Writes the events that the monitor shows, a line each, always decoded.
void writeEventsCsv(QTextStream &file, const EventModel &events);
